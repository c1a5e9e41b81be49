"""What a selection offers to other programs."""

from collections import defaultdict

from gi.repository import Gdk, Gtk

from .pipe import callback
from .readers import Reader, is_chromium, program_of

TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING']


class Owner:
    """Offers one content in several formats for as long as no other program takes the selection."""

    def __init__(self, atom):
        self.atom = atom
        self.widget = Gtk.Invisible()
        self.widget.connect('selection-get', callback(self.answer))
        self.widget.connect('selection-request-event', callback(self.hear))
        self.widget.connect('selection-clear-event', callback(self.forget))
        self.text = None
        self.formats = {}
        self.readers = defaultdict(Reader)  # by their programs

    def offer(self, text=None, formats={}):
        if text is None and not formats:
            Gtk.selection_owner_set(None, self.atom, Gdk.CURRENT_TIME)
            return
        self.text = text
        self.formats = formats
        Gtk.selection_clear_targets(self.widget, self.atom)
        targets = [*(TEXT_TARGETS if text is not None else []), *formats]
        for target in targets:
            Gtk.selection_add_target(self.widget, self.atom, Gdk.Atom.intern(target, False), 0)
        if not Gtk.selection_owner_set(self.widget, self.atom, Gdk.CURRENT_TIME):
            raise RuntimeError('The desktop refused the clipboard')

    def is_owner(self):
        return Gdk.selection_owner_get(self.atom) == self.widget.get_window()

    def answer(self, _widget, data, _info, _time):
        target = data.get_target().name()
        if target in self.formats:
            data.set(data.get_target(), 8, self.formats[target])
        else:
            data.set_text(self.text, -1)
        request = Gtk.get_current_event()
        is_foreign = request and request.type == Gdk.EventType.SELECTION_REQUEST
        reader = request.requestor if is_foreign else self.widget.get_window()
        self.readers[program_of(reader.get_xid())].readings += 1

    def hear(self, _widget, request):
        window = request.requestor.get_xid()
        if request.target.name() == 'TARGETS' and is_chromium(window):
            reader = self.readers[program_of(window)]
            reader.looks += reader.readings > 0
        return False

    def forget(self, *_):
        self.text = None
        self.formats = {}
        return False
