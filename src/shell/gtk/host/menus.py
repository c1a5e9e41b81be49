"""A window's menu and the keys of its entries. A window without a frame has no bar: there a right click opens it, or F10."""

from gi.repository import Gdk, Gtk, WebKit2

from .accelerators import for_gtk
from .pipe import callback

ZOOM_STEP = 1.2
SMALLEST_ZOOM = 0.5
LARGEST_ZOOM = 3


class Menu:
    def __init__(self, window, entries):
        self.window = window
        self.keys = Gtk.AccelGroup()
        self.has_bar = window.get_decorated()
        self.items = Gtk.MenuBar() if self.has_bar else Gtk.Menu(attach_widget=window)
        self._fill(self.items, entries)
        self.items.show_all()
        window.add_accel_group(self.keys)
        if entries and self.has_bar:
            self.items.get_style_context().add_class('background')  # its letters belong to the theme, not to the page
            window.column.pack_start(self.items, False, False, 0)
        elif entries:
            self.keys.connect(Gdk.KEY_F10, 0, Gtk.AccelFlags.VISIBLE, callback(lambda *_: self._open()))
        self.listeners = {
            window: window.connect('key-press-event', callback(_page_first)),
            window.page: window.page.connect('context-menu', callback(self._on_context_menu)),
        }

    def remove(self):
        for widget, listener in self.listeners.items():
            widget.disconnect(listener)
        self.window.remove_accel_group(self.keys)
        self.items.destroy()

    def _on_context_menu(self, _page, _menu, event, _place):
        """WebKit's own is for browsers."""
        if self.items.get_children() and not self.has_bar:
            self._open(event if event.type == Gdk.EventType.BUTTON_PRESS else None)
        return True

    def _open(self, click=None):
        if click:
            self.items.popup_at_pointer(click)
        else:
            corner = Gdk.Gravity.NORTH_WEST
            self.items.popup_at_widget(self.window.page, corner, corner, None)
            self.items.select_first(False)
        return True

    def _fill(self, menu, entries):
        for entry in entries:
            menu.append(self._item(**entry))

    def _item(self, label=None, entries=None, accelerators=(), enabled=True, standard=None, action=None):
        if label is None:
            return Gtk.SeparatorMenuItem()
        item = Gtk.MenuItem(label=label, sensitive=enabled)
        if entries is not None:
            item.set_submenu(Gtk.Menu())
            self._fill(item.get_submenu(), entries)
            return item

        def choose(*_):
            if standard:
                STANDARD[standard](self.window)
            else:
                self.window.tell('chosen', action=action)
            return True

        item.connect('activate', callback(choose))
        keys = [for_gtk(accelerator) for accelerator in accelerators]
        if keys:
            item.get_child().set_accel(*keys[0])
        for key, modifiers in keys if enabled else ():
            self.keys.connect(key, modifiers, Gtk.AccelFlags.VISIBLE, callback(choose))
        return item


def _page_first(window, event):
    """Keys reach the page before the menu, as in a browser: a page may have its own use for them.

    WebKit answers True at once, and brings back the event when the page didn't want it.
    """
    window.propagate_key_event(event) or window.activate_key(event)
    return True


def _edit(command):
    return lambda window: window.page.execute_editing_command(command)


def _zoom(factor):
    return lambda window: _set_zoom(window.page, window.page.get_zoom_level() * factor)


def _set_zoom(page, level):
    """The page finds it in its styles: what it can measure has the desktop's own enlargement in it."""
    level = min(max(level, SMALLEST_ZOOM), LARGEST_ZOOM)
    where = [WebKit2.UserContentInjectedFrames.TOP_FRAME, WebKit2.UserStyleLevel.USER]
    style = WebKit2.UserStyleSheet.new(f':root {{ --zoom: {level} }}', *where, None, None)
    page.get_user_content_manager().remove_all_style_sheets()
    page.get_user_content_manager().add_style_sheet(style)
    page.set_zoom_level(level)


def _toggle_inspector(window):
    inspector = window.page.get_inspector()
    inspector.close() if inspector.get_web_view() else inspector.show()


def _toggle_full_screen(window):
    is_full = window.get_window().get_state() & Gdk.WindowState.FULLSCREEN
    window.unfullscreen() if is_full else window.fullscreen()


STANDARD = {
    'undo': _edit('Undo'),
    'redo': _edit('Redo'),
    'cut': _edit(WebKit2.EDITING_COMMAND_CUT),
    'copy': _edit(WebKit2.EDITING_COMMAND_COPY),
    'paste': _edit(WebKit2.EDITING_COMMAND_PASTE),
    'select-all': _edit(WebKit2.EDITING_COMMAND_SELECT_ALL),
    'reload': lambda window: window.page.reload(),
    'force-reload': lambda window: window.page.reload_bypass_cache(),
    'toggle-developer-tools': _toggle_inspector,
    'reset-zoom': lambda window: _set_zoom(window.page, 1),
    'zoom-in': _zoom(ZOOM_STEP),
    'zoom-out': _zoom(1 / ZOOM_STEP),
    'toggle-full-screen': _toggle_full_screen,
    'minimize': Gtk.Window.iconify,
    'close': lambda window: window.tell('closing'),
}
