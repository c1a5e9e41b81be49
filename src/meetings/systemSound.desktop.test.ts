/*
 * Checks microphone detection and system audio capture against a real sound server and the real
 * helper, on a test desktop that all tests here share. Sounds are played and recorded with command
 * line tools, and since the effects arrive late, most expectations poll.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { firstLine, output } from '../../test/desktop/programs.ts';
import { shareStage } from '../../test/shareStage.ts';
import { openTestShell, signalAll, type TestShell } from '../../test/shell.ts';
import { recordings } from '../../test/vorlen.ts';
import { resolveBinaryPath } from '../base/processUtils.ts';
import { AudioActivityDetector } from './detectors/audioActivityDetector.ts';
import { findMicrophone } from './detectors/microphone.ts';
import { LinuxPortalAudioManager } from './systemAudio/linuxPortalAudioManager.ts';

let stage: TestShell;
shareStage(
  () => openTestShell({ 'index.html': '' }),
  (opened) => {
    stage = opened;
  },
);

const pactl = (...args: string[]) => output('pactl', args, stage.desktop.env);

test('who uses the microphone is noticed, and neither the sound server nor who records what is played', async () => {
  const microphone = findMicrophone({ env: stage.desktop.env });
  const detector = new AudioActivityDetector(() => microphone);
  onTestFinished(() => detector.stop());
  const told = vi.fn();
  detector.on('sustained-audio-detected', told);
  detector.start();
  await expect.poll(() => pactl('list', 'clients')).toContain('"pactl"');
  const record = (source: string) => stage.desktop.start('parec', ['-d', source], { stdio: 'ignore' });
  // Recording the monitor of the speakers takes what is played, so it mustn't count as use of the
  // microphone.
  record('speakers.monitor');
  await expect.poll(() => pactl('list', 'source-outputs')).toContain('"parec"');
  expect(await microphone.isUsed()).toBe(false);
  record('microphone');
  await expect.poll(() => microphone.isUsed()).toBe(true);
  await expect.poll(() => told.mock.calls.length).toBe(1);
});

test('what the machine plays is heard, on whichever output, until the page that asked is gone', async () => {
  const { desktop, shell, processes } = stage;
  const manager = new LinuxPortalAudioManager(shell.app, { env: desktop.env });
  let heard = Buffer.alloc(0);
  const isLoud = () => {
    // Pieces may end in the middle of a sample, so an odd last byte is left out: of 4,801 bytes
    // 4,800 are used.
    const samples = heard.subarray(0, heard.length & ~1);
    // The copy gives the samples a buffer of their own that starts at offset 0, as a `Buffer` may
    // be a view into a larger one.
    return new Int16Array(Uint8Array.from(samples).buffer).some((sample) => sample > 3000);
  };
  const listen = async () => {
    const asker = shell.windows.create({ width: 300, height: 200 });
    await asker.page.load();
    heard = Buffer.alloc(0);
    await manager.start({
      asker,
      onChunk(samples) {
        heard = Buffer.concat([heard, samples]);
      },
    });
    return asker;
  };
  const expectHeard = async () => {
    // Forgets earlier sound, so only what is played from now on counts. The poll plays the
    // recording again until it is heard.
    heard = Buffer.alloc(0);
    const play = () => output('paplay', [recordings[0]?.file ?? ''], desktop.env);
    await expect.poll(() => play().then(isLoud)).toBe(true);
  };
  const isCapturing = () => processes('linux-system-audio-helper').length > 0;

  const closed = await listen();
  expect(isLoud()).toBe(false);
  await expectHeard();
  // The command prints the module's index, which is needed below to unload it.
  const headset = await pactl('load-module', 'module-null-sink', 'sink_name=headset');
  await pactl('set-default-sink', 'headset');
  await expectHeard();
  await pactl('unload-module', headset);
  await expectHeard();
  closed.close();
  await expect.poll(isCapturing).toBe(false);

  await listen();
  // Here the page ends by a crash instead of being closed, and the capture must end all the same.
  signalAll(desktop, 'WebKitWebProcess', 'SIGKILL');
  await expect.poll(isCapturing).toBe(false);
});

test('nothing goes on listening when the application is killed', async () => {
  const { desktop, processes } = stage;
  // The order matters: stderr goes to the pipe first, and only then is stdout discarded, so the
  // status lines can still be read.
  const capture = `${resolveBinaryPath('linux-system-audio-helper')} start 2>&1 > /dev/null`;
  const application = desktop.start('sh', ['-c', `${capture} & wait`], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await firstLine(application, /start/);
  // SIGKILL leaves the parent no chance to clean up, so the helper has to end by itself.
  application.kill('SIGKILL');
  await expect.poll(() => processes('audio-helper\0start')).toEqual([]);
});
