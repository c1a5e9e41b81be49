"""Windows. The main process keeps their whole state, and gives all of it again when a window is made anew."""

import cairo
from gi.repository import Gdk, GdkX11, Gtk

from . import actions, lengths, menus, pages
from .edge import Edge
from .pipe import after, callback, command, emit, soon

EVERYWHERE = cairo.RectangleInt(0, 0, 32767, 32767)

_windows = {}


class Window(Gtk.Window):
    def __init__(self, number, page, transparent, state):
        super().__init__()
        self.number = number
        self.page = pages.open_for(number, is_flat=not transparent, **page)
        self.column = Gtk.Box(orientation=Gtk.Orientation.VERTICAL, visible=True)
        self.column.pack_end(self.page, True, True, 0)
        self.add(self.column)
        self.menu = menus.Menu(self, [])
        is_bare = not state['frame']
        visual = self.get_screen().get_rgba_visual()
        self.is_transparent = bool(transparent and visual)
        if is_bare and visual:
            self.set_visual(visual)
            self.set_app_paintable(True)
        self.cutting = None
        self.outline = None
        self.bounds = None
        self.bounds_order = 0
        self.minimum = (1, 1)
        self.is_resizable = True
        self.refused = Gdk.WMFunction.ALL  # which means all but those that are added to it
        self.is_unmanaged = False
        self.is_on_screen = False
        self.wants_focus = False
        self.hears_moves = False
        self.pointer_is_inside = False
        self.add_events(Gdk.EventMask.PROPERTY_CHANGE_MASK)  # or asking for the server's time hangs
        self.realize()
        actions.announce(self.get_window())
        self.edge = Edge(self, self.column, self.page, is_wanted=is_bare and not transparent)
        for signal, listener in {
            'delete-event': self._on_delete,
            'map-event': self._on_map,
            'hide': self._on_hide,
            'focus-in-event': lambda *_: self.tell('focused'),
            'focus-out-event': lambda *_: self.tell('blurred'),
            'configure-event': self._on_configure,
            'window-state-event': self._on_state,
        }.items():
            self.connect(signal, callback(listener))
        self.follow_compositor()
        self.obey(Window.change, state)

    def tell(self, event, **payload):
        emit('window', window=self.number, event=event, **payload)

    def obey(self, wish, *args):
        """A hidden window whose page lives on is marked as one on the screen, which GTK mustn't believe meanwhile."""
        if not self.get_visible():
            self.set_mapped(False)
            self.column.set_mapped(False)
        wish(self, *args)
        if not self.get_visible():
            self.page.live_unseen(*self.get_size())

    def change(self, state):
        for name, value in state.items():
            CHANGES[name](self, value)

    def follow_compositor(self):
        """Without one, what should be transparent is black: the window is then cut to what its page shows."""
        if self.cutting:
            self.page.disconnect(self.cutting)
            self.cutting = None
            self._set_outline(None)
        if self.is_transparent and not self.get_screen().is_composited():
            self.cutting = self.page.connect_after('draw', callback(lambda *_: soon(self._cut)))
            self.page.queue_draw()
        if self.edge.fit() and self.bounds:
            self.set_bounds(self.bounds)

    def _cut(self):
        if not self.cutting or not self.get_realized():
            return
        picture = cairo.ImageSurface(cairo.FORMAT_A8, *self.get_size())
        with self.page.handler_block(self.cutting):
            self.page.draw(cairo.Context(picture))
        outline = Gdk.cairo_region_create_from_surface(picture)
        if outline != self.outline:
            self._set_outline(outline)

    def _set_outline(self, outline):
        self.outline = outline
        self.page.is_cut_away = outline is not None and outline.is_empty()
        self.get_window().shape_combine_region(outline, 0, 0)
        self.queue_draw()  # GDK tells X of it with the next frame

    def set_background(self, color):
        rgba = Gdk.RGBA()
        rgba.parse(color)
        self.page.set_background_color(rgba)
        self.column.override_background_color(Gtk.StateFlags.NORMAL, rgba)  # seen where the page has yet to draw

    def get_size(self):
        return self.edge.within(*Gtk.Window.get_size(self))

    def get_position(self):
        (x, y), (right, down) = Gtk.Window.get_position(self), self.edge.corner()
        return x + right, y + down

    def set_toolbar(self, is_toolbar):
        """Sway gives the keyboard even to windows that it doesn't manage, but not to those of this type."""
        self.set_type_hint(Gdk.WindowTypeHint.UTILITY if is_toolbar else Gdk.WindowTypeHint.NORMAL)

    def refuse(self, function):
        self.refused |= function
        self.get_window().set_functions(self.refused)

    def set_menu(self, entries):
        self.menu.remove()
        self.menu = menus.Menu(self, entries)

    def set_bounds(self, bounds):
        """`order` numbers the wishes: what the desktop says of an older one is out of date."""
        self.bounds_order = bounds['order']
        self.bounds = bounds
        self._hint_size()
        x, y, *size = lengths.to_screen(bounds['x'], bounds['y'], bounds['width'], bounds['height'])
        (right, down), size = self.edge.corner(), self.edge.around(*size)
        x, y = self.place = x - right, y - down
        self.get_window().move_resize(x, y, *size)  # GTK's own two steps would be seen, and told, one by one
        self.resize(*size)
        self.move(x, y)

    def grow_with_text(self):
        """Around its middle."""
        (left, top), (width, height) = self.get_position(), self.get_size()
        x, y = lengths.to_pages(left + width / 2, top + height / 2)
        place = {'x': x - self.bounds['width'] / 2, 'y': y - self.bounds['height'] / 2}
        self.set_bounds({**self.bounds, **place})

    def set_minimum(self, size):
        self.minimum = (size['width'], size['height'])
        self._hint_size()

    def set_user_resizable(self, resizable):
        self.is_resizable = resizable
        self._hint_size()

    def _hint_size(self):
        """GTK's own `resizable` would shrink the window to what its page asks for, which is nothing."""
        if not self.bounds:
            return
        size = self.edge.around(*lengths.to_screen(self.bounds['width'], self.bounds['height']))
        minimum = self.edge.around(*lengths.to_screen(*self.minimum))
        least, most = (minimum, (32767, 32767)) if self.is_resizable else (size, size)
        geometry = Gdk.Geometry()
        geometry.min_width, geometry.min_height = least
        geometry.max_width, geometry.max_height = most
        # As if a person had placed it: window managers find a place of their own for others.
        hints = Gdk.WindowHints.MIN_SIZE | Gdk.WindowHints.MAX_SIZE | Gdk.WindowHints.USER_POS
        self.set_geometry_hints(None, geometry, hints)
        self.get_window().set_geometry_hints(geometry, hints)

    def set_unmanaged(self, unmanaged):
        """The window manager doesn't touch such a window: it lies above all others and never gets the focus."""
        if self.is_unmanaged == unmanaged:
            return
        self.is_unmanaged = unmanaged
        self.remap(lambda: self.get_window().set_override_redirect(unmanaged))

    def set_click_through(self, mode):
        self.hears_moves = mode == 'moves-reach-page'
        area = cairo.Region(EVERYWHERE) if mode == 'off' else cairo.Region()
        self.get_window().input_shape_combine_region(area, 0, 0)

    def appear(self, focus):
        self.set_focus_on_map(focus)
        if not self.get_visible():
            self.deiconify()  # it may have been minimised when it was hidden
            self.get_window().move(*self.place)  # GTK would believe that it is still there
        self.show()
        self.page.ask_for_life()
        if focus:
            self.take_focus()

    def take_focus(self):
        """The window manager gives it only to a window that it has shown already."""
        self.wants_focus = not self.is_on_screen
        if not self.is_on_screen:
            return
        window = self.get_window()
        if isinstance(window, GdkX11.X11Window):
            # With an older time it is refused where somebody types in another window.
            self.present_with_time(GdkX11.x11_get_server_time(window))
        else:
            self.present()

    def remap(self, change=lambda: None):
        """Takes the window off the screen for a moment: the focus goes to the window that had it before."""
        was_visible = self.get_visible()
        if was_visible:
            self.hide()
        change()
        if was_visible:
            self.appear(focus=False)

    def move_pointer(self, x, y):
        """Shows the page a pointer that X doesn't tell it about, because clicks fall through the window."""
        left, top = self.get_position()
        width, height = self.get_size()
        is_inside = left <= x < left + width and top <= y < top + height
        if not is_inside and not self.pointer_is_inside:
            return
        self.pointer_is_inside = is_inside
        event = Gdk.Event.new(Gdk.EventType.MOTION_NOTIFY)
        event.motion.window = self.page.get_window()
        event.motion.x, event.motion.y = (x - left, y - top) if is_inside else (-1, -1)
        event.motion.x_root, event.motion.y_root = x, y
        event.set_device(self.get_display().get_default_seat().get_pointer())
        self.page.event(event)

    def _on_map(self, *_):
        self.is_on_screen = True
        self.pointer_is_inside = True  # as far as the page knows: nobody told it what happened while it was hidden
        self.move_pointer(-1, -1)
        self.tell('shown')
        after(pages.LONGEST_FRAME_MS, self.page.queue_draw)  # the compositor may have missed the first frame
        if self.wants_focus:
            self.take_focus()

    def _on_hide(self, _):
        self.is_on_screen = False
        self.wants_focus = False
        self.tell('hidden')

    def _on_delete(self, *_):
        self.tell('closing')
        return True

    def _on_configure(self, *_):
        self.edge.let_clicks_through()
        if not self.get_visible():
            return  # KWin moves a window that it lets go of by the width of its shadow
        self.place = Gtk.Window.get_position(self)
        x, y, width, height = lengths.to_pages(*self.get_position(), *self.get_size())
        self.tell('bounds', order=self.bounds_order, bounds={'x': x, 'y': y, 'width': width, 'height': height})

    def _on_state(self, _, event):
        state = event.new_window_state
        if self.edge.fit():
            self._on_configure()
        if state & Gdk.WindowState.ICONIFIED:
            self.pointer_is_inside = True
            self.move_pointer(-1, -1)
        self.tell(
            'state',
            minimized=bool(state & Gdk.WindowState.ICONIFIED),
            maximized=bool(state & Gdk.WindowState.MAXIMIZED),
            fullScreen=bool(state & Gdk.WindowState.FULLSCREEN),
        )


