# The sound of a virtual desktop. Where PipeWire has PulseAudio's place it understands the same settings.
cd "$(dirname "$0")" || exit
if command -v pulseaudio >/dev/null; then
  exec pulseaudio -n -F sound.pa -L module-native-protocol-unix --daemonize --exit-idle-time=-1
fi
pipewire >/dev/null 2>&1 &
# It leaves the machine's sound cards alone. Older versions are told so in files, and also to do without a session bus.
settings=$XDG_CONFIG_HOME/wireplumber
mkdir -p "$settings/main.lua.d" "$settings/bluetooth.lua.d"
cat >"$settings/main.lua.d/60-virtual.lua" <<SETTINGS
alsa_monitor.enabled = false
default_access.properties["enable-flatpak-portal"] = false
SETTINGS
echo 'bluez_monitor.enabled = false' >"$settings/bluetooth.lua.d/60-virtual.lua"
{ wireplumber --profile=policy || wireplumber; } >/dev/null 2>&1 &
pipewire-pulse >/dev/null 2>&1 &
grep '^[a-z]' sound.pa | while read -r line; do
  until pactl $line; do kill -0 $! && sleep 0.02 || exit; done # they take a moment to begin
done >/dev/null 2>&1
