"""WebKit's network process. Pages that have lived through its death never hear from the main process again."""

import os
import subprocess

from gi.repository import GLib

from .pipe import callback, log


def watch():
    """Ends this host with it: the main process starts another one, with new pages."""
    find = ['pgrep', '--parent', str(os.getpid()), 'WebKitNetwork']
    for process in subprocess.run(find, capture_output=True).stdout.split():
        GLib.io_add_watch(os.pidfd_open(int(process)), GLib.PRIORITY_DEFAULT, GLib.IO_IN, callback(_on_end))


def _on_end(*_):
    GLib.timeout_add(300, callback(_end))  # when the whole session ends, the main process ends before that


def _end():
    log('error', 'The network process of the pages ended')
    os._exit(1)
