"""The desktop host: does what the main process says, and tells it what happens on the desktop."""

import os

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')
gi.require_version('WebKit2', '4.1')

from gi.repository import Gtk  # noqa: E402

from . import pipe  # noqa: E402

# Each module registers its commands.
# from . import clipboard, …  # noqa: E402

os.chdir(os.path.expanduser('~'))


@pipe.command('ping')
def ping():
    return True


pipe.connect()
pipe.emit('started')
Gtk.main()
