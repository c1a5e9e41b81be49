/*
 * Pauses, resumes and toggles media players by sending MPRIS calls through dbus-send, with other
 * programs as fall-backs. pause lists the players on the bus, keeps those that are playing, tells
 * them to pause and gives back a function that starts just these again. toggle tells every listed
 * player without asking for its state. The programs run one after another, and a failed one shows
 * only as succeeded being false.
 */
import type { FindHelper, MediaControl, Run } from './mediaControl.ts';

const OBJECT = '/org/mpris/MediaPlayer2';
const PLAYER = 'org.mpris.MediaPlayer2.Player';

/** Players tell on the session bus what they do, and are told there; `playerctl` helps where nobody can ask. */
export function linuxMedia(run: Run, findHelper: FindHelper): MediaControl {
  const playerctl = async (command: string) => (await run('playerctl', command)).succeeded;

  async function listPlayers(): Promise<string[] | undefined> {
    const bus = [
      '--dest=org.freedesktop.DBus',
      '--type=method_call',
      '--print-reply',
      '/org/freedesktop/DBus',
    ];
    const { succeeded, printed } = await run(
      'dbus-send',
      '--session',
      ...bus,
      'org.freedesktop.DBus.ListNames',
    );
    if (!succeeded) return undefined;
    // An empty list means that the bus answered and no player is there; undefined means that it
    // could not be asked. pause treats the two differently.
    return [...printed.matchAll(/string "(org\.mpris\.MediaPlayer2\.[\w.-]+)"/g)].map(
      ([, name = '']) => name,
    );
  }

  async function isPlaying(player: string): Promise<boolean> {
    const ask = ['--print-reply', `--dest=${player}`, OBJECT, 'org.freedesktop.DBus.Properties.Get'];
    const property = [`string:${PLAYER}`, 'string:PlaybackStatus'];
    const { printed } = await run('dbus-send', '--session', ...ask, ...property);
    // Takes the first quoted word made of letters alone. A reply without one gives undefined, so a
    // player that doesn't answer counts as not playing.
    return /string "([a-z]+)"/i.exec(printed)?.[1] === 'Playing';
  }

  /** Gives those that could be told. */
  async function tell(players: string[], command: 'Pause' | 'Play' | 'PlayPause'): Promise<string[]> {
    const told: string[] = [];
    for (const player of players) {
      const call = ['--type=method_call', `--dest=${player}`, OBJECT, `${PLAYER}.${command}`];
      if ((await run('dbus-send', '--session', ...call)).succeeded) told.push(player);
    }
    return told;
  }

  return {
    async pause() {
      const players = await listPlayers();
      const playing: string[] = [];
      for (const player of players ?? []) if (await isPlaying(player)) playing.push(player);
      // `playerctl` would succeed all the same, and later start what nobody was listening to.
      if (players && playing.length === 0) return undefined;
      const paused = await tell(playing, 'Pause');
      // Only the players paused here are started again, so one that was already paused stays so.
      // One that can be told is enough for success.
      if (paused.length > 0) return async () => (await tell(paused, 'Play')).length > 0;
      // Reached when the bus could not be asked, or when no playing player could be told.
      return (await playerctl('pause')) ? () => playerctl('play') : undefined;
    },
    async toggle() {
      // One player told is enough to end here. A bus that can't be asked counts as an empty list
      // and leads on to the helper, then to playerctl.
      if ((await tell((await listPlayers()) ?? [], 'PlayPause')).length > 0) return true;
      const helper = findHelper('linux-fast-paste');
      if (helper && (await run(helper, '--media-play-pause')).succeeded) return true;
      return playerctl('play-pause');
    },
  };
}
