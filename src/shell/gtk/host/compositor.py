"""What GTK waits for before it draws a window's next frame: that the compositor has shown the last one.

GNOME's may never say so, as when that frame ends in the moment in which it begins to follow a new window. Such a window
would stand still for good, and its page with it; or it would never be seen at all.
"""

from Xlib.protocol.event import ClientMessage

from . import shortcuts


def say_frame_was_shown(window):
    """In the compositor's place. Harmless where nobody waits for it."""
    display = shortcuts.connect()
    receiver = display.create_resource_object('window', window.get_xid())
    kind = display.intern_atom('_NET_WM_FRAME_DRAWN')
    receiver.send_event(ClientMessage(window=receiver, client_type=kind, data=(32, [0] * 5)))
    display.flush()
