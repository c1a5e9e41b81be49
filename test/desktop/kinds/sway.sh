# Sway. It refuses to run as root, and its X11 side lets in only a user who has a name: "nobody" is on every machine.
[ "$(id -u)" = 0 ] && user='--user --map-user=65534 --map-group=65534'
cat >"$VORLEN_DESKTOP/sway.conf" <<SETTINGS
output * resolution $1
exec echo DISPLAY=\$DISPLAY WAYLAND_DISPLAY=\$WAYLAND_DISPLAY SWAYSOCK=\$SWAYSOCK
SETTINGS
exec ${user:+unshare $user} sway --config "$VORLEN_DESKTOP/sway.conf"
