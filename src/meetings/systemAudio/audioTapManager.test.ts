import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ShellMac } from '../../shell/contract.ts';
import { createFakeShell } from '../../shell/fake.ts';
import { AudioTapManager } from './audioTapManager.ts';
import { createSystemAudio } from './createSystemAudio.ts';

/**
 * The first bytes of the helper file, by which the manager decides whether to run it.
 */
const HEADERS = {
  x64: [0xcf, 0xfa, 0xed, 0xfe, 0x07, 0, 0, 0x01],
  arm64: [0xcf, 0xfa, 0xed, 0xfe, 0x0c, 0, 0, 0x01],
  universal: [0xca, 0xfe, 0xba, 0xbe, 0, 0, 0, 0x02],
};

/** A Mac whose helper begins like a program of its own, and goes on as a script for ours. */
function open({ script = '', header = HEADERS.x64, systemVersion = '14.2', permission = '' }) {
  const userData = mkdtempSync(join(tmpdir(), 'vorlen-system-audio-'));
  const helper = join(userData, 'macos-audio-tap');
  // The line break after the header puts the commands on lines of their own. Each run first adds
  // "x" and a line break to a file beside the helper.
  writeFileSync(helper, Buffer.from([...header, ...Buffer.from(`\necho x >> "$0.runs"\n${script}\n`)]), {
    mode: 0o755,
  });
  const permissionFile = join(userData, '.system-audio-permission');
  // An empty string leaves the file out, as if nobody had ever been asked.
  if (permission) writeFileSync(permissionFile, permission);
  const shell = createFakeShell({ folders: { userData }, mac: { systemVersion } as ShellMac });
  const audioTapManager = new AudioTapManager(shell, { findHelper: () => helper, arch: 'x64' });
  const { requests } = createSystemAudio(shell, { platform: 'darwin', audioTapManager });
  return {
    manager: audioTapManager,
    requests,
    shell,
    listener: { asker: shell.windows.create({ width: 1, height: 1 }), onChunk() {} },
    // Two characters per run, so a length of 4 means 2 runs. It throws if the helper never ran.
    runs: () => readFileSync(`${helper}.runs`, 'utf8').length / 2,
    remembered: () => readFileSync(permissionFile, 'utf8'),
  };
}

/**
 * `exec` replaces the shell by `sleep`, so the process that gets stopped is the one that is still
 * running.
 */
const STARTED = `echo '{"type":"start"}' >&2; exec sleep 60`;
const REFUSED = `echo '{"type":"error","code":"permission_denied","message":"refused"}' >&2; exec sleep 60`;

// Versions compare part by part: 14.10 is newer than 14.2, though smaller as a decimal number. A
// line break after the remembered word does no harm, and an unfamiliar word counts as unknown.
test.each([
  ['14.1', '', 'unsupported'],
  ['14.10', '', 'unknown'],
  ['14.2.0', 'granted\n', 'granted'],
  ['15', 'perhaps', 'unknown'],
])('macOS %s that once said "%s" is %s', async (systemVersion, permission, status) => {
  const { requests } = open({ systemVersion, permission });
  const mode = status === 'unsupported' ? 'unsupported' : 'native';
  expect(await requests.checkSystemAudioAccess()).toMatchObject({
    granted: status === 'granted',
    status,
    mode,
  });
});

test('two who ask for access share one question, whose answer is remembered', async () => {
  const { requests, runs, remembered, shell } = open({ script: STARTED });
  const answers = await Promise.all([
    requests.requestSystemAudioAccess(),
    requests.requestSystemAudioAccess(),
  ]);
  expect(answers).toMatchObject([{ granted: true }, { granted: true }]);
  // One run for two requests, and no settings page opened, since access was granted.
  expect([runs(), remembered(), shell.callsTo('opener.openAddress')]).toEqual([1, 'granted', []]);
});

test('who refused is shown where to change that', async () => {
  const { requests, manager, remembered, shell, listener } = open({ script: REFUSED });
  expect(await requests.requestSystemAudioAccess()).toMatchObject({ granted: false, status: 'denied' });
  expect(shell.callsTo('opener.openAddress')).toEqual([[expect.stringContaining('Privacy_ScreenCapture')]]);
  // A start after the refusal fails with the helper's own message.
  await expect(manager.start(listener)).rejects.toThrow('refused');
  expect(remembered()).toBe('denied');
});

test('while it captures nobody has to be asked', async () => {
  // The remembered refusal is outdated: a running capture proves access, so the answer is yes
  // without a second run.
  const { requests, manager, listener, runs } = open({ script: STARTED, permission: 'denied' });
  await manager.start(listener);
  expect(await requests.requestSystemAudioAccess()).toMatchObject({ granted: true });
  expect(runs()).toBe(1);
  // Otherwise the helper would sleep on for up to a minute.
  await manager.stop();
});

// The manager is set to x64 in both cases. One header is accepted as a format but names another
// processor, the other is turned down as a format.
test.each([
  ['arm64', 'does not match x64'],
  ['universal', 'not a valid 64-bit Mach-O file'],
] as const)('a helper made for %s says why it can’t run', async (kind, reason) => {
  const { manager, listener } = open({ header: HEADERS[kind] });
  await expect(manager.start(listener)).rejects.toThrow(reason);
});
