/*
 * Renders glass with a red square on it to static markup, shows it in a real window under the real
 * style sheet, and reads one pixel off the desktop.
 */
import { readFileSync } from 'node:fs';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, onTestFinished, test } from 'vitest';
import { openTestShell } from '../../../test/shell.ts';
import { GlassBackground } from './Glass.tsx';

test('what stands on glass is not blurred with what lies behind it', async () => {
  const content = createElement('div', { style: { width: 50, height: 50, background: 'red' } });
  const glass = renderToStaticMarkup(
    createElement(GlassBackground, { style: { background: 'white' } }, content),
  );
  const { shell, desktop, close } = await openTestShell({
    'index.html': `<link rel="stylesheet" href="glass.css"><body style="margin: 10px">${glass}`,
    'glass.css': readFileSync(new URL('./glass.css', import.meta.url), 'utf8'),
  });
  onTestFinished(close);
  // Frameless and at 0, 0, so page and desktop coordinates agree: after the margin of 10 the
  // square spans 10 to 60, and x 58 is just inside its right edge.
  const { page } = shell.windows.create({ x: 0, y: 0, width: 100, height: 100, frame: false });
  await page.load();
  // At the edge of the red square; blurred, it would be pink.
  await expect.poll(() => desktop.pixel(58, 35)).toBe('#ff0000');
});
