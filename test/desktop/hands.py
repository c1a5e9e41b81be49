"""A person's hands on the keyboard: each line on standard input names a key, which goes down, or up if it is down.

xdotool presses keys on another keyboard, which all programs share: what is down there, a paste releases.
"""

import ctypes
import sys

KEYBOARD = 7  # the virtual screen's own

x, xi, xtest = (ctypes.CDLL(f'lib{name}.so.6') for name in ('X11', 'Xi', 'Xtst'))
x.XOpenDisplay.restype = xi.XOpenDevice.restype = ctypes.c_void_p
x.XStringToKeysym.restype = ctypes.c_ulong
display = ctypes.c_void_p(x.XOpenDisplay(None))
keyboard = ctypes.c_void_p(xi.XOpenDevice(display, KEYBOARD))
down = set()

for line in sys.stdin:
    name = line.strip()
    symbol = ctypes.c_ulong(x.XStringToKeysym(name.encode()))
    key = int(name) if len(name) > 1 and name.isdecimal() else x.XKeysymToKeycode(display, symbol)
    down ^= {key}
    xtest.XTestFakeDeviceKeyEvent(display, keyboard, key, key in down, None, 0, 0)
    x.XSync(display, 0)
    print(flush=True)
