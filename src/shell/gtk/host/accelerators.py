"""Accelerators as the main process writes them: `Control+Shift+k`."""

from gi.repository import Gdk

# The bits of X11, which are GDK's too but for Super.
MODIFIERS = {
    'Shift': Gdk.ModifierType.SHIFT_MASK,
    'Control': Gdk.ModifierType.CONTROL_MASK,
    'Alt': Gdk.ModifierType.MOD1_MASK,
    'Super': Gdk.ModifierType.MOD4_MASK,
}


def parse(accelerator):
    """Gives the key's value, 0 for one that doesn't exist, and the modifiers' bits."""
    *modifiers, key = accelerator.split('+')
    keyval = Gdk.unicode_to_keyval(ord(key)) if len(key) == 1 else Gdk.keyval_from_name(key)
    return keyval, sum(int(MODIFIERS[name]) for name in modifiers)


def for_gtk(accelerator):
    keyval, bits = parse(accelerator)
    modifiers = Gdk.ModifierType(bits)
    if bits & MODIFIERS['Super']:
        modifiers = modifiers & ~MODIFIERS['Super'] | Gdk.ModifierType.SUPER_MASK
    return keyval, modifiers
