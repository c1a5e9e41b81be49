/*
 * Measures how quickly a sound from another program reaches the capture, and what the detectors
 * use while nothing happens. The two parts follow one another on the same desktop, and the capture
 * is stopped before the idle load is taken, so it doesn't count there.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { AudioActivityDetector } from '../src/meetings/detectors/audioActivityDetector.ts';
import { MeetingProcessDetector } from '../src/meetings/detectors/meetingProcessDetector.ts';
import { findMicrophone } from '../src/meetings/detectors/microphone.ts';
import { LinuxPortalAudioManager } from '../src/meetings/systemAudio/linuxPortalAudioManager.ts';
import { createFakeShell } from '../src/shell/fake.ts';
import { type Desktop, startDesktop } from '../test/desktop/desktop.ts';
import { processesOf } from '../test/shell.ts';
import { median } from './tools/median.ts';
import { processorTimeOf } from './tools/processes.ts';

const TONES = 25;
/** In which everything that looks regularly does so once. */
const IDLE_MS = 30_000;

/** What noticing and hearing a meeting takes. */
export default async function meetings() {
  await using desktop = await startDesktop();
  const delays = await measureDelays(desktop);
  return [
    { name: 'tone that another program plays to the capture, median', value: median(delays), unit: 'ms' },
    { name: 'tone that another program plays to the capture, worst', value: Math.max(...delays), unit: 'ms' },
    { name: 'detection while nothing happens', value: await measureIdleLoad(desktop), unit: '% of a core' },
  ];
}

/** With the start of the other program. */
async function measureDelays(desktop: Desktop): Promise<number[]> {
  const shell = createFakeShell({ folders: { userData: desktop.home } });
  const capture = new LinuxPortalAudioManager(shell.app, { env: desktop.env });
  // At 16 bits a sample, the default of `pacat`, this lasts half a second.
  const tone = Buffer.alloc(24_000, Buffer.from([0, 0x20, 0, 0xe0]));
  let heard = Promise.withResolvers<void>();
  await capture.start({
    asker: shell.windows.create({ width: 1, height: 1 }),
    // Reads `heard` anew for each chunk, so it fulfils the promise of the current tone; further
    // chunks of that tone change nothing.
    onChunk: (samples) => samples.some((byte) => byte !== 0) && heard.resolve(),
  });
  const delays: number[] = [];
  while (delays.length < TONES) {
    // Lets the previous tone run out, or its end would be taken for the next one.
    await pause(1000);
    heard = Promise.withResolvers();
    const start = performance.now();
    const player = desktop.start('pacat', ['--rate=24000', '--channels=1'], {
      stdio: ['pipe', 'ignore', 'inherit'],
    });
    player.stdin?.end(tone);
    await heard.promise;
    delays.push(performance.now() - start);
  }
  await capture.stop();
  return delays;
}

/** Of this process, which does nothing else, and of what runs for it. */
async function measureIdleLoad(desktop: Desktop): Promise<number> {
  const microphone = new AudioActivityDetector(() => findMicrophone({ env: desktop.env }));
  const programs = new MeetingProcessDetector();
  microphone.start();
  programs.start();
  // The start of the detectors is not part of the idle load.
  await pause(5000);
  const used = () => processorTimeOf([process.pid, ...processesOf(desktop, 'pactl\0subscribe')]);
  const before = used();
  await pause(IDLE_MS);
  // 300 ms of processor time in 30,000 ms are 1 %.
  const load = (100 * (used() - before)) / IDLE_MS;
  microphone.stop();
  programs.stop();
  return load;
}
