import { setTimeout as pause } from 'node:timers/promises';
import { type Desktop, startDesktop } from '../test/desktop/desktop.ts';
import { processesOf } from '../test/shell.ts';
import { rememberSetting, startVorlen } from '../test/vorlen.ts';
import { median } from './tools/median.ts';

const RUNS = 9;
/** The page of a closed control panel rests after a minute; several applications wait for that at once. */
const RESTING = 3;
const UNTIL_REST_MS = 75_000;

/** From a click on the tray icon to the window with all that it shows. */
export default async function controlPanel() {
  await using stack = new AsyncDisposableStack();
  const desktops = await Promise.all(Array.from({ length: RESTING }, () => startDesktop()));
  for (const desktop of desktops) stack.use(desktop);
  const panels = await Promise.all(desktops.map(openPanel));
  const [first] = panels as [Panel];

  const times: number[] = [];
  while (times.length < RUNS) {
    await first.close();
    await pause(1000);
    times.push(await first.reopen());
  }
  for (const panel of panels) await panel.close();
  await pause(UNTIL_REST_MS);
  const timesAfterRest: number[] = [];
  for (const panel of panels) timesAfterRest.push(await panel.reopen());
  return [
    { name: 'tray to the control panel', value: median(times), unit: 'ms' },
    { name: 'the same when its page rested', value: median(timesAfterRest), unit: 'ms' },
  ];
}

type Panel = Awaited<ReturnType<typeof openPanel>>;

async function openPanel(desktop: Desktop) {
  await rememberSetting(desktop, 'quastelOnboardingCompleted', 'true');
  desktop.start('xfce4-panel', ['--disable-wm-check'], { stdio: 'ignore' });
  await startVorlen(desktop);
  await pause(5000);
  const drawn = look(desktop);
  return {
    close: () => desktop.keys.tap('alt+F4'),
    /** Gives how long it took. */
    async reopen(): Promise<number> {
      if (look(desktop) === drawn) throw new Error('the control panel was not hidden');
      const clicked = performance.now();
      clickTray(desktop);
      while (look(desktop) !== drawn) {
        if (performance.now() - clicked > 10_000) throw new Error('the control panel did not come back');
        await pause(2);
      }
      const time = performance.now() - clicked;
      await pause(500);
      return time;
    },
  };
}

/** As a panel does it; its own way there takes about 20 ms. */
function clickTray(desktop: Desktop) {
  const [host] = processesOf(desktop, '-m\0host');
  const item = ['--dest', `org.kde.StatusNotifierItem-${host}-1`, '--object-path', '/StatusNotifierItem'];
  const method = ['--method', 'org.kde.StatusNotifierItem.Activate', '0', '0'];
  desktop.start('gdbus', ['call', '--session', ...item, ...method], { stdio: 'ignore' });
}

/** The middle of the screen, where texts, cards and switches stand. */
function look(desktop: Desktop): string {
  const pixels: string[] = [];
  for (let x = 580; x < 1020; x += 8) {
    for (let y = 300; y < 700; y += 8) pixels.push(desktop.pixel(x, y));
  }
  return pixels.join();
}
