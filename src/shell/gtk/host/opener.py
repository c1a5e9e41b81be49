"""Opens addresses with the programs that the person has chosen for them. No shell is involved."""

from gi.repository import Gdk, Gio, GLib

from . import bus
from .pipe import Later, callback, command

FILE_MANAGER = 'org.freedesktop.FileManager1'


@command('opener.open')
def open_address(address):
    answer = Later()

    def launched(_, result):
        try:
            Gio.AppInfo.launch_default_for_uri_finish(result)
        except GLib.Error as error:
            answer.fail(error.message)
        else:
            answer.give()

    context = Gdk.Display.get_default().get_app_launch_context()
    context.unsetenv('GDK_BACKEND')  # only our own windows need X11
    Gio.AppInfo.launch_default_for_uri_async(address, context, None, callback(launched))
    return answer


@command('opener.showInFolder')
def show_in_folder(address):
    answer = Later()
    files = GLib.Variant('(ass)', ([address], ''))
    path = '/org/freedesktop/FileManager1'
    bus.ask(FILE_MANAGER, path, FILE_MANAGER, 'ShowItems', files, lambda _: answer.give(), answer.fail)
    return answer
