import { expect, test } from 'vitest';
import type { DisplayMedia, ShellWin32 } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { ensureAutoStartEnabledByDefault, offerSystemAudio, setupProductionPath } from './startupSteps.ts';

// In the first row only the folders that the path lacks are appended, behind what was there. In
// the second the path is undefined, and the result must not start with a colon.
test.each<[path: string | undefined, platform: NodeJS.Platform, result: string | undefined]>([
  ['/usr/bin:/opt/x', 'darwin', '/usr/bin:/opt/x:/usr/local/bin:/opt/homebrew/bin:/usr/sbin:/sbin'],
  [undefined, 'darwin', '/usr/local/bin:/opt/homebrew/bin:/usr/bin:/bin:/usr/sbin:/sbin'],
  ['/x', 'linux', '/x'],
])('the search path %s becomes on %s %s', (PATH, platform, result) => {
  const env: NodeJS.ProcessEnv = { PATH };
  setupProductionPath(env, platform);
  expect(env.PATH).toBe(result);
});

test.each<[what: string, screens: () => Promise<string[]>, answer: DisplayMedia | undefined]>([
  [
    'of two screens the first',
    async () => ['screen:1', 'screen:2'],
    { screen: 'screen:1', audio: 'loopback' },
  ],
  ['nothing without a screen', async () => [], undefined],
  ['nothing when no screen is told', () => Promise.reject(new Error('denied')), undefined],
])('on Windows a page that wants the sound of the machine gets %s', async (_what, screenSources, answer) => {
  // The step only registers a callback, so the test keeps it and calls it as a page's request
  // would.
  let ask: Parameters<ShellWin32['answerDisplayMedia']>[0] | undefined;
  const answerDisplayMedia: ShellWin32['answerDisplayMedia'] = (given) => {
    ask = given;
  };
  offerSystemAudio({ win32: { setAppId() {}, screenSources, answerDisplayMedia } });
  expect(await ask?.()).toEqual(answer);
});

test.each<[isPackaged: boolean, platform: NodeJS.Platform, opens: boolean]>([
  [true, 'darwin', true],
  [true, 'win32', true],
  [false, 'win32', false],
  [true, 'linux', false],
])('packaged %s on %s, the application opens at login: %s', async (isPackaged, platform, opens) => {
  const { app } = createFakeShell({ isPackaged });
  await ensureAutoStartEnabledByDefault(app, platform);
  expect(await app.opensAtLogin()).toBe(opens);
});
