import { globSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { type Desktop, startDesktop } from './desktop/desktop.ts';
import { quitVorlen, startVorlen, watchCapsule } from './vorlen.ts';

test('a first start leads to a hotkey of one’s own, which works after a restart too', async () => {
  await using desktop = await startDesktop();
  const { keys } = desktop;
  const userData = path.join(desktop.home, '.config/Vorlen-development');
  const savedHotkey = () => {
    const settings = readFileSync(path.join(userData, '.env'), 'utf8');
    return settings.match(/^DICTATION_KEY=(.*)$/m)?.[1];
  };
  await startVorlen(desktop);
  await clickButton(desktop); // allows the microphone
  await expect.poll(savedHotkey).toBe('F8');
  await clickButton(desktop); // the model is ready
  await expect.poll(() => findButton(desktop)).toBeUndefined();

  await keys.tap('Tab');
  await keys.tap('Return');
  await keys.tap('F9');
  await expect.poll(savedHotkey).toBe('F9');

  await quitVorlen(desktop);
  // All records lie in one file, which people may copy.
  expect(globSync('transcriptions.db*', { cwd: userData })).toEqual(['transcriptions.db']);
  await startVorlen(desktop);
  const isCapsuleVisible = watchCapsule(desktop);
  await keys.down('F9');
  await expect.poll(isCapsuleVisible).toBe(true);
});

async function clickButton(desktop: Desktop): Promise<void> {
  const [x, y] = await vi.waitUntil(() => findButton(desktop), 60_000);
  await desktop.mouse.move(x, y);
  await desktop.mouse.click();
}

const BLUE = '#2f6df0';
const STEPS = [0, 4, 8, 12];

/** What leads on is the only thing of this colour that is larger than a letter. */
function findButton(desktop: Desktop): [x: number, y: number] | undefined {
  const { width, height } = desktop.bounds;
  for (let y = 0; y < height - 12; y += 8) {
    for (let x = (width - 500) / 2; x < (width + 500) / 2; x += 8) {
      const isBlue = STEPS.every((down) =>
        STEPS.every((right) => desktop.pixel(x + right, y + down) === BLUE),
      );
      if (isBlue) return [x + 6, y + 6];
    }
  }
}
