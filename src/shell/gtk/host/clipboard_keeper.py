"""Offers what the clipboard held when the application ended, until another program copies something."""

import os
import sys

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('Gdk', '3.0')

from gi.repository import Gdk  # noqa: E402

Gdk.set_allowed_backends('x11')

from gi.repository import Gtk  # noqa: E402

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
