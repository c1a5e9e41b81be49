"""The desktop host: does what the main process says, and tells it what happens on the desktop."""

import os
import sys

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')
gi.require_version('WebKit2', '4.1')
gi.require_version('Soup', '3.0')
gi.require_version('Dbusmenu', '0.4')

from gi.repository import Gdk, Gtk  # noqa: E402

if Gdk.Display.get_default() is None:
    sys.exit('No display can be reached')

from . import pipe  # noqa: E402

# Each module registers its commands.
from . import app  # noqa: E402, F401
from . import clipboard, dialogs, shortcuts, tray  # noqa: E402, F401

os.chdir(os.path.expanduser('~'))


@pipe.command('ping')
def ping():
    return True


pipe.connect()
pipe.emit('started')
Gtk.main()
