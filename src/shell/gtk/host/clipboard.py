"""Both selections: the clipboard, and what is marked with the mouse ('primary')."""

import time
from collections import Counter

from gi.repository import Gdk, Gtk

from .pipe import Later, after, callback, command, emit

TEXT_TARGETS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING']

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
        _readings[_program_of(reader.get_xid())] += 1

    def forget(self, *_):
        self.text = None
        self.formats = {}
        return False


_owners = {'clipboard': Owner(Gdk.SELECTION_CLIPBOARD), 'primary': Owner(Gdk.SELECTION_PRIMARY)}


def _program_of(window):
    """All ids that the X server gives to one program differ only in the lowest 21 bits."""
    return window >> 21


@command('clipboard.write')
def write(text=None, formats={}, selection='clipboard'):
    _readings.clear()
    _owners[selection].offer(text, formats)


@command('clipboard.timesRead')
def times_read(window):
    """How often the program with this window has read what was written last; None when others own the clipboard."""
    return _readings[_program_of(window)] if _owners['clipboard'].is_owner() else None


@command('clipboard.readText')
def read_text(selection='clipboard'):
    answer = Later()
    received = callback(lambda _clipboard, text, *_: answer.give(text))
    Gtk.Clipboard.get(_owners[selection].atom).request_text(received)
    return answer


# A silent program holds nobody up for longer, and a slow one isn't asked for more formats after a second.
SILENT_MS = 1000
SLOW_MS = 3000
ENOUGH_SECONDS = 1
ENOUGH_BYTES = 50_000_000


@command('clipboard.readAll')
def read_all():
    """Everything on the clipboard, one format after the other; None when nothing can be learned of it."""
    answer = Later()
    clipboard = Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD)
    started = time.monotonic()
    content = {'formats': {}}
    wanted = []
    is_silent = True

    def receive_names(_clipboard, atoms, *_):
        nonlocal is_silent
        is_silent = False
        names = [atom.name() for atom in atoms or []]
        # What isn't a type is no content but a service, such as deleting what was cut.
        wanted.extend(name for name in names if '/' in name and not name.startswith('text/plain'))
        wanted.sort(key=_is_another_picture)
        after(SLOW_MS, answer.give, content)
        if any(name in TEXT_TARGETS for name in names):
            clipboard.request_text(callback(receive_text))
        else:
            read_next()

    def receive_text(_clipboard, text, *_):
        content['text'] = text
        read_next()

    def read_next():
        is_enough = (
            time.monotonic() - started > ENOUGH_SECONDS
            or sum(map(len, content['formats'].values())) > ENOUGH_BYTES
        )
        if is_enough or not wanted:
            answer.give(content)
            return
        name = wanted.pop(0)

        def receive(_clipboard, data, *_):
            if data.get_length() > 0:
                content['formats'][name] = data.get_data()
            read_next()

        clipboard.request_contents(Gdk.Atom.intern(name, False), callback(receive))

    after(SILENT_MS, lambda: is_silent and answer.give())
    clipboard.request_targets(callback(receive_names))
    return answer


def _is_another_picture(name):
    """Programs offer a picture in many formats, and every other program takes this one."""
    return name.startswith('image/') and name != 'image/png'


def _tell_change(*_):
    if not _owners['clipboard'].is_owner():
        emit('clipboard.changed')


Gtk.Clipboard.get(Gdk.SELECTION_CLIPBOARD).connect('owner-change', callback(_tell_change))
