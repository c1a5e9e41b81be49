"""The edge of a window without a frame: round corners, and a shadow in a margin of the window's own.

Window managers are told to overlook that margin. Where one doesn't know how, or nobody composes what lies on the screen,
there is no such edge.
"""

import math

import cairo
from gi.repository import Gdk, Gtk

from .pipe import callback

RADIUS = 18
LEFT, TOP, RIGHT, BOTTOM = 36, 28, 36, 44
STYLE = Gtk.CssProvider()
STYLE.load_from_data(
    f""".edge {{
      margin: {TOP}px {RIGHT}px {BOTTOM}px {LEFT}px;
      border-radius: {RADIUS}px;
      box-shadow: 0 0 0 1px rgba(0, 0, 0, 0.1), 0 8px 24px rgba(0, 0, 0, 0.24);
    }}""".encode()
)
FILLS_SCREEN = Gdk.WindowState.MAXIMIZED | Gdk.WindowState.FULLSCREEN


class Edge:
    def __init__(self, window, card, page, is_wanted):
        """`card` is what the shadow lies around, with the page in it."""
        self.is_there = False
        self._is_wanted = is_wanted
        self._window = window
        self._style = card.get_style_context()
        self._style.add_provider(STYLE, Gtk.STYLE_PROVIDER_PRIORITY_APPLICATION)
        page.connect('draw', callback(self._clip))

    def fit(self):
        """Comes and goes with what allows it. Tells whether it did."""
        screen, window = self._window.get_screen(), self._window.get_window()
        is_possible = screen.is_composited() and screen.supports_net_wm_hint(Gdk.atom_intern('_GTK_FRAME_EXTENTS', False))
        is_there = self._is_wanted and is_possible and not window.get_state() & FILLS_SCREEN
        if is_there == self.is_there:
            return False
        self.is_there = is_there
        (self._style.add_class if is_there else self._style.remove_class)('edge')
        window.set_shadow_width(*((LEFT, RIGHT, TOP, BOTTOM) if is_there else (0, 0, 0, 0)))
        return True

    def around(self, width, height):
        return (width + LEFT + RIGHT, height + TOP + BOTTOM) if self.is_there else (width, height)

    def within(self, width, height):
        return (width - LEFT - RIGHT, height - TOP - BOTTOM) if self.is_there else (width, height)

    def corner(self):
        """Where the window begins for people."""
        return (LEFT, TOP) if self.is_there else (0, 0)

    def let_clicks_through(self):
        """To what lies below the shadow."""
        if self._is_wanted:
            area = cairo.RectangleInt(*self.corner(), *self._window.get_size())
            self._window.get_window().input_shape_combine_region(cairo.Region(area), 0, 0)

    def _clip(self, page, context):
        if not self.is_there:
            return
        right, bottom = page.get_allocated_width() - RADIUS, page.get_allocated_height() - RADIUS
        for turn, (x, y) in enumerate(((right, bottom), (RADIUS, bottom), (RADIUS, RADIUS), (right, RADIUS))):
            context.arc(x, y, RADIUS, turn * math.pi / 2, (turn + 1) * math.pi / 2)
        context.clip()
