"""Tells when the machine sleeps and wakes, and when the screen is locked and unlocked."""

import os

from gi.repository import Gdk, Gio, GLib
from Xlib import X

from . import bus, shortcuts
from .pipe import command, emit, log

LOGIN = 'org.freedesktop.login1'
INSET = 8  # some lockers leave a line free along the border


@command('power.watch')
def watch():
    _listen(Gio.BusType.SYSTEM, 'PrepareForSleep', _read_sleep, LOGIN)
    _listen(Gio.BusType.SYSTEM, 'PropertiesChanged', _read_session, LOGIN)
    # Not every screen saver tells the login service of its lock.
    _listen(Gio.BusType.SESSION, 'ActiveChanged', _read_screen_saver)


def _listen(kind, signal, listener, sender=None):
    try:
        bus.listen(bus.connect(kind), signal, listener, sender)
    except GLib.Error as error:
        log('debug', 'This desktop does not tell all of sleep and locks', signal=signal, reason=error.message)


def _read_sleep(_, values):
    emit('power.sleep', asleep=values[0])


def _read_session(_, values):
    changed = values[1]
    if 'LockedHint' in changed:
        emit('power.lock', locked=changed['LockedHint'])


def _read_screen_saver(interface, values):
    if interface.endswith('.ScreenSaver'):
        emit('power.lock', locked=values[0])


@command('power.isLocked')
def is_locked(told):
    """Every screen locker keeps the keyboard to itself. Those that tell nobody cover all displays, as well."""
    if os.environ.get('WAYLAND_DISPLAY'):
        return told  # nothing else can be seen there
    return (told or _is_covered()) and shortcuts.is_keyboard_taken()


def _is_covered():
    display = Gdk.Display.get_default()
    monitors = [display.get_monitor(index) for index in range(display.get_n_monitors())]
    return all(_is_lockers(place) for monitor in monitors for place in _corners(monitor))


def _corners(monitor):
    area, scale = monitor.get_geometry(), monitor.get_scale_factor()
    yield (area.x + INSET) * scale, (area.y + INSET) * scale
    yield (area.x + area.width - INSET) * scale, (area.y + area.height - INSET) * scale


def _is_lockers(place):
    root = shortcuts.connect().screen().root
    window = root.translate_coords(root, *place).child
    return window != X.NONE and not _is_managed(window)


def _is_managed(window):
    """Whether the window manager knows it, or the one in it when it is only the frame."""
    return window.get_wm_state() or any(map(_is_managed, window.query_tree().children))
