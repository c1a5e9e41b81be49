"""Lengths on the screen.

Large text on a desktop enlarges whole pages. The application counts in the pixels of its pages, so that its windows, and
their places, grow with them.
"""

import math

from gi.repository import Gdk


def page_pixel():
    return Gdk.Screen.get_default().get_resolution() / 96


def to_screen(*lengths):
    """Rounded up, because a page that lacks a part of its last pixel shows a scroll bar."""
    return [math.ceil(round(length * page_pixel(), 3)) for length in lengths]


def to_pages(*lengths):
    return [math.floor(round(length / page_pixel(), 3)) for length in lengths]
