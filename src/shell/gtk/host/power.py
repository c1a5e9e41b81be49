"""Tells when the machine sleeps and wakes, and when the screen is locked and unlocked."""

from gi.repository import Gio, GLib

from . import bus
from .pipe import command, emit, log

LOGIN = 'org.freedesktop.login1'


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
