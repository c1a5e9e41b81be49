"""The least that shows a page: one window, one view, nothing in it."""

import gi

gi.require_version('Gtk', '3.0')
gi.require_version('WebKit2', '4.1')

from gi.repository import Gtk, WebKit2  # noqa: E402

context = WebKit2.WebContext()
context.set_sandbox_enabled(True)
window = Gtk.Window(default_width=200, default_height=100)
window.add(WebKit2.WebView(web_context=context))
window.get_child().load_html('<!doctype html><title>Page</title>')
window.show_all()
Gtk.main()
