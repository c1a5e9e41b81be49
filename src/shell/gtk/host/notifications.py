"""Notifications, shown by the desktop's own service."""

from gi.repository import GLib

from . import bus
from .pipe import Later, command, emit, log

SERVICE = 'org.freedesktop.Notifications'
PATH = '/org/freedesktop/Notifications'

_listens = False


@command('notifications.show')
def show(title, body='', clickable=False, replaces=0):
    """Answers the notification's number, or nothing when the desktop shows none."""
    answer = Later()

    def refused(reason):
        log('warn', 'The desktop showed no notification', reason=reason)
        answer.give(None)

    def send(values):
        (capabilities,) = values
        text = GLib.markup_escape_text(body) if 'body-markup' in capabilities else body
        # Some desktops show the default action as a button, so it needs a label.
        actions = ['default', title] if clickable else []
        sender = GLib.get_application_name()
        request = GLib.Variant('(susssasa{sv}i)', (sender, 0, '', title, text, actions, {}, -1))
        if replaces:  # the desktop's own way would change it where nobody looks any more
            closed = GLib.Variant('(u)', (replaces,))
            bus.ask(SERVICE, PATH, SERVICE, 'CloseNotification', closed, lambda _: None, lambda _: None)
        bus.ask(SERVICE, PATH, SERVICE, 'Notify', request, lambda number: answer.give(*number), refused)
        _listen()

    bus.ask(SERVICE, PATH, SERVICE, 'GetCapabilities', None, send, refused)
    return answer


def _listen():
    global _listens
    if not _listens:
        bus.listen(bus.connect(), 'ActionInvoked', lambda _, values: _tell('clicked', *values), SERVICE)
        bus.listen(bus.connect(), 'NotificationClosed', lambda _, values: _tell('closed', *values), SERVICE)
    _listens = True


def _tell(event, number, *_):
    emit(f'notifications.{event}', notification=number)
