"""Which program reads what we offer, and whether it has a place for it."""

import os
from functools import cache

from gi.repository import Gdk
from Xlib.display import Display
from Xlib.ext import res

# So often a page of Chromium looks which formats there are, at least, after it was told of a paste.
LOOKS_OF_A_PAGE = 3


class Reader:
    """How a program has read one text."""

    def __init__(self):
        self.readings = 0
        self.looks = 0

    def had_no_field(self):
        """
        Chromium's own fields read a text once. Its pages do so, too, to tell their scripts; then they look which formats
        there are, and read it again if they have a field for it.
        """
        return self.readings == 1 and self.looks >= LOOKS_OF_A_PAGE


def program_of(window):
    """Some programs read over another connection than that of their windows, and those in Wine by another process."""
    client = {'client': window, 'mask': res.LocalClientPIDMask}
    ids = _display().res_query_client_ids([client]).ids
    if not ids or not ids[0].value:
        return window >> 21  # all ids that the X server gives to one connection differ only in the lowest bits
    process = ids[0].value[0]
    try:
        program = os.readlink(f'/proc/{process}/exe')
    except OSError:
        return process
    return program if 'wine' in os.path.basename(program) else process


def is_chromium(window):
    """Electron's programs are Chromium, too."""
    return _display().create_resource_object('window', window).get_wm_name() == 'Chromium clipboard'


@cache
def _display():
    return Display(Gdk.Display.get_default().get_name())
