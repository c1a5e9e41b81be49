# A real Plasma, drawn without a graphics card.
kded=$(command -v kded6 || command -v kded5)
export KDE_FULL_SESSION=true KDE_SESSION_VERSION="${kded#*kded}" QT_QUICK_BACKEND=software KWIN_COMPOSE=Q
# KWin lends its keyboard to the portal only when it finds that among the programs of its menu.
[ "$KDE_SESSION_VERSION" = 5 ] || export XDG_MENU_PREFIX=plasma-
xset r off # KWin repeats keys itself, and would take the server's repeats for releases

# Where a container refuses the program's file capability, it can't be started. A copy has none; it must keep the name.
cp "$(command -v kwin_wayland)" "$VORLEN_DESKTOP/"
cat >"$VORLEN_DESKTOP/plasma" <<INSIDE
#!/bin/sh
dbus-update-activation-environment --all
$kded >&2 &
plasmashell >&2 &
# Its desktop takes the keyboard when it comes.
until gdbus call --session --dest org.kde.plasmashell --object-path /PlasmaShell \\
  --method org.kde.PlasmaShell.evaluateScript 'print(panels().length)' 2>&1 | grep -q "'[1-9]"; do sleep 0.1; done
echo "DISPLAY=\$DISPLAY WAYLAND_DISPLAY=\$WAYLAND_DISPLAY XAUTHORITY=\$XAUTHORITY KDE_SESSION_VERSION=\$KDE_SESSION_VERSION"
INSIDE
chmod +x "$VORLEN_DESKTOP/plasma"
exec "$VORLEN_DESKTOP/kwin_wayland" --xwayland --x11-display "$DISPLAY" --width "${1%x*}" --height "${1#*x}" \
  "$VORLEN_DESKTOP/plasma"
