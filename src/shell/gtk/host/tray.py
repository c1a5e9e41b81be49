"""The tray icon, as a StatusNotifierItem on the session bus with its menu beside it."""

import functools
import os

from gi.repository import Dbusmenu, GdkPixbuf, Gio, GLib

from . import bus
from .pipe import Later, callback, command, emit, log

WATCHER = 'org.kde.StatusNotifierWatcher'
WATCHER_PATH = '/StatusNotifierWatcher'
ITEM = 'org.kde.StatusNotifierItem'
ITEM_PATH = '/StatusNotifierItem'
MENU_PATH = '/StatusNotifierItem/Menu'
ICON_SIZE = 48

DESCRIPTION = Gio.DBusNodeInfo.new_for_xml(f"""<node><interface name="{ITEM}">
  <property name="Category" type="s" access="read"/>
  <property name="Id" type="s" access="read"/>
  <property name="Title" type="s" access="read"/>
  <property name="Status" type="s" access="read"/>
  <property name="IconName" type="s" access="read"/>
  <property name="IconPixmap" type="a(iiay)" access="read"/>
  <property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
  <property name="ItemIsMenu" type="b" access="read"/>
  <property name="Menu" type="o" access="read"/>
  <method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
  <method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
  <method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
  <method name="Scroll"><arg type="i" direction="in"/><arg type="s" direction="in"/></method>
  <signal name="NewIcon"/>
  <signal name="NewToolTip"/>
</interface></node>""")

_tray = None


class Tray:
    def __init__(self):
        self.session = bus.connect()
        self.properties = {
            'Category': GLib.Variant('s', 'ApplicationStatus'),
            'Id': GLib.Variant('s', GLib.get_prgname()),
            'Title': GLib.Variant('s', GLib.get_application_name()),
            'Status': GLib.Variant('s', 'Active'),
            'IconName': GLib.Variant('s', ''),
            'ItemIsMenu': GLib.Variant('b', False),
            'Menu': GLib.Variant('o', MENU_PATH),
        }
        self.is_visible = Later()
        self.item = None

    def export(self):
        self.item = self.session.register_object(
            ITEM_PATH, DESCRIPTION.interfaces[0], callback(self._on_call), callback(self._on_get), None
        )
        self.name = f'{ITEM}-{os.getpid()}-1'
        self.owned = Gio.bus_own_name_on_connection(self.session, self.name, Gio.BusNameOwnerFlags.NONE, None, None)
        self.panels = [
            bus.listen(self.session, f'StatusNotifierHost{change}', lambda *_: self._look(), WATCHER)
            for change in ('Registered', 'Unregistered')
        ]
        self.watched = Gio.bus_watch_name_on_connection(
            self.session,
            WATCHER,
            Gio.BusNameWatcherFlags.NONE,
            callback(lambda *_: self._register()),
            callback(lambda *_: self._tell(False)),
        )

    def close(self):
        Gio.bus_unwatch_name(self.watched)
        Gio.bus_unown_name(self.owned)  # panels take the icon away by this
        for subscription in self.panels:
            self.session.signal_unsubscribe(subscription)
        self.session.unregister_object(self.item)

    def change(self, icon=None, tooltip=None, menu=None):
        if icon is not None:
            self.properties['IconPixmap'] = GLib.Variant('a(iiay)', [_pixels(icon)])
            self._announce('NewIcon')
        if tooltip is not None:
            self.properties['ToolTip'] = GLib.Variant('(sa(iiay)ss)', ('', [], tooltip, ''))
            self._announce('NewToolTip')
        if menu is not None:
            root = Dbusmenu.Menuitem()
            _fill(root, menu)
            _menu_server().set_root(root)

    def _announce(self, signal):
        if self.item:
            self.session.emit_signal(None, ITEM_PATH, ITEM, signal, None)

    def _on_get(self, _bus, _sender, _path, _interface, name):
        return self.properties[name]

    def _on_call(self, _bus, _sender, _path, _interface, method, _arguments, invocation):
        invocation.return_value(None)
        if method == 'Activate':
            emit('tray.clicked')

    def _register(self):
        name = GLib.Variant('(s)', (self.name,))
        bus.ask(WATCHER, WATCHER_PATH, WATCHER, 'RegisterStatusNotifierItem', name, lambda _: self._look(), self._lose)

    def _look(self):
        """A watcher without a panel shows nothing."""
        question = GLib.Variant('(ss)', (WATCHER, 'IsStatusNotifierHostRegistered'))
        properties = 'org.freedesktop.DBus.Properties'
        bus.ask(WATCHER, WATCHER_PATH, properties, 'Get', question, lambda values: self._tell(*values), self._lose)

    def _lose(self, reason):
        log('warn', 'The tray refused the icon', reason=reason)
        self._tell(False)

    def _tell(self, visible):
        self.is_visible.give(visible)
        emit('tray.visible', visible=visible)


@functools.cache
def _menu_server():
    """One for all icons that come and go: its place on the bus is free again only when Python pleases."""
    return Dbusmenu.Server.new(MENU_PATH)


def _pixels(file):
    """As the tray wants it: width, height, and four bytes for each pixel, alpha first."""
    image = _picture(file).add_alpha(False, 0, 0, 0)
    width, height, row = image.get_width(), image.get_height(), image.get_rowstride()
    source = image.get_pixels()
    rgba = b''.join(source[y * row : y * row + width * 4] for y in range(height))
    argb = bytearray(len(rgba))
    for place, channel in enumerate((3, 0, 1, 2)):
        argb[place::4] = rgba[channel::4]
    return (width, height, bytes(argb))


def _picture(file):
    """A black square if need be: to a hidden window some way must lead back."""
    try:
        return GdkPixbuf.Pixbuf.new_from_file_at_scale(file, ICON_SIZE, ICON_SIZE, True)
    except GLib.Error as error:
        log('error', 'Failed to load tray icon', reason=error.message)
        square = GdkPixbuf.Pixbuf.new(GdkPixbuf.Colorspace.RGB, False, 8, 16, 16)
        square.fill(0x000000FF)
        return square


def _fill(parent, entries):
    for entry in entries:
        item = Dbusmenu.Menuitem()
        if 'label' not in entry:
            item.property_set('type', 'separator')
        else:
            item.property_set('label', entry['label'].replace('_', '__'))
        if 'entries' in entry:
            item.property_set('children-display', 'submenu')
            _fill(item, entry['entries'])
        if 'action' in entry:
            item.connect('item-activated', callback(functools.partial(_choose, entry['action'])))
        parent.child_append(item)


def _choose(action, *_):
    emit('tray.chosen', action=action)


@command('tray.open')
def open_tray(icon, tooltip, menu):
    """Answers whether a panel shows it."""
    global _tray
    tray = Tray()
    tray.change(icon, tooltip, menu)
    tray.export()
    _tray = tray
    return tray.is_visible


@command('tray.change')
def change(**change):
    _tray.change(**change)


@command('tray.close')
def close():
    global _tray
    if _tray:
        _tray.close()
    _tray = None
