"""Displays and the pointer."""

from gi.repository import Gdk, GLib, Gtk

from . import windows
from .pipe import callback, emit

# X tells nobody where the pointer is over other programs' windows, so it is asked: often while it moves.
MOVING_MS = 16
RESTING_MS = 90

_pointer = None
_displays = None
_root_events = Gtk.Invisible()


def watch():
    _look_at_pointer()
    _look_at_displays()
    Gdk.Screen.get_default().connect('monitors-changed', callback(lambda _: _look_at_displays()))
    # The window manager tells of all it does by properties of the root window.
    root = Gdk.get_default_root_window()
    root.set_events(root.get_events() | Gdk.EventMask.PROPERTY_CHANGE_MASK)
    _root_events.register_window(root)
    _root_events.connect('property-notify-event', callback(_on_root_property))


def _on_root_property(_, event):
    property = event.atom.name()
    if property == '_NET_WORKAREA':
        _look_at_displays()
    elif property in ('_NET_ACTIVE_WINDOW', '_NET_CLIENT_LIST_STACKING'):
        windows.stay_above()


def _look_at_pointer():
    global _pointer
    _, x, y = Gdk.Display.get_default().get_default_seat().get_pointer().get_position()
    moves = (x, y) != _pointer
    GLib.timeout_add(MOVING_MS if moves else RESTING_MS, callback(_look_at_pointer))
    if moves:
        _pointer = (x, y)
        emit('screen.pointer', x=x, y=y)
        windows.show_pointer_to_pages(x, y)


def _look_at_displays():
    global _displays
    display = Gdk.Display.get_default()
    monitors = [display.get_monitor(index) for index in range(display.get_n_monitors())]
    displays = [
        {
            'id': index + 1,
            'bounds': _rectangle(monitor.get_geometry()),
            'workArea': _rectangle(monitor.get_workarea()),
            'scaleFactor': monitor.get_scale_factor(),
            'isPrimary': monitor.is_primary(),
        }
        for index, monitor in enumerate(monitors)
    ]
    if displays != _displays:
        _displays = displays
        emit('screen.displays', displays=displays)


def _rectangle(area):
    return {'x': area.x, 'y': area.y, 'width': area.width, 'height': area.height}
