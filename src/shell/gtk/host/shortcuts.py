"""Global shortcuts.

They have an X connection of their own, because GDK tells nothing of a key that is let go, without which a held
key can't be told from one that is pressed again and again.
"""

import itertools

from gi.repository import Gdk, GLib
from Xlib import X, error
from Xlib.display import Display

from . import accelerators
from .pipe import callback, command, emit

MODIFIERS = sum(int(bit) for bit in accelerators.MODIFIERS.values())
LOCKS = [0, X.LockMask, X.Mod2Mask, X.LockMask | X.Mod2Mask]  # Caps Lock and Num Lock change no shortcut

# A shortcut is a place on the keyboard, whatever the person's layout types there. These places have other names in
# other layouts, so X's numbers of them stand here by what a US keyboard has on them.
ROWS = {10: '1234567890-=', 24: 'qwertyuiop[]', 38: "asdfghjkl;'`", 51: '\\zxcvbnm,./'}
PLACES = {
    **{key: [first + offset] for first, row in ROWS.items() for offset, key in enumerate(row)},
    **{f'F{number}': [178 + number] for number in range(13, 25)},
    **{f'KP_{digit}': [place] for digit, place in enumerate([90, 87, 88, 89, 83, 84, 85, 79, 80, 81])},
    'KP_Decimal': [91],
    'Return': [36, 104],
    'plus': [21],
}

_display = None
_held = {}  # accelerator: the places where its key is, as (keycode, modifiers)
_let_go = {}  # keycode: when


@command('shortcuts.hold')
def hold(accelerator):
    """Answers False when another program holds the key, or the keyboard has none of this name."""
    connect()
    release(accelerator)
    places = _find(accelerator)
    if not places or not _grab(places):
        return False
    _held[accelerator] = places
    return True


@command('shortcuts.release')
def release(accelerator):
    if accelerator in _held:
        _ungrab(_held.pop(accelerator))


def is_keyboard_taken():
    """Whether another program keeps all keys to itself; we do so while one of ours is held."""
    display = connect()
    if display.screen().root.grab_keyboard(False, X.GrabModeAsync, X.GrabModeAsync, X.CurrentTime) != X.GrabSuccess:
        return True
    display.ungrab_keyboard(X.CurrentTime)
    _synchronize()
    return False


def connect():
    global _display
    if _display:
        return _display
    _display = Display(Gdk.Display.get_default().get_name())
    GLib.io_add_watch(_display.fileno(), GLib.PRIORITY_DEFAULT, GLib.IO_IN, callback(_read, after_failure=True))
    keymap = Gdk.Keymap.get_for_display(Gdk.Display.get_default())
    keymap.connect('keys-changed', callback(lambda _: _follow_keymap()))
    return _display


def _find(accelerator):
    names = accelerator.split('+')
    if names[-1] not in accelerators.MODIFIERS:
        keyval, modifiers = accelerators.parse(accelerator)
        if names[-1] in PLACES:
            return {(place, modifiers) for place in PLACES[names[-1]]}
        return _find_key(keyval, modifiers)
    # Modifiers alone: whichever is pressed last.
    places = set()
    for last in names:
        others = sum(int(accelerators.MODIFIERS[name]) for name in names if name != last)
        for side in 'LR':
            places |= _find_key(Gdk.keyval_from_name(f'{last}_{side}'), others)
    return places


def _find_key(keyval, modifiers):
    keymap = Gdk.Keymap.get_for_display(Gdk.Display.get_default())
    _, keys = keymap.get_entries_for_keyval(keyval)
    # A sign on a key's second level, like +, is typed with Shift.
    return {(key.keycode, modifiers | (X.ShiftMask if key.level == 1 else 0)) for key in keys if key.level < 2}


def _grab(places):
    taken = error.CatchError(error.BadAccess)
    for (keycode, modifiers), lock in itertools.product(places, LOCKS):
        _display.screen().root.grab_key(
            keycode, modifiers | lock, False, X.GrabModeAsync, X.GrabModeAsync, onerror=taken
        )
    _synchronize()
    if taken.get_error():
        _ungrab(places)
        return False
    return True


def _ungrab(places):
    for (keycode, modifiers), lock in itertools.product(places, LOCKS):
        _display.screen().root.ungrab_key(keycode, modifiers | lock)
    _synchronize()


def _synchronize():
    _display.sync()
    _read()  # what came in meanwhile no longer waits in the socket


def _follow_keymap():
    """The person chose another keyboard layout: the same letter may be on another key."""
    for accelerator, places in list(_held.items()):
        if _find(accelerator) != places:
            hold(accelerator)


def _read(*_):
    while _display.pending_events():
        event = _display.next_event()
        if event.type == X.KeyRelease:
            _let_go[event.detail] = event.time
        # A held key repeats as if it were let go and pressed in the same moment.
        elif event.type == X.KeyPress and event.time != _let_go.get(event.detail):
            _tell((event.detail, event.state & MODIFIERS))
    return True


def _tell(place):
    for accelerator, places in _held.items():
        if place in places:
            emit('shortcuts.pressed', accelerator=accelerator)
