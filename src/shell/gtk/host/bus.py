"""The services of the session bus and the system bus."""

from gi.repository import Gio, GLib

from .pipe import callback

_open = {}  # GIO closes a bus, and forgets who listens to it, as soon as nobody holds it


def connect(kind=Gio.BusType.SESSION):
    """Fails where there is none."""
    if kind not in _open:
        _open[kind] = Gio.bus_get_sync(kind)
    return _open[kind]


def listen(bus, signal, listener, sender=None):
    """The listener gets the interface's name and the list of values."""

    def heard(_bus, _sender, _path, interface, _signal, values):
        listener(interface, values.unpack())

    return bus.signal_subscribe(sender, None, signal, None, None, Gio.DBusSignalFlags.NONE, callback(heard))


def ask(service, path, interface, method, arguments, answered, failed):
    """Asks on the session bus. `answered` gets the list of values, `failed` the message of what went wrong."""

    def finished(bus, result):
        try:
            values = bus.call_finish(result).unpack()
        except GLib.Error as error:
            failed(error.message)
        else:
            answered(values)

    try:
        bus = connect()
    except GLib.Error as error:
        failed(error.message)
    else:
        flags = Gio.DBusCallFlags.NONE
        bus.call(service, path, interface, method, arguments, None, flags, -1, None, callback(finished))
