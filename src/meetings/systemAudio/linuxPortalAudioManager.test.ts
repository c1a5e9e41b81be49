/*
 * Tests the Linux manager, and the access answers built on it, against a shell script that stands
 * in for the helper. The script prints JSON on stdout for `probe` and `grant`, and status lines on
 * stderr for `start`. Several tests replace the script halfway, so the same manager, with its
 * remembered capability and stored token, meets a helper that behaves differently.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { createSystemAudio } from './createSystemAudio.ts';
import { LinuxPortalAudioManager } from './linuxPortalAudioManager.ts';

const programs = prepareStandIns();
const HELPER = 'linux-system-audio-helper';
/**
 * Without braces and without `supportsNativeCapture`, so that each case can add the latter or
 * leave it out.
 */
const ABLE =
  '"ok":true,"supportsPersistMode":true,"supportsRestoreToken":true,"supportsSystemAudio":true,"portalVersion":5';

/**
 * Each call gets a fresh user data folder, so no token passes from one test to the next. The
 * requests use the same manager that the test starts and stops directly.
 */
function open() {
  const userData = mkdtempSync(join(tmpdir(), 'vorlen-system-audio-'));
  const shell = createFakeShell({ folders: { userData } });
  const manager = new LinuxPortalAudioManager(shell.app, { env: programs.env, findHelper: programs.find });
  const { requests } = createSystemAudio(shell, { platform: 'linux', linuxPortalAudioManager: manager });
  const asker = shell.windows.create({ width: 1, height: 1 });
  return { manager, requests, asker };
}

/** The helper answers the first two, and does the third until it is ended. */
const addHelper = ({ probe = `{${ABLE},"supportsNativeCapture":true}`, grant = '{}', start = '' }) =>
  programs.add(
    HELPER,
    `case $1 in probe) echo '${probe}';; grant) echo '${grant}';; start) ${start || 'exit 1'};; esac`,
  );
/**
 * Goes to stderr because stdout carries the samples.
 */
const STARTED = `echo '{"type":"start"}' >&2`;

// An empty answer counts as no ability at all. With `ABLE` alone the desktop could remember the
// permission, but the helper can't capture, so the strategy stays `browser-portal`.
test.each([
  ['says nothing', '{}', { status: 'unknown', strategy: 'browser-portal' }],
  ['fails', '{"ok":false,"error":"refused"}', { strategy: 'browser-portal', error: 'refused' }],
  [
    'can’t listen by itself',
    `{${ABLE}}`,
    { strategy: 'browser-portal', supportsPersistentPortalGrant: true, supportsPersistentGrant: false },
  ],
  [
    'can',
    `{${ABLE},"supportsNativeCapture":true}`,
    {
      status: 'not-determined',
      strategy: 'portal-helper',
      requiresRuntimeSharePrompt: true,
      portalVersion: 5,
    },
  ],
])('where the helper %s, access follows from that', async (_, probe, expected) => {
  addHelper({ probe });
  const { requests } = open();
  expect(await requests.checkSystemAudioAccess()).toMatchObject({
    granted: false,
    mode: 'portal',
    ...expected,
  });
  await requests.checkSystemAudioAccess();
  // Two checks, one run of the helper: the capability is remembered.
  expect(programs.calls()).toEqual([HELPER]);
});

test('a missing helper is no error that anybody could mend', async () => {
  // No helper is added here. The manager's message contains "helper binary not found", which
  // `getLinuxAccess` leaves out of its answer.
  const access = await open().requests.requestSystemAudioAccess();
  expect(access).toMatchObject({ status: 'unknown', strategy: 'browser-portal' });
  expect(access).not.toHaveProperty('error');
});

