"""Both selections: the clipboard, and what is marked with the mouse ('primary')."""

from collections import Counter

from gi.repository import Gdk, Gtk

from .pipe import Later, callback, command

TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING']

_atoms = {'clipboard': Gdk.SELECTION_CLIPBOARD, 'primary': Gdk.SELECTION_PRIMARY}
_owners = {}
_readings = Counter()  # how often each program has read what was written last


class Owner:
    """Offers one content in several formats for as long as no other program takes the selection."""

    def __init__(self, atom):
        self.atom = atom
        self.widget = Gtk.Invisible()
        self.widget.connect('selection-get', callback(self.answer))
        self.widget.connect('selection-clear-event', callback(self.forget))
        self.text = None
        self.formats = {}

    def offer(self, text, formats):
        self.text = text
        self.formats = formats
        Gtk.selection_clear_targets(self.widget, self.atom)
        targets = [*(TEXT_TARGETS if text is not None else []), *formats]
        for target in targets:
            Gtk.selection_add_target(self.widget, self.atom, Gdk.Atom.intern(target, False), 0)
        if not Gtk.selection_owner_set(self.widget, self.atom, Gdk.CURRENT_TIME):
            raise RuntimeError('The desktop refused the clipboard')

    def answer(self, _widget, data, _info, _time):
        target = data.get_target().name()
        if target in self.formats:
            data.set(data.get_target(), 8, self.formats[target])
        else:
            data.set_text(self.text, -1)
        request = Gtk.get_current_event()
        is_foreign = request and request.type == Gdk.EventType.SELECTION_REQUEST
        reader = request.requestor if is_foreign else self.widget.get_window()
        _readings[_program_of(reader.get_xid())] += 1

    def forget(self, *_):
        self.text = None
        self.formats = {}
        return False


def _program_of(window):
    """All ids that the X server gives to one program differ only in the lowest 21 bits."""
    return window >> 21


@command('clipboard.write')
def write(text=None, formats={}, selection='clipboard'):
    if selection not in _owners:
        _owners[selection] = Owner(_atoms[selection])
    _readings.clear()
    _owners[selection].offer(text, formats)


@command('clipboard.timesRead')
def times_read(window):
    """How often the program with this window has read what was written last; None when others own the clipboard."""
    is_ours = Gdk.selection_owner_get(Gdk.SELECTION_CLIPBOARD)
    return _readings[_program_of(window)] if is_ours else None


@command('clipboard.clear')
def clear(selection='clipboard'):
    Gtk.selection_owner_set(None, _atoms[selection], Gdk.CURRENT_TIME)


@command('clipboard.targets')
def targets(selection='clipboard'):
    answer = Later()

    def received(_clipboard, atoms, *_):
        answer.give([atom.name() for atom in atoms or []])

    Gtk.Clipboard.get(_atoms[selection]).request_targets(callback(received))
    return answer


@command('clipboard.readText')
def read_text(selection='clipboard'):
    answer = Later()
    received = callback(lambda _clipboard, text, *_: answer.give(text))
    Gtk.Clipboard.get(_atoms[selection]).request_text(received)
    return answer


@command('clipboard.read')
def read(target, selection='clipboard'):
    """The bytes of one format."""
    answer = Later()

    def received(_clipboard, data, *_):
        answer.give(data.get_data() if data.get_length() > 0 else None)

    Gtk.Clipboard.get(_atoms[selection]).request_contents(Gdk.Atom.intern(target, False), callback(received))
    return answer


@command('clipboard.readAsPng')
def read_as_png(selection='clipboard'):
    """The image, whatever the format that the other program offers."""
    answer = Later()

    def received(_clipboard, image, *_):
        answer.give(image.save_to_bufferv('png', [], [])[1] if image else None)

    Gtk.Clipboard.get(_atoms[selection]).request_image(callback(received))
    return answer