CHANGES = {
    'title': Gtk.Window.set_title,
    'frame': Gtk.Window.set_decorated,
    'background': Window.set_background,
    'bounds': Window.set_bounds,
    'minimumSize': Window.set_minimum,
    'resizable': Window.set_user_resizable,
    'maximizable': lambda window, may: may or window.refuse(Gdk.WMFunction.MAXIMIZE),
    'isToolbar': Window.set_toolbar,
    'focusable': Gtk.Window.set_accept_focus,
    'above': Gtk.Window.set_keep_above,
    'unmanaged': Window.set_unmanaged,
    'inTaskbar': lambda window, shown: (window.set_skip_taskbar_hint(not shown), window.set_skip_pager_hint(not shown)),
    'onAllWorkspaces': lambda window, on: window.stick() if on else window.unstick(),
    'clickThrough': Window.set_click_through,
    'menu': Window.set_menu,
}

ACTIONS = {
    'show': lambda window: window.appear(focus=True),
    'showWithoutFocus': lambda window: window.appear(focus=False),
    'hide': Gtk.Window.hide,
    'focus': Window.take_focus,
    'blur': Window.remap,
    'minimize': Gtk.Window.iconify,
    'restore': Gtk.Window.deiconify,
    'maximize': Gtk.Window.maximize,
    'unmaximize': Gtk.Window.unmaximize,
    'raise': lambda window: window.get_window().raise_(),
}


def find(number):
    return _windows[number]


@command('window.create')
def create(window, page, transparent, state):
    _windows[window] = Window(window, page, transparent, state)


@command('window.change')
def change(window, state):
    _windows[window].obey(Window.change, state)


@command('window.do')
def do(window, action):
    _windows[window].obey(ACTIONS[action])


@command('window.destroy')
def destroy(window):
    pages.forget(window)
    _windows.pop(window).destroy()


def follow_text_size():
    for window in _windows.values():
        window.obey(Window.grow_with_text)


def follow_compositor():
    for window in _windows.values():
        window.follow_compositor()


def stay_above():
    """Whatever the window manager brings to the front comes above windows that it doesn't manage."""
    for window in _windows.values():
        if window.is_unmanaged and window.get_visible():
            window.get_window().raise_()


def show_pointer_to_pages(x, y):
    for window in _windows.values():
        if window.hears_moves and window.get_visible():
            window.move_pointer(x, y)
