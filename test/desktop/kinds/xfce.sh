# Xfce's window manager with its compositor.
xfwm4 --compositor=on --vblank=off >&2 &
until xprop -root _NET_SUPPORTED | grep -q ' = '; do sleep 0.015; done # it sets this when all else is done
echo "DISPLAY=$DISPLAY"
