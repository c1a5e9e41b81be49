# Removes a virtual desktop when standard input closes, in whatever way the program that opened it has ended.
# Everything that ever ran in the desktop carries its folder in the environment, however far it wandered off.
folder=$1
cat >/dev/null

programs() {
  grep -lsaz "^VORLEN_DESKTOP=$folder$" /proc/[0-9]*/environ | tr -dc '0-9\n'
}

signal=TERM
for try in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30; do
  found=$(programs)
  [ -z "$found" ] && break
  [ "$try" -gt 20 ] && signal=KILL
  kill -s $signal $found 2>/dev/null
  sleep 0.05
done
rm -f "$(readlink "$folder/lock")"
rm -rf "$folder"
