"""What the desktop itself may have the application do. GNOME's "Quit" closes all windows where it finds no such action."""

from gi.repository import Gio, GLib

from . import bus
from .pipe import callback, emit, log

PATH = '/com/halvora/App'

_place = {}  # as properties of each window


def export():
    action = Gio.SimpleAction(name='quit')
    action.connect('activate', callback(lambda *_: emit('app.quit')))
    group = Gio.SimpleActionGroup()
    group.add_action(action)
    try:
        session = bus.connect()
    except GLib.Error as error:
        log('warn', 'The desktop can ask for nothing', reason=error.message)
        return
    session.export_action_group(PATH, group)
    _place['_GTK_UNIQUE_BUS_NAME'] = session.get_unique_name()
    _place['_GTK_APPLICATION_OBJECT_PATH'] = PATH


def announce(window):
    for name, value in _place.items():
        window.set_utf8_property(name, value)
