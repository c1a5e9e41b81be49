# The sound of a virtual desktop. Where PipeWire has PulseAudio's place it understands the same settings.
cd "$(dirname "$0")" || exit
if command -v pulseaudio >/dev/null; then
  exec pulseaudio -n -F sound.pa -L module-native-protocol-unix --daemonize --exit-idle-time=-1
fi
pipewire >/dev/null 2>&1 &
# The machine's sound cards stay with the machine: there is a profile for that, and in older versions settings.
settings=$XDG_CONFIG_HOME/wireplumber
mkdir -p "$settings/main.lua.d" "$settings/bluetooth.lua.d"
echo 'alsa_monitor.enabled = false' >"$settings/main.lua.d/60-none.lua"
echo 'bluez_monitor.enabled = false' >"$settings/bluetooth.lua.d/60-none.lua"
{ wireplumber --profile=policy || wireplumber; } >/dev/null 2>&1 &
pipewire-pulse >/dev/null 2>&1 &
until pactl info >/dev/null 2>&1; do kill -0 $! && sleep 0.02 || exit; done
grep '^[a-z]' sound.pa | while read -r line; do pactl $line || exit; done
