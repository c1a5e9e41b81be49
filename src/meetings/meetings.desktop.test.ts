import { build } from 'vite';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { bridgeTable } from '../../test/bridge.ts';
import { output } from '../../test/desktop/programs.ts';
import { openTestShell, type TestShell } from '../../test/shell.ts';
import { openStorage } from '../../test/storage.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import { pageScript } from '../bridge/pageScript.ts';
import type { ShellWindow } from '../shell/contract.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { createMeetings } from './createMeetings.ts';
import { AudioActivityDetector } from './detectors/audioActivityDetector.ts';
import { findMicrophone } from './detectors/microphone.ts';

/** The two small windows as they run, and whatever makes them appear. */

let stage: TestShell;
let windowManager: WindowManager;
let meetings: ReturnType<typeof createMeetings>;

beforeAll(async () => {
  stage = await openTestShell({}, { width: 800, height: 700 });
  await build({ logLevel: 'error', build: { outDir: stage.folder } });
  const { shell, desktop } = stage;
  windowManager = new WindowManager(shell);
  const ipcHandlers = new IPCHandlers(shell);
  const others = { windowManager, storage: await openStorage(), hotkeys: { onRecording() {} } };
  const microphone = () => findMicrophone({ env: desktop.env });
  const audioActivityDetector = new AudioActivityDetector(microphone, 'linux');
  meetings = createMeetings(shell, ipcHandlers, others, { audioActivityDetector });
  ipcHandlers.register(meetings.channels, meetings.requests);
  shell.channels.setPageScript(pageScript(bridgeTable));
});
afterEach(async () => {
  meetings.meetingDetectionEngine.stop(); // else the next try's meeting is the one that was already noticed
  for (const window of stage.shell.windows.all()) window.destroy();
  await stage.desktop.reset();
});
afterAll(async () => {
  meetings?.stop();
  await stage?.close();
});

const visible = () => stage.shell.windows.all().find((window) => window.isVisible());

/** An editor below everything, with a word in it. */
async function openEditor() {
  const { desktop } = stage;
  const editor = await desktop.openEditor();
  await output('xdotool', ['getactivewindow', 'windowmove', '--sync', '0', '0'], desktop.env);
  await desktop.keys.type('hello');
  await expect.poll(editor.text).toBe('hello');
  /** Whether a click there is one into the editor: it sets the caret behind the word. */
  const getsClick = async (x: number, y: number) => {
    const before = await editor.text();
    await desktop.keys.tap('ctrl+Home');
    await desktop.mouse.move(x, y);
    await desktop.mouse.click();
    await desktop.keys.type('!');
    await expect.poll(async () => (await editor.text()).length).toBe(before.length + 1);
    return (await editor.text()) === `${before}!`;
  };
  return { ...editor, getsClick };
}

/** Where an element of the window's page is on the screen. */
async function middleOf(window: ShellWindow, selector: string): Promise<[x: number, y: number]> {
  const script = `document.querySelector('${selector}').getBoundingClientRect().toJSON()`;
  const { x, y, width, height } = (await window.page.run(script)) as DOMRect;
  const bounds = window.getBounds();
  return [Math.round(bounds.x + x + width / 2), Math.round(bounds.y + y + height / 2)];
}

/** No person clicks as soon after the pointer has arrived as a test: the window may not take the mouse yet. */
async function close(window: ShellWindow, selector: string) {
  const button = await middleOf(window, selector);
  const click = async () => {
    await stage.desktop.mouse.move(...button);
    await stage.desktop.mouse.click();
  };
  await expect.poll(() => visible() && click().then(visible), { interval: 500 }).toBeUndefined();
}

test('when another program records, a card comes that takes the mouse but never the keyboard', async () => {
  const { desktop } = stage;
  const editor = await openEditor();
  Object.assign(meetings.notificationPrefs, { notificationsEnabled: true, notifyMeetingDetection: true });
  meetings.meetingDetectionEngine.setPreferences();
  const record = () => desktop.start('parec', ['--device=microphone', '/dev/null'], { stdio: 'ignore' });
  // Whoever tells of it may not yet listen when the first one begins.
  await expect.poll(() => visible() ?? void record(), { interval: 1000 }).toBeTruthy();
  const card = visible() as ShellWindow;

  // It is in nobody's way once the pointer has left it, and there again when that comes back.
  const isHovered = () => card.page.run('document.querySelector("section:hover") !== null');
  const [titleX, titleY] = await middleOf(card, 'h1');
  /** A pointer that was there before the window took the mouse has to move to be seen. */
  const hover = async () => {
    await desktop.mouse.move(titleX + 2, titleY);
    await desktop.mouse.move(titleX, titleY);
    return isHovered();
  };
  await expect.poll(hover).toBe(true);
  const { x, y, height } = card.getBounds();
  await desktop.mouse.move(x + 40, y + height - 3);
  await expect.poll(isHovered).toBe(false);
  expect(await editor.getsClick(x + 44, y + height - 3)).toBe(true);
  await expect.poll(hover).toBe(true);
  await close(card, '.meeting-card-dismiss');
  await desktop.keys.type('?');
  await expect.poll(editor.text).toBe('hello!?');
});

test('the preview grows upwards from its place, and takes only the clicks on its card', async () => {
  const editor = await openEditor();
  const { transcriptionPreview: preview } = meetings;
  await preview.showTranscriptionPreview('first', 'one');
  const window = visible() as ShellWindow;
  const bounds = window.getBounds();
  expect(await editor.getsClick(bounds.x + 100, bounds.y + 20)).toBe(true);

  const edges = () =>
    window.page.run(
      '(({ top, bottom }) => [top, bottom])(document.querySelector("section").getBoundingClientRect())',
    );
  const [top, bottom] = (await edges()) as number[];
  for (let i = 0; i < 100; i++) preview.appendTranscriptionPreview('first', 'and another word');
  await expect.poll(async () => ((await edges()) as number[])[0]).toBeLessThan((top ?? 0) - 100);
  expect(await edges()).toEqual([expect.any(Number), bottom]);
  expect(window.getBounds()).toEqual(bounds);

  await close(window, '.preview-close');
  await stage.desktop.keys.type('?');
  await expect.poll(editor.text).toBe('hello!?');
});
