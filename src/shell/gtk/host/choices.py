"""The list of a page's `<select>`. WebKit's own is a bare table, as wide as its longest name."""

from gi.repository import Gdk, GLib, Gtk, Pango

from .pipe import callback

FONT_SIZE = 15  # the pages' own
WIDEST = 36  # letters; the rest of a name is in its tooltip


def _style(zoom):
    style = Gtk.CssProvider()
    style.load_from_data(
        f"""* {{ font-size: {FONT_SIZE * zoom}px; }}
        decoration {{ border-radius: 14px; box-shadow: 0 0 0 1px alpha(black, 0.1), 0 4px 16px alpha(black, 0.2); }}
        menu {{ padding: 6px; border: none; border-radius: 14px; background: @theme_base_color; }}
        menuitem {{ padding: 8px 14px 8px 10px; border-radius: 9px; color: @theme_text_color; }}
        menuitem:hover {{ background: alpha(#2f6df0, 0.14); color: @theme_text_color; }}
        check {{ margin-right: 8px; border: none; background: none; box-shadow: none; color: #2f6df0; }}
        """.encode()
    )
    return style


def show(page, options, event, place):
    """Takes the place of WebKit's."""
    style = _style(page.get_zoom_level())
    menu = Gtk.Menu(attach_widget=page)
    chosen = None
    for widget in (menu, menu.get_toplevel()):
        _dress(widget, style)
    for number in range(options.get_n_items()):
        option = options.get_item(number)
        item = Gtk.CheckMenuItem(active=option.is_selected(), sensitive=option.is_enabled())
        name = option.get_label()
        item.add(Gtk.Label(label=name, xalign=0, ellipsize=Pango.EllipsizeMode.END, max_width_chars=WIDEST))
        if len(name) > WIDEST:
            item.set_tooltip_text(name)
        item.connect('activate', callback(lambda _, number=number: options.activate_item(number)))
        for widget in (item, item.get_child()):
            _dress(widget, style)
        menu.append(item)
        if option.is_selected():
            chosen = item
    menu.show_all()

    def end():
        options.close()
        menu.destroy()

    # What was chosen is told only after that.
    menu.connect('deactivate', callback(lambda *_: GLib.idle_add(callback(end))))
    options.connect('close', callback(lambda *_: menu.popdown()))
    menu.popup_at_rect(page.get_window(), place, Gdk.Gravity.SOUTH_EAST, Gdk.Gravity.NORTH_EAST, event)
    if chosen:
        menu.select_item(chosen)
    return True


def _dress(widget, style):
    widget.get_style_context().add_provider(style, Gtk.STYLE_PROVIDER_PRIORITY_USER)
