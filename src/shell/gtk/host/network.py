"""WebKit's network process. Pages that have lived through its death never hear from the main process again."""

import os
from glob import glob
from pathlib import Path

from gi.repository import GLib

from .pipe import callback, log


def watch():
    """Ends this host with it: the main process starts another one, with new pages."""
    for children in glob('/proc/self/task/*/children'):
        for child in Path(children).read_text().split():
            if 'WebKitNetwork' in Path(f'/proc/{child}/comm').read_text():
                GLib.io_add_watch(os.pidfd_open(int(child)), GLib.PRIORITY_DEFAULT, GLib.IO_IN, callback(_end))


def _end(*_):
    log('error', 'The network process of the pages ended')
    os._exit(1)
