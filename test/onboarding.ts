import { readFileSync } from 'node:fs';
import path from 'node:path';
import { vi } from 'vitest';
import type { Desktop } from './desktop/desktop.ts';
import { allowPasting } from './desktop/permission.ts';

/** Goes through the steps of a first start as a new person would. */
export async function finishOnboarding(desktop: Desktop): Promise<void> {
  const allowMicrophone = () => clickButton(desktop);
  if (desktop.isWhole) await allowPasting(desktop, allowMicrophone);
  else await allowMicrophone();
  await vi.waitUntil(() => savedHotkey(desktop), 60_000);
  await clickButton(desktop); // the model is ready
  await vi.waitUntil(() => !findButton(desktop), 60_000);
}

export const userDataOf = (desktop: Desktop) => path.join(desktop.home, '.config/Vorlen-development');

export function savedHotkey(desktop: Desktop): string | undefined {
  const settings = readFileSync(path.join(userDataOf(desktop), '.env'), 'utf8');
  return settings.match(/^DICTATION_KEY=(.*)$/m)?.[1];
}

async function clickButton(desktop: Desktop): Promise<void> {
  const [x, y] = await vi.waitUntil(() => findButton(desktop), 60_000);
  await desktop.mouse.move(x, y);
  await desktop.mouse.click();
}

const BLUE = '#2f6df0';

/** What leads on is the only thing of this colour that is wider than a letter: at least the strip above its text. */
function findButton(desktop: Desktop): [x: number, y: number] | undefined {
  const { width, height } = desktop.bounds;
  for (let y = 0; y < height; y += 4) {
    for (let x = (width - 500) / 2; x < (width + 500) / 2; x += 16) {
      const isBlue = [0, 8, 16, 24, 32].every((right) => desktop.pixel(x + right, y) === BLUE);
      if (isBlue) return [x + 16, y];
    }
  }
}
