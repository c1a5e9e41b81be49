"""Displays and the pointer."""

from gi.repository import Gdk, GLib, Gtk
from Xlib.display import Display
from Xlib.ext import xinput

from . import lengths, windows
from .pipe import callback, emit

MOVING_MS = 16
RESTING_MS = 90
TOUCHES = 0b111 << 22  # begin, update, end
MOVES = xinput.RawMotionMask | xinput.RawButtonPressMask | TOUCHES

_pointer = None
_moves = None  # a connection of its own, because GDK tells nothing of raw events
_displays = None
_root_events = Gtk.Invisible()


def watch():
    _watch_moves()
    _follow_pointer()
    _look_at_displays()
    Gdk.Screen.get_default().connect('monitors-changed', callback(lambda _: _look_at_displays()))
    Gdk.Screen.get_default().connect('notify::resolution', callback(_on_text_size))
    Gdk.Screen.get_default().connect('composited-changed', callback(lambda _: windows.follow_compositor()))
    # The window manager tells of all it does by properties of the root window.
    root = Gdk.get_default_root_window()
    root.set_events(root.get_events() | Gdk.EventMask.PROPERTY_CHANGE_MASK)
    _root_events.register_window(root)
    _root_events.connect('property-notify-event', callback(_on_root_property))


def _on_text_size(*_):
    _look_at_displays()
    windows.follow_text_size()


def _on_root_property(_, event):
    property = event.atom.name()
    if property == '_NET_WORKAREA':
        _look_at_displays()
    elif property in ('_NET_ACTIVE_WINDOW', '_NET_CLIENT_LIST_STACKING'):
        windows.stay_above()
        _look_at_pointer()  # some window managers put it into the window that gets the focus, which is no move


def _watch_moves():
    global _moves
    _moves = Display(Gdk.Display.get_default().get_name())
    # Before version 2.1 another program's menu or drag would keep the events to itself.
    opcode = _moves.display.get_extension_major(xinput.extname)
    xinput.XIQueryVersion(display=_moves.display, opcode=opcode, major_version=2, minor_version=2)
    GLib.io_add_watch(_moves.fileno(), GLib.PRIORITY_DEFAULT, GLib.IO_IN, callback(_on_move, after_failure=True))


def _on_move(*_):
    _hear_moves(False)
    # A game may hold the pointer in its place, however much the mouse moves.
    GLib.timeout_add(MOVING_MS if _look_at_pointer() else RESTING_MS, callback(_follow_pointer))
    return True


def _hear_moves(wanted):
    _moves.screen().root.xinput_select_events([(xinput.AllMasterDevices, MOVES if wanted else 0)])
    _moves.sync()
    while _moves.pending_events():
        _moves.next_event()


def _follow_pointer():
    """Over other programs' windows X tells only that the pointer moves. Where it is must be asked, until it rests."""
    if _look_at_pointer():
        GLib.timeout_add(MOVING_MS, callback(_follow_pointer))
    else:
        _hear_moves(True)
        _look_at_pointer()  # it may have moved just before


def _look_at_pointer():
    """Answers whether it has moved."""
    global _pointer
    _, x, y = Gdk.Display.get_default().get_default_seat().get_pointer().get_position()
    if (x, y) == _pointer:
        return False
    _pointer = (x, y)
    left, top = lengths.to_pages(x, y)
    emit('screen.pointer', x=left, y=top)
    windows.show_pointer_to_pages(x, y)
    return True


def _look_at_displays():
    global _displays
    display = Gdk.Display.get_default()
    monitors = [display.get_monitor(index) for index in range(display.get_n_monitors())]
    displays = [
        {
            'id': index + 1,
            'bounds': _rectangle(monitor.get_geometry()),
            'workArea': _rectangle(monitor.get_workarea()),
            'isPrimary': monitor.is_primary(),
        }
        for index, monitor in enumerate(monitors)
    ]
    if displays != _displays:
        _displays = displays
        emit('screen.displays', displays=displays)


def _rectangle(area):
    x, y, width, height = lengths.to_pages(area.x, area.y, area.width, area.height)
    return {'x': x, 'y': y, 'width': width, 'height': height}
