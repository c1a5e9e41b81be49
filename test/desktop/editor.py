"""A text editor for tests. Each line on standard input is a question, each line on standard output its answer."""

import json
import sys

import gi

gi.require_version('Gtk', '3.0')
from gi.repository import GLib, Gtk

window = Gtk.Window(title=sys.argv[1])
window.set_default_size(700, 400)
view = Gtk.TextView(wrap_mode=Gtk.WrapMode.WORD_CHAR, left_margin=32, right_margin=32, top_margin=24)
style = Gtk.CssProvider()
style.load_from_data(b'textview { font: 22px sans-serif; }')
view.get_style_context().add_provider(style, Gtk.STYLE_PROVIDER_PRIORITY_APPLICATION)
scroller = Gtk.ScrolledWindow()  # a long text must not stretch the window
scroller.add(view)
window.add(scroller)
window.connect('destroy', Gtk.main_quit)


def text():
    buffer = view.get_buffer()
    return buffer.get_text(buffer.get_start_iter(), buffer.get_end_iter(), True)


def answer(channel, _condition):
    question = channel.readline()
    if not question:
        Gtk.main_quit()
        return False
    if question.strip() == 'focus':
        window.present_with_time(0)
        when_focused(lambda: print('true', flush=True))
    elif question.strip() == 'lock':
        view.set_editable(False)
        print('true', flush=True)
    elif question.strip() == 'hide':
        scroller.hide()
        print('true', flush=True)
    else:
        print(json.dumps(text()), flush=True)
    return True


def when_focused(then):
    def look():
        if not view.has_focus() or not window.is_active():
            return True
        then()
        return False

    GLib.timeout_add(5, look)


GLib.io_add_watch(GLib.IOChannel.unix_new(0), GLib.PRIORITY_LOW, GLib.IO_IN | GLib.IO_HUP, answer)
window.show_all()
Gtk.main()
