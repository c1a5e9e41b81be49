"""Message boxes and file choosers.

None of them runs a main loop of its own, which would stop the pipe. Started as a program, this shows the one box
that it reads from its input and prints the number of the chosen button.
"""

import json
import sys

import gi

gi.require_version('Gtk', '3.0')

from gi.repository import Gtk  # noqa: E402

from .pipe import Later, callback, command  # noqa: E402

ICONS = {
    'info': Gtk.MessageType.INFO,
    'question': Gtk.MessageType.QUESTION,
    'warning': Gtk.MessageType.WARNING,
    'error': Gtk.MessageType.ERROR,
}

ACTIONS = {
    'open': (Gtk.FileChooserAction.OPEN, 'gtk-open'),
    'folder': (Gtk.FileChooserAction.SELECT_FOLDER, 'gtk-open'),
    'save': (Gtk.FileChooserAction.SAVE, 'gtk-save'),
}


def _message_box(
    kind, message, buttons, defaultButton, title='', detail='', parent=None, isUnexpected=False, **_
):
    dialog = Gtk.MessageDialog(
        transient_for=parent,
        message_type=ICONS[kind],
        title=title,
        text=message,
        secondary_text=detail or None,
    )
    for number, label in enumerate(buttons):
        dialog.add_button(label, number)
    dialog.set_default_response(defaultButton)
    dialog.set_focus_on_map(not isUnexpected)
    dialog.set_position(Gtk.WindowPosition.CENTER_ON_PARENT if parent else Gtk.WindowPosition.CENTER)
    return dialog


def _chosen(response, box):
    """A closed box answers with a negative number."""
    return response if response >= 0 else box['cancelButton']


def _window(number):
    from . import windows

    return windows.find(number) if number is not None else None


def _present(dialog, respond):
    def answered(_, response):
        respond(response)
        dialog.destroy()

    parent = dialog.get_transient_for()
    if parent:
        # GTK would keep the person from all our windows; in a group with its parent, the dialog holds only that.
        group = Gtk.WindowGroup()
        group.add_window(parent)
        group.add_window(dialog)
        dialog.set_modal(True)
    dialog.connect('response', callback(answered))
    dialog.present()


@command('dialogs.showMessage')
def show_message(box, parent=None):
    answer = Later()
    dialog = _message_box(**box, parent=_window(parent))
    _present(dialog, lambda response: answer.give(_chosen(response, box)))
    return answer


@command('dialogs.chooseFiles')
def choose_files(kind, filters, title=None, startIn=None, suggestedName=None, several=False, parent=None):
    answer = Later()
    action, accept = ACTIONS[kind]
    dialog = Gtk.FileChooserDialog(title=title, action=action, transient_for=_window(parent))
    dialog.add_buttons('gtk-cancel', Gtk.ResponseType.CANCEL, accept, Gtk.ResponseType.ACCEPT)
    dialog.set_default_response(Gtk.ResponseType.ACCEPT)
    dialog.set_select_multiple(several)
    dialog.set_do_overwrite_confirmation(True)
    if startIn:
        dialog.set_current_folder(startIn)
    if suggestedName:
        dialog.set_current_name(suggestedName)
    for description in filters:
        dialog.add_filter(_filter(**description))

    def respond(response):
        # The list of files is filled also after a cancel.
        answer.give(dialog.get_filenames() if response == Gtk.ResponseType.ACCEPT else [])

    _present(dialog, respond)
    return answer


def _filter(name, extensions):
    file_filter = Gtk.FileFilter()
    file_filter.set_name(name)
    for extension in extensions:
        # `*.pdf` also for PDF
        letters = (f'[{letter.lower()}{letter.upper()}]' if letter.isalpha() else letter for letter in extension)
        file_filter.add_pattern('*' if extension == '*' else '*.' + ''.join(letters))
    return file_filter


if __name__ == '__main__':
    if not Gtk.init_check()[0]:
        sys.exit('No display can be reached')
    box = json.load(sys.stdin)
    dialog = _message_box(**box)
    dialog.set_keep_above(True)
    print(_chosen(dialog.run(), box))
