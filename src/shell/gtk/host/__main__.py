"""The desktop host: does what the main process says, and tells it what happens on the desktop."""

import os
import signal
import sys

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')
gi.require_version('WebKit2', '4.1')
gi.require_version('Soup', '3.0')
gi.require_version('Dbusmenu', '0.4')
gi.require_version('Secret', '1')

# Wayland lets nobody place a window or keep it on top, but its sessions have an X11 side. The display is opened as
# soon as Gdk is loaded.
os.environ['GDK_BACKEND'] = 'x11'

from gi.repository import Gdk, GLib  # noqa: E402

GLib.set_prgname('Vorlen')  # taskbars name a group of windows as GTK finds it when it is loaded

from gi.repository import Gtk  # noqa: E402

if Gdk.Display.get_default() is None:
    sys.exit('No X11 display can be reached')

from . import pipe  # noqa: E402

# Each module registers its commands.
from . import app  # noqa: E402, F401
from . import clipboard, dialogs, notifications, opener, power, secrets, shortcuts, tray  # noqa: E402, F401

os.chdir(os.path.expanduser('~'))

# A session that ends asks all its programs at once. This one is there until the main process has ended.
for request in (signal.SIGTERM, signal.SIGHUP):
    signal.signal(request, lambda *_: None)  # not ignored: the programs that it starts would inherit that


pipe.connect()
pipe.emit('started')
Gtk.main()
