"""Named secrets in the person's keyring, which is never asked to show a password window."""

import functools
import threading

from gi.repository import GLib, Secret

from .pipe import Later, command, soon

ATTRIBUTES = {'service': Secret.SchemaAttributeType.STRING, 'account': Secret.SchemaAttributeType.STRING}
SCHEMA = Secret.Schema.new('Vorlen', Secret.SchemaFlags.NONE, ATTRIBUTES)


def keyring_command(name):
    """A command that runs beside the host: a keyring may take long to answer."""

    def register(function):
        @functools.wraps(function)
        def start(**args):
            answer = Later()

            def work():
                try:
                    _need_open_keyring()
                    value = function(**args)
                except GLib.Error as error:
                    soon(answer.fail, error.message)
                except Exception as error:
                    soon(answer.fail, error)
                else:
                    soon(answer.give, value)

            threading.Thread(target=work, daemon=True).start()
            return answer

        return command(name)(start)

    return register


def _need_open_keyring():
    """A locked one would answer as if it were empty."""
    service = Secret.Service.get_sync(Secret.ServiceFlags.NONE)
    keyring = Secret.Collection.for_alias_sync(service, Secret.COLLECTION_DEFAULT, Secret.CollectionFlags.NONE)
    if keyring is None or keyring.get_locked():
        raise PermissionError('The keyring is locked' if keyring else 'There is no keyring')


def _entry(name):
    return {'service': 'Vorlen', 'account': name}


@keyring_command('secrets.read')
def read(name):
    return Secret.password_lookup_sync(SCHEMA, _entry(name))


@keyring_command('secrets.write')
def write(name, value):
    Secret.password_store_sync(SCHEMA, _entry(name), Secret.COLLECTION_DEFAULT, f'Vorlen: {name}', value)
