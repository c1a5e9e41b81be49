/*
 * Presses F8 fifty times through one long-lived `xdotool` and waits each time until a message
 * reaches the page. The hold time that any press needs is taken off, so only the delay on top
 * remains.
 */
import { setTimeout } from 'node:timers/promises';
import { MIN_HOLD_DURATION_MS } from '../src/hotkeys/hold.ts';
import { openHotkeys } from '../test/hotkeys.ts';
import { median } from './tools/median.ts';

const PRESSES = 50;

/** From a key that goes down in some application to the dictation page that hears of it. */
export default async function hotkeys() {
  const { desktop, messages, close } = await openHotkeys();
  const keyboard = desktop.start('xdotool', ['-'], { stdio: ['pipe', 'ignore', 'inherit'] });
  const type = (command: string) => keyboard.stdin?.write(`${command} F8\n`);
  await setTimeout(1000);

  const delays: number[] = [];
  for (let press = 0; press < PRESSES; press++) {
    // Emptied in place, because `openHotkeys` fills this same array.
    messages.length = 0;
    const pressed = performance.now();
    type('keydown');
    while (messages.length === 0) {
      if (performance.now() - pressed > 5000) throw new Error('the press was not heard');
      // Gives the event loop a turn, without which no message could arrive.
      await setTimeout(0);
    }
    delays.push(performance.now() - pressed - MIN_HOLD_DURATION_MS);
    type('keyup');
    // Leaves time for what the release causes, before the next press empties the messages.
    await setTimeout(50);
  }
  await close();

  const note = `beyond the ${MIN_HOLD_DURATION_MS} ms that tell a hold from a tap`;
  return [
    { name: 'key down to the start of a dictation', value: median(delays), unit: 'ms', note },
    { name: `the slowest of ${PRESSES}`, value: Math.max(...delays), unit: 'ms', note },
  ];
}
