"""Offers what the clipboard held when the application ended, until another program copies something."""

import os
import sys

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')

os.environ['GDK_BACKEND'] = 'x11'  # Wayland gives the clipboard only to a window with the focus

from gi.repository import Gdk, Gtk  # noqa: E402

from . import pipe  # noqa: E402
from .owner import Owner  # noqa: E402

content = pipe.decode(sys.stdin.buffer.read())
os.chdir('/')

owner = Owner(Gdk.SELECTION_CLIPBOARD)
owner.offer(**content)
owner.widget.connect('selection-clear-event', lambda *_: os._exit(0))
Gdk.flush()
os.close(1)  # tells the application that it may go
Gtk.main()
