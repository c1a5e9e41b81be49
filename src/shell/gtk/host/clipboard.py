"""Both selections: the clipboard, and what is marked with the mouse ('primary')."""

import time

from gi.repository import Gdk, Gtk

from .owner import TEXT_TARGETS, Owner
from .pipe import Later, after, callback, command, emit
from .readers import program_of

# A silent program holds nobody up for longer, and a slow one isn't asked for more formats after a second.
SILENT_MS = 1000
SLOW_MS = 3000
ENOUGH_SECONDS = 1
ENOUGH_BYTES = 50_000_000

# Password managers ask by it to be left out of the clipboard's history.
SECRET = 'x-kde-passwordManagerHint'

_owners = {'clipboard': Owner(Gdk.SELECTION_CLIPBOARD), 'primary': Owner(Gdk.SELECTION_PRIMARY)}


@command('clipboard.write')
def write(text=None, formats={}, selection='clipboard'):
    for owner in _owners.values():
        owner.readers.clear()
    _owners[selection].offer(text, formats)


@command('clipboard.timesRead')
def times_read(window=None):
    """How often the program with this window, or any, has read what was written last; None when others own it."""
    if not _owners['clipboard'].is_owner():
        return None
    return sum(reader.readings for reader in _readers(window))


@command('clipboard.isReadInVain')
def is_read_in_vain(window):
    return any(reader.had_no_field() for reader in _readers(window))


def _readers(window):
    program = None if window is None else program_of(window)
    readers = [reader for owner in _owners.values() for reader in owner.readers.items()]
    return [reader for its_program, reader in readers if program in (None, its_program)]


@command('clipboard.handOver')
def hand_over():
    """Gives what we offer to the desktop's clipboard manager; answers whether there is one that takes it."""
    answer = Later()
    display = Gdk.Display.get_default()
    if not display.supports_clipboard_persistence():
        return False
    widget = _owners['clipboard'].widget

    def told(_, event):
        answer.give(event.property is not None)
        return True

    widget.connect('selection-notify-event', callback(told))
    display.store_clipboard(widget.get_window(), Gdk.CURRENT_TIME, [])
    after(SILENT_MS, answer.give, False)
    return answer


@command('clipboard.readText')
def read_text(selection='clipboard'):
    answer = Later()
    received = callback(lambda _clipboard, text, *_: answer.give(text))
    Gtk.Clipboard.get(_owners[selection].atom).request_text(received)
    after(SILENT_MS, answer.give)
    return answer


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
        types = [name for name in names if '/' in name or name == SECRET]
        wanted.extend(name for name in types if not name.startswith('text/plain'))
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
