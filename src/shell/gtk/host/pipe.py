"""The road between this host and the main process, over file descriptor 3.

A module declares what the main process may ask, and tells it what happens:

    @command('clipboard.readText')
    def read_text(selection='clipboard'):   # arguments come by name; one that was left out keeps its default
        return 'text'                       # the answer; None arrives as undefined, bytes as a Uint8Array

    @command('dialogs.openFolder')
    def open_folder(title=None):
        answer = Later()                    # an answer that comes when it comes
        dialog.connect('response', callback(lambda *_: answer.give(dialog.get_filename())))
        return answer                       # or answer.fail('message')

    emit('shortcuts.pressed', accelerator='F9')

An exception in a command becomes the failure of the call, with its message. Every function given to GLib or
GTK goes through `callback`, every repeated timer through `every`: PyGObject drops a timer or a watch whose
function failed.
"""

import functools
import json
import os
import socket
import struct
import traceback

from gi.repository import GLib

HEADER = struct.Struct('<II')

_commands = {}
_socket = None
_incoming = bytearray()
_outgoing = bytearray()
_write_watch = None


class Later:
    """An answer given after the command has returned; only the first one counts."""

    def __init__(self):
        self._send = None
        self._early = None

    def give(self, value=None):
        self._settle('answer', value)

    def fail(self, message):
        self._settle('failure', str(message))

    def _settle(self, kind, value):
        if self._early is not None:
            return
        self._early = (kind, value)
        if self._send:
            self._send(kind, value)

    def _attach(self, send):
        self._send = send
        if self._early is not None:
            send(*self._early)


def command(name):
    def register(function):
        _commands[name] = function
        return function

    return register


def emit(event, /, **payload):
    _write(['event', event, payload])


def log(level, message, **context):
    """A line in the application's own log: debug, info, warn or error."""
    emit('log', level=level, message=message, context=context)


def log_failure(message):
    """To be called where an exception is handled."""
    emit('log', level='error', message=message, context=traceback.format_exc())


def callback(function, after_failure=None):
    """Wraps what GLib calls, so that an exception is logged and answered with `after_failure`."""

    @functools.wraps(function)
    def guarded(*args):
        try:
            return function(*args)
        except Exception:
            log_failure('A callback failed')
            return after_failure

    return guarded


def every(milliseconds, function):
    """Calls the function again and again until it answers False; gives the source for GLib.source_remove."""
    return GLib.timeout_add(milliseconds, callback(lambda: function() is not False, after_failure=True))


def soon(function, *args):
    """Calls the function once, after what is going on now."""
    GLib.idle_add(_once(function, args))


def after(milliseconds, function, *args):
    """Calls the function once, after this time."""
    GLib.timeout_add(milliseconds, _once(function, args))


def _once(function, args):
    def once():
        function(*args)
        return False

    return callback(once, after_failure=False)


def connect():
    """Begins to serve the main process. The host ends with it."""
    global _socket
    os.set_inheritable(3, False)  # or every page process would keep the pipe open
    _socket = socket.socket(fileno=3)
    _socket.setblocking(False)
    GLib.io_add_watch(3, GLib.PRIORITY_DEFAULT, GLib.IO_IN | GLib.IO_HUP, callback(_read, after_failure=True))


def _read(*_):
    try:
        chunk = _socket.recv(1 << 20)
    except BlockingIOError:
        return True
    except ConnectionError:
        chunk = b''
    if not chunk:
        os._exit(0)
    _incoming.extend(chunk)
    while len(_incoming) >= HEADER.size:
        text_length, bytes_length = HEADER.unpack_from(_incoming)
        end = HEADER.size + text_length + bytes_length
        if len(_incoming) < end:
            break
        frame = bytes(memoryview(_incoming)[:end])
        del _incoming[:end]
        _obey(*decode(frame))
    return True


def _obey(call, name, args):
    """`call` is the number under which the main process waits for an answer, or None."""

    def answer(kind, value):
        if call is not None:
            _write([kind, call, value])
        elif kind == 'failure':
            log('error', f'{name} failed', reason=value)

    try:
        if name not in _commands:
            raise LookupError(f'Unknown command {name}')
        value = _commands[name](**args)
    except Exception as error:
        if call is None:
            log_failure(f'{name} failed')
        else:
            answer('failure', str(error))
    else:
        if isinstance(value, Later):
            value._attach(answer)
        else:
            answer('answer', value)


def decode(frame):
    """The counterpart of `frames.ts`: bytes stand in the text as their place behind it."""
    text_length, _ = HEADER.unpack_from(frame)
    text_end = HEADER.size + text_length

    def restore(record):
        if '$bytes' in record:
            start, length = record['$bytes']
            return frame[text_end + start : text_end + start + length]
        if '$undefined' in record:
            return None
        return record.get('$record', record)

    return json.loads(frame[HEADER.size : text_end], object_hook=restore)


def _write(message):
    parts = []
    length = 0

    def attach(value):
        nonlocal length
        if not isinstance(value, (bytes, bytearray, memoryview)):
            raise TypeError(f'{type(value).__name__} does not cross the pipe')
        parts.append(value)
        length += len(value)
        return {'$bytes': [length - len(value), len(value)]}

    text = json.dumps(message, default=attach, separators=(',', ':')).encode()
    _send(HEADER.pack(len(text), length) + text, *parts)


def _send(*parts):
    """Writes at once; what the pipe doesn't take waits until it does."""
    global _write_watch
    for part in parts:
        if _outgoing:
            _outgoing.extend(part)
            continue
        view = memoryview(part)
        while view:
            try:
                view = view[_socket.send(view) :]
            except BlockingIOError:
                _outgoing.extend(view)
                break
            except ConnectionError:
                os._exit(0)
    if _outgoing and _write_watch is None:
        _write_watch = GLib.io_add_watch(
            3, GLib.PRIORITY_DEFAULT, GLib.IO_OUT, callback(_flush, after_failure=True)
        )


def _flush(*_):
    global _write_watch
    try:
        while _outgoing:
            del _outgoing[: _socket.send(memoryview(_outgoing)[: 1 << 20])]
    except BlockingIOError:
        return True
    except ConnectionError:
        os._exit(0)
    _write_watch = None
    return False
