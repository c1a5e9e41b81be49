/*
 * Drives an `UpdateManager` through whole rounds of checking, downloading, asking and installing,
 * against a fake desktop and an engine made of mocks. `open` builds the set, and the tests read
 * the outcome from the boxes shown, the events sent, the answers returned and the calls that the
 * engine got. The clock is faked, so days of background checks pass at once, and postponements go
 * to a temporary folder.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { createFakeShell } from '../shell/fake.ts';
import type { UpdateInfo } from './common/updateChannels.ts';
import { UpdateManager } from './updateManager.ts';

const HOUR = 60 * 60 * 1000;
const [INSTALL, LATER] = [0, 1];

let userData: string;
beforeEach(() => {
  // This also moves `Date.now()`, on which the postponement depends.
  vi.useFakeTimers();
  userData = temporaryFolder();
});
afterEach(() => {
  vi.useRealTimers();
});

/** An installed version 1.0.0 and a feed that offers something. */
function open(offered: string) {
  const shell = createFakeShell({ version: '1.0.0', isPackaged: true, folders: { userData } });
  const window = shell.windows.create({ width: 1, height: 1 });
  // An object rather than a plain string, so that a test can change the offer after the manager
  // exists.
  const feed = { offered };
  const engine = {
    check: vi.fn(async (): Promise<UpdateInfo> => ({ version: feed.offered, files: [] })),
    download: vi.fn(async (_update: UpdateInfo) => {}),
    install: vi.fn(async (_update: UpdateInfo) => {}),
  };
  const shutDown = vi.fn(async () => {});
  // An empty `env` keeps the machine's own settings out. Linux has a single feed channel, so a
  // check that fails once isn't rescued by a second channel.
  const updates = new UpdateManager(
    shell,
    { mainWindow: window, controlPanelWindow: null },
    { engine, shutDown, env: {}, platform: 'linux' },
  );
  const boxes = () =>
    shell.callsTo('dialogs.showMessage').map(([box]) => box as { title: string; detail?: string });
  const events = () => shell.callsTo('page.send').map(([channel]) => channel);
  return { shell, feed, engine, shutDown, updates, boxes, events };
}

test('a newer version is fetched in silence, offered, and installed once all else has stopped', async () => {
  const { engine, shutDown, updates, boxes, events } = open('1.1.0');
  updates.checkForUpdatesOnStartup();
  await vi.advanceTimersByTimeAsync(3000);
  expect(boxes()).toEqual([
    expect.objectContaining({ detail: expect.stringContaining('1.1.0'), isUnexpected: true }),
  ]);
  // No progress event appears, because the mocked download never reports any.
  expect(events()).toEqual(['checking-for-update', 'update-available', 'update-downloaded']);
  expect(shutDown).toHaveBeenCalledBefore(engine.install);
  expect(engine.install).toHaveBeenCalledWith(expect.objectContaining({ version: '1.1.0' }));
  updates.cleanup();
  expect(vi.getTimerCount()).toBe(0);
});

test.each(['1.0.0', '0.9.0'])('%s on the feed is nothing new, whoever asks', async (offered) => {
  const { engine, updates, boxes } = open(offered);
  await updates.runManualUpdateCheck();
  expect(boxes()).toEqual([expect.objectContaining({ title: "You're up to date" })]);
  // No newer version is known, so this reads the feed again before it refuses.
  expect(await updates.downloadUpdate()).toMatchObject({ success: false });
  expect(await updates.installUpdate()).toMatchObject({ success: false });
  expect(engine.download).not.toHaveBeenCalled();
});

test('who wants it later is left alone for a day, but is offered it when asking', async () => {
  const { shell, engine, updates, boxes } = open('1.1.0');
  shell.dialogs.answers.push(LATER, LATER, LATER);
  updates.checkForUpdatesOnStartup();
  // Checks run at 3 seconds and then every 4 hours. The first box postpones the version until 24
  // hours and 3 seconds, so the checks up to hour 20 stay quiet.
  await vi.advanceTimersByTimeAsync(23 * HOUR);
  expect(boxes()).toHaveLength(1);
  await updates.runManualUpdateCheck();
  expect(boxes()).toHaveLength(2);
  // The answer at hour 23 postponed the version until hour 47, so the checks up to hour 44 stay
  // quiet and the one at hour 48 shows the third box.
  await vi.advanceTimersByTimeAsync(28 * HOUR);
  expect(boxes()).toHaveLength(3);
  expect(engine.download).toHaveBeenCalledOnce();
  expect(engine.install).not.toHaveBeenCalled();
});

test('what is offered is what is installed, though the feed has moved on, and nobody is asked twice at once', async () => {
  const { shell, feed, engine, updates, boxes } = open('1.1.0');
  const answer = Promise.withResolvers<number>();
  // A promise as the answer keeps the first box open while later checks run.
  shell.dialogs.answers.push(answer.promise as never);
  updates.checkForUpdatesOnStartup();
  await vi.advanceTimersByTimeAsync(HOUR);
  feed.offered = '1.2.0';
  // The check at hour 4 fetches 1.2.0 and the one at hour 8 shares that download; both find a box
  // open and ask nothing.
  await vi.advanceTimersByTimeAsync(8 * HOUR);
  expect(engine.download.mock.calls.map(([{ version }]) => version)).toEqual(['1.1.0', '1.2.0']);
  expect(boxes()).toHaveLength(1);
  answer.resolve(INSTALL);
  await vi.waitUntil(() => engine.install.mock.calls.length > 0);
  expect(engine.install).toHaveBeenCalledWith(expect.objectContaining({ version: '1.1.0' }));
});

test('an older download no longer counts once there is something newer', async () => {
  const { feed, updates } = open('1.1.0');
  await updates.downloadUpdate();
  expect(updates.getUpdateStatus()).toMatchObject({ updateAvailable: true, updateDownloaded: true });
  feed.offered = '1.2.0';
  await updates.checkForUpdates();
  expect(updates.getUpdateStatus()).toMatchObject({ updateAvailable: true, updateDownloaded: false });
  expect(await updates.downloadUpdate()).toEqual({ success: true, message: 'Update download started' });
  expect(updates.getUpdateInfo()).toMatchObject({ version: '1.2.0' });
});

test.each([
  ['check', "Couldn't check for updates"],
  ['download', "Couldn't download update"],
  ['install', "Couldn't install update"],
] as const)('when the %s fails, whoever asked is told, and can try again', async (step, title) => {
  const { shell, engine, updates, boxes } = open('1.1.0');
  engine[step].mockRejectedValueOnce(new Error('no space left'));
  await updates.runManualUpdateCheck();
  expect(boxes().at(-1)).toMatchObject({ title, detail: 'Error: no space left' });
  // By then everything else has stopped, so only a new start helps.
  expect(shell.callsTo('app.restart')).toHaveLength(step === 'install' ? 1 : 0);
  // The mock fails only once, so after a failed check or download this second round gets as far as
  // the installation.
  if (step !== 'install') await updates.runManualUpdateCheck();
  expect(engine.install).toHaveBeenCalledOnce();
});
