/*
 * Sends requests from a page through the real router and handlers, with a fake shell in place of
 * the desktop. Each test calls start for a fresh application with its own folder and environment,
 * asks by channel name, and then looks at the answer, the environment or the calls that the fake
 * shell recorded. The interface language is the one thing that outlives a test, so it is put back
 * after each.
 */
import { afterEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { EnvironmentManager } from '../base/environmentManager.ts';
import { changeLanguage, i18nMain } from '../base/i18nMain.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { ShellMac } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { TrayManager } from '../windows/trayManager.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { createSystem } from './createSystem.ts';

/** An application with one window, whose page asks. */
async function start(platform: NodeJS.Platform = 'linux', mac?: ShellMac) {
  const userData = temporaryFolder();
  const shell = createFakeShell({ folders: { userData }, mac });
  // The settings, the windows and the system all get this one object. A test can change it after
  // the start and read what a request wrote, and process.env stays out of it.
  const env: NodeJS.ProcessEnv = {};
  const settings = new EnvironmentManager(userData, env);
  const windowManager = new WindowManager(shell, platform, env);
  const trayManager = new TrayManager(shell, windowManager, platform);
  const router = new IPCHandlers(shell);
  const { channels, requests } = createSystem(shell, { settings, windowManager, trayManager }, platform, env);
  router.register(channels, requests);
  await windowManager.createMainWindow();
  const [page] = shell.windows.all();
  if (!page) throw new Error('no window');
  const ask = (channel: string, ...args: unknown[]) => shell.ask(page, channel, ...args);
  return { shell, env, ask, windowManager, trayManager, page };
}

// The language belongs to the module and not to the started application: a test that ends in
// Russian would otherwise pass it on to the next.
afterEach(() => void changeLanguage('en'));

test('a new interface language is kept, and spoken at once by menus, titles and tray', async () => {
  const { shell, env, ask, trayManager, page } = await start();
  await trayManager.ensureTray();
  expect(await ask('save-ui-language', 'de')).toEqual({ success: true, language: 'de' });
  // Saving writes the variable but leaves the running interface in English; the set request below
  // changes both.
  expect([env.UI_LANGUAGE, i18nMain.language]).toEqual(['de', 'en']);
  // The region is dropped before the language is stored and answered: 'ru_RU' becomes 'ru'.
  expect(await ask('set-ui-language', 'ru_RU')).toEqual({ success: true, language: 'ru' });
  expect([env.UI_LANGUAGE, i18nMain.language, page.getTitle()]).toEqual(['ru', 'ru', 'Диктофон']);
  // The tray was made while the interface was English, so a Russian label shows that its menu
  // followed the change.
  expect(shell.trays[0]?.menu[0]).toMatchObject({ label: 'Открыть Vorlen' });
});

test('settings that nobody made have their defaults', async () => {
  const { ask } = await start();
  // The folder and the environment start out empty, so these three answers are fallbacks: no key,
  // push mode and a visible dock icon.
  expect(await ask('get-dictation-key')).toBe('');
  expect(await ask('get-activation-mode')).toBe('push');
  expect(await ask('get-show-dock-icon')).toBe(true);
});

// The loopback address stands here twice: refused under an empty environment, opened once
// VORLEN_ENV says development.
test.each([
  ['file:///etc/passwd', {}, { success: false, error: 'Blocked unsafe external URL' }],
  ['http://127.0.0.1:3000/', {}, { success: false, error: 'Blocked unsafe external URL' }],
  ['http://127.0.0.1:3000/', { VORLEN_ENV: 'development' }, { success: true }],
  ['https://example.com/', {}, { success: true }],
])('opening %s under %o answers %o', async (address, variables, answer) => {
  const { shell, env, ask } = await start();
  // The variables arrive after the start, so this passes only if the environment is read when the
  // request comes.
  Object.assign(env, variables);
  expect(await ask('open-external', address)).toEqual(answer);
  // A refused address mustn't reach the opener at all, hence the empty list of calls.
  expect(shell.callsTo('opener.openAddress')).toEqual(answer.success ? [[address]] : []);
});

test('what the desktop can’t open is answered with its reason', async () => {
  const { shell, ask } = await start();
  // From here on the fake opener fails with this text, for web addresses and for the logs folder
  // alike.
  shell.opener.failure = 'no browser';
  expect(await ask('open-external', 'https://example.com/')).toEqual({ success: false, error: 'no browser' });
  expect(await ask('open-logs-folder')).toEqual({ success: false, error: 'no browser' });
});

test('one pipeline records at a time', async () => {
  const { ask } = await start();
  expect(await ask('acquire-recording-lock', 'dictation')).toEqual({ success: true });
  // Asking again under the holder's own name succeeds, so a pipeline can't lock itself out.
  expect(await ask('acquire-recording-lock', 'dictation')).toEqual({ success: true });
  // A release under another name leaves the lock where it is, which the refusal below shows.
  await ask('release-recording-lock', 'meeting');
  expect(await ask('acquire-recording-lock', 'meeting')).toEqual({ success: false, holder: 'dictation' });
  await ask('release-recording-lock', 'dictation');
  expect(await ask('acquire-recording-lock', 'meeting')).toEqual({ success: true });
});

test('voice-activity settings change one by one and stay sound', async () => {
  const { ask } = await start();
  const { config: before } = (await ask('speech-vad-get-config')) as { config: object };
  expect(await ask('speech-vad-set-config', { threshold: 0.7 })).toEqual({
    success: true,
    config: { ...before, threshold: 0.7 },
  });
  // Each field tests a different rule: 'high' is no number, so the threshold falls back to its
  // default and the 0.7 from above is gone; false is kept; 0 isn't false, so that switch stays on;
  // surplus is dropped.
  const wild = { threshold: 'high', meetingSileroEnabled: false, dictationSileroEnabled: 0, surplus: 1 };
  await ask('speech-vad-set-config', wild);
  // Without an argument nothing is merged, so the answer shows what the wild settings left behind.
  expect(await ask('speech-vad-set-config')).toEqual({
    success: true,
    config: { ...before, meetingSileroEnabled: false },
  });
});

test.each([
  ['darwin', 'open-accessibility-settings', 'Privacy_Accessibility'],
  ['win32', 'open-microphone-settings', 'ms-settings:privacy-microphone'],
  ['win32', 'open-accessibility-settings', undefined],
  ['linux', 'open-sound-input-settings', undefined],
] as const)('on %s, %s opens %s', async (platform, channel, page) => {
  const { shell, ask } = await start(platform);
  const answer = await ask(channel);
  // Where the platform has no such page, the request still resolves, and its error text tells
  // people where to look.
  if (page) expect(shell.callsTo('opener.openAddress')).toEqual([[expect.stringContaining(page)]]);
  else expect(answer).toEqual({ success: false, error: expect.stringMatching(/settings/) });
});

test('only macOS knows whether the microphone is allowed', async () => {
  const elsewhere = await start();
  expect(await elsewhere.ask('request-microphone-access')).toEqual({ granted: true, status: 'granted' });

  // Holds just the two methods that these requests call, hence the cast.
  const mac = { microphoneStatus: () => 'denied', askForMicrophone: async () => false } as ShellMac;
  const { ask } = await start('darwin', mac);
  expect(await ask('check-microphone-access')).toEqual({ granted: false, status: 'denied' });
  // On macOS the answer to a request is the bare decision, without the status that other platforms
  // add.
  expect(await ask('request-microphone-access')).toEqual({ granted: false });
});

test('only macOS tells of its accessibility permission, and the control panel hears when it is missing', async () => {
  // The handler throws, and the asking page sees that as a rejected promise.
  await expect((await start()).ask('check-accessibility-trusted')).rejects.toThrow();

  const mac = { isAccessibilityTrusted: () => false, showDock: async () => {} } as unknown as ShellMac;
  const { shell, ask, windowManager } = await start('darwin', mac);
  // The panel has to exist before the check, so that there is a window to receive the message.
  await windowManager.createControlPanelWindow();
  expect(await ask('check-accessibility-trusted')).toBe(false);
  // Other messages may have gone to pages as well, so the list only has to contain this one.
  expect(shell.callsTo('page.send')).toContainEqual(['accessibility-missing']);
});
