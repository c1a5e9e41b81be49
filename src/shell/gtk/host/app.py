"""The application as the desktop knows it: its name, icon and theme."""

from gi.repository import Gdk, GdkPixbuf, Gio, GLib, Gtk

from . import actions, network, pages, screen
from .pipe import callback, command, emit, soon

ICON_SIZE = 256  # X11 takes none of 512
COLOR_SCHEME = ('org.gnome.desktop.interface', 'color-scheme')

_theme = 'system'
_was_dark = None
_desktop = None  # GNOME's settings, where they exist


@command('app.start')
def start(name, icon, theme, pagesFolder, profile, diskIsFull, developer):
    """Answers whether the desktop prefers dark colours."""
    global _desktop, _was_dark
    pages.configure(pagesFolder, profile, diskIsFull, developer)  # first, because its processes start meanwhile
    GLib.set_application_name(name)
    GLib.set_prgname(name)  # for screen readers
    Gdk.set_program_class(name)  # by which desktops find the entry that a window belongs to
    Gtk.Window.set_default_icon(GdkPixbuf.Pixbuf.new_from_file_at_size(icon, ICON_SIZE, ICON_SIZE))

    schemas = Gio.SettingsSchemaSource.get_default()
    schema = schemas and schemas.lookup(COLOR_SCHEME[0], True)
    if schema and schema.has_key(COLOR_SCHEME[1]):
        _desktop = Gio.Settings.new(COLOR_SCHEME[0])
        _desktop.connect(f'changed::{COLOR_SCHEME[1]}', callback(lambda *_: set_theme(_theme)))
    for change in ('gtk-theme-name', 'gtk-application-prefer-dark-theme'):
        Gtk.Settings.get_default().connect(f'notify::{change}', callback(lambda *_: _tell_dark()))
    set_theme(theme)

    actions.export()
    screen.watch()
    soon(network.watch)
    _was_dark = _is_dark()
    return _was_dark


@command('app.setTheme')
def set_theme(theme):
    global _theme
    _theme = theme
    settings = Gtk.Settings.get_default()
    if theme == 'system' and not (_desktop and _desktop.get_string(COLOR_SCHEME[1]) == 'prefer-dark'):
        settings.reset_property('gtk-application-prefer-dark-theme')  # the user's own GTK settings may want it
    else:
        settings.set_property('gtk-application-prefer-dark-theme', theme != 'light')


def _is_dark():
    settings = Gtk.Settings.get_default()
    if settings.get_property('gtk-application-prefer-dark-theme'):
        return True
    return _theme == 'system' and settings.get_property('gtk-theme-name').lower().endswith('-dark')


def _tell_dark():
    global _was_dark
    dark = _is_dark()
    if dark != _was_dark:
        _was_dark = dark
        emit('app.dark', dark=dark)
