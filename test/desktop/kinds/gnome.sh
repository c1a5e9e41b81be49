# A real GNOME Shell. It wants to know who is logged in, and its shortcuts are a program of their own.
dbus-daemon --session --nofork --address="$DBUS_SYSTEM_BUS_ADDRESS" >&2 &
xset r rate 500 33 # GNOME's own, which holds only for real keyboards
until [ -S "${DBUS_SYSTEM_BUS_ADDRESS#*=}" ]; do sleep 0.02; done
/usr/bin/python3 -m dbusmock --system --template logind >&2 &
until gdbus call --system --dest org.freedesktop.login1 --object-path /org/freedesktop/login1 \
  --method org.freedesktop.DBus.Mock.AddSession c1 seat0 0 "$USER" true >&2; do sleep 0.05; done

log=$VORLEN_DESKTOP/gnome-shell.log
start() {
  MUTTER_DEBUG_DUMMY_MODE_SPECS=$1 gnome-shell --nested --wayland --unsafe-mode >"$log" 2>&1 &
}
start "$1"
tries=0
until grep -q 'GNOME Shell started' "$log"; do
  kill -0 $! || { cat "$log" >&2; exit 1; }
  tries=$((tries + 1))
  if [ $tries = 600 ]; then # now and then it hangs for good while it starts a program of its own
    pkill -KILL --parent $!
    kill -KILL $!
    rm -f "$XDG_RUNTIME_DIR"/.mutter-Xwaylandauth.*
    start "$1"
  fi
  sleep 0.05
done
DISPLAY=$(sed -n 's/.*public X11 display \(:[0-9]*\).*/\1/p' "$log")
WAYLAND_DISPLAY=$(sed -n "s/.*Wayland display name '\(.*\)'.*/\1/p" "$log")
XAUTHORITY=$(echo "$XDG_RUNTIME_DIR"/.mutter-Xwaylandauth.*)
export DISPLAY WAYLAND_DISPLAY XAUTHORITY
dbus-update-activation-environment DISPLAY WAYLAND_DISPLAY XAUTHORITY
/usr/libexec/gsd-media-keys >&2 &
# It starts with its overview, which windows don't end.
gdbus call --session --dest org.gnome.Shell --object-path /org/gnome/Shell --method org.gnome.Shell.Eval 'Main.overview.hide()' >&2
echo "DISPLAY=$DISPLAY WAYLAND_DISPLAY=$WAYLAND_DISPLAY XAUTHORITY=$XAUTHORITY"
