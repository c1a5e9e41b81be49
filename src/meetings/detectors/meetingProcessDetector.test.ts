/*
 * Checks the detector with a made-up list of running programs on a faked clock, and the listing
 * itself with real child processes on the real clock. What the detector tells is collected in one
 * array, + for begun and - for ended, so that a comparison covers the order as well.
 */
import { spawn } from 'node:child_process';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import { listProcesses } from './listProcesses.ts';
import { MeetingProcessDetector } from './meetingProcessDetector.ts';

const programs = prepareStandIns();
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The array itself is handed out, not a copy, so a test changes what runs by changing it in place.
 * Without followPrograms there is no mac, and the detector has to poll.
 */
function watch(platform: NodeJS.Platform, running: string[], followPrograms?: () => () => void) {
  const world = { platform, listProcesses: async () => running, mac: followPrograms && { followPrograms } };
  const detector = new MeetingProcessDetector(world);
  const told: string[] = [];
  detector.on('meeting-process-detected', ({ processKey }) => told.push(`+${processKey}`));
  detector.on('meeting-process-ended', ({ processKey }) => told.push(`-${processKey}`));
  return { detector, told };
}

// teams.exe and teams-for-work aren't told of, since a name must match as a whole on Windows and
// Linux; on macOS a part of the path is enough.
test.each<[NodeJS.Platform, running: string[], told: string[]]>([
  ['win32', ['cpthost.exe', 'teams.exe'], ['+zoom', '-zoom']],
  ['linux', ['zoom', 'teams-for-work', 'bash'], ['+zoom', '-zoom']],
  ['darwin', ['/applications/microsoft teams.app/contents/macos/msteams'], ['+teams', '-teams']],
])('on %s programs are looked for every half minute', async (platform, running, expected) => {
  const { detector, told } = watch(platform, running);
  detector.start();
  detector.start();
  await vi.advanceTimersByTimeAsync(29_999);
  // The look at the start has told of the program; the next one is due at 30,000 ms.
  expect(told).toEqual(expected.slice(0, 1));
  running.length = 0;
  await vi.advanceTimersByTimeAsync(1);
  expect(told).toEqual(expected);
  detector.stop();
  running.push('cpthost.exe', 'zoom');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told).toEqual(expected);
});

test('a dismissed program is told of again after it has ended', async () => {
  const running = ['zoom'];
  const { detector, told } = watch('linux', running);
  detector.start();
  await vi.advanceTimersByTimeAsync(0);
  detector.dismiss('zoom');
  for (const now of [[], ['zoom']]) {
    // Zoom is taken out in the first round and put back in the second. Its end lifts the
    // dismissal, so its return is told.
    running.splice(0, 1, ...now);
    await vi.advanceTimersByTimeAsync(30_000);
  }
  expect(told).toEqual(['+zoom', '-zoom', '+zoom']);
  expect(detector.getDetectedProcesses()).toMatchObject([{ processKey: 'zoom', appName: 'Zoom' }]);
});

test('macOS tells by itself, and is asked only for what ran before', async () => {
  let tell = (_bundleId: string, _isRunning: boolean) => {};
  const unfollow = vi.fn();
  // The default makes the parameter optional, so this fits a type without parameters and yet
  // receives the detector's listener.
  const { detector, told } = watch('darwin', ['/applications/webex.app/webex'], (listener = tell) => {
    tell = listener;
    return unfollow;
  });
  detector.start();
  tell('com.apple.FaceTime', true);
  tell('com.apple.FaceTime', true);
  tell('com.example.editor', true);
  // FaceTime isn't in the list, yet a minute passes without its end being told: here the system
  // has to tell it. Webex comes after FaceTime because the list is awaited.
  await vi.advanceTimersByTimeAsync(60_000);
  tell('com.apple.FaceTime', false);
  expect(told).toEqual(['+facetime', '+webex', '-facetime']);
  detector.stop();
  expect(unfollow).toHaveBeenCalledOnce();
});

test.each([
  ['win32', 'tasklist', `echo '"CptHost.exe","12","Console","1","9,000 K"'`, 'cpthost.exe'],
  ['darwin', 'ps', "echo '/Applications/FaceTime.app/FaceTime'", '/applications/facetime.app/facetime'],
] as const)('on %s processes are listed in lower case', async (platform, program, script, expected) => {
  vi.useRealTimers();
  programs.add(program, script);
  expect(await listProcesses(platform, programs.env)).toContain(expected);
});

test('Linux tells of its processes without another one', async () => {
  vi.useRealTimers();
  programs.add('Zoom', 'sleep 60');
  const zoom = spawn('Zoom', { env: programs.env });
  onTestFinished(() => void zoom.kill());
  // Asked again until it appears, because a process just spawned may not have its final name yet.
  await expect.poll(() => listProcesses('linux', {})).toContain('zoom');
});
