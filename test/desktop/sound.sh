# The sound of a virtual desktop. Where PipeWire has PulseAudio's place it understands the same settings.
cd "$(dirname "$0")" || exit
if command -v pulseaudio >/dev/null; then
  exec pulseaudio -n -F sound.pa -L module-native-protocol-unix --daemonize --exit-idle-time=-1
fi
pipewire >/dev/null 2>&1 &
# It leaves the machine's sound cards alone. An older version has another name for that.
{ wireplumber --profile=policy || wireplumber --config-file=policy.conf; } >/dev/null 2>&1 &
pipewire-pulse >/dev/null 2>&1 &
until pactl info >/dev/null 2>&1; do kill -0 $! && sleep 0.02 || exit; done
grep '^[a-z]' sound.pa | while read -r line; do pactl $line || exit; done