test('who allows it once isn’t asked again, until the desktop refuses', async () => {
  // The spaces around `first` check that the token is trimmed before it is stored and passed on.
  // The `start` status brings `second`, which replaces it for the next capture.
  addHelper({
    grant: '{"granted":true,"restoreToken":" first "}',
    start: `echo '{"type":"start","restoreToken":"second"}' >&2; exec sleep 60`,
  });
  const { manager, requests, asker } = open();
  expect(await requests.requestSystemAudioAccess()).toMatchObject({
    granted: true,
    restoreTokenAvailable: true,
  });
  const listener = { asker, onChunk() {} };
  await manager.start(listener);
  await manager.stop();
  // The code `portal_denied` makes the manager forget the token, so access is no longer granted
  // afterwards.
  addHelper({ start: `echo '{"type":"error","code":"portal_denied","message":"No!"}' >&2; exec sleep 60` });
  await expect(manager.start(listener)).rejects.toThrow('No!');
  expect(programs.said()).toMatch(/start --restore-token first\n.*start --restore-token second$/s);
  expect(await requests.checkSystemAudioAccess()).toMatchObject({
    granted: false,
    restoreTokenAvailable: false,
  });
});

test('a start waits for the stop of the one before, and hears only what is new', async () => {
  // When told to end, this helper lingers for 0.3 seconds and still prints `old`. That output must
  // reach nobody, as its run is already stopping.
  addHelper({ start: `trap 'sleep 0.3; echo old; exit' TERM; ${STARTED}; while :; do sleep 0.01; done` });
  const { manager, asker } = open();
  await manager.start({ asker, onChunk() {} });
  // Not awaited, so the next start meets a helper that is still ending.
  const stopped = manager.stop();
  addHelper({ start: `${STARTED}; echo new; exec sleep 60` });
  const heard: string[] = [];
  await manager.start({ asker, onChunk: (samples) => heard.push(`${samples}`) });
  await stopped;
  await vi.waitFor(() => expect(heard).toEqual(['new\n']));
  await manager.stop();
});

test('a second start waits for the first, and takes over', async () => {
  addHelper({ start: `sleep 0.3; ${STARTED}; echo sound; exec sleep 60` });
  const { manager, asker } = open();
  const heard: string[] = [];
  const startFor = (name: string) => manager.start({ asker, onChunk: () => heard.push(name) });
  // The second call finds the run still starting, shares it and replaces the listener. Both
  // promises are fulfilled, but only `second` gets the sound.
  await Promise.all([startFor('first'), startFor('second')]);
  await vi.waitFor(() => expect(heard).toEqual(['second']));
  await manager.stop();

  // The helper exits without a `start` status, and both callers wait for the same run, so both
  // fail.
  addHelper({ start: 'sleep 0.1; exit 3' });
  const outcomes = await Promise.allSettled([startFor('first'), startFor('second')]);
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
});

test('a stop, or the end of the page, also ends a capture that is only about to start', async () => {
  addHelper({ start: `${STARTED}; exec sleep 60` });
  const { manager, asker } = open();
  // Both ends strike while the command is still being prepared, so there is no process to stop
  // yet. Destroying the page comes last because both rounds share it.
  for (const end of [() => manager.stop(), () => asker.destroy()]) {
    const start = manager.start({ asker, onChunk() {} });
    await end();
    await expect(start).rejects.toThrow('stopped before it started');
  }
  expect(programs.said()).not.toContain('start');
});

test('who listens hears of warnings and of the end', async () => {
  // The line that isn't JSON is skipped and reaches no callback. The exit comes after the start,
  // so it is told through `onError` instead of a rejection.
  addHelper({
    start: `${STARTED}; echo '{"type":"warning","code":"restore_failed"}' >&2; echo nonsense >&2; sleep 0.1; exit 3`,
  });
  const { manager, asker } = open();
  const heard: unknown[] = [];
  await manager.start({
    asker,
    onChunk() {},
    onWarning: ({ code }) => heard.push(code),
    onError: ({ message }) => heard.push(message),
  });
  const end = 'Linux portal audio helper exited unexpectedly (code 3, signal null).';
  await vi.waitFor(() => expect(heard).toEqual(['restore_failed', end]));
});
