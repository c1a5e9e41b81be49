/*
 * Tests GlobeKeyManager with shell scripts as its program, and `checkArchMismatch` with files of
 * eight bytes. Each script first appends its arguments to a file, from which `starts` reads how
 * often and with what it was run. The events land as strings in the shared `events`, so their
 * order and number can be compared at once.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/temporaryFolder.ts';
import { checkArchMismatch, GlobeKeyManager } from './globeKeyManager.ts';

let folder: string;
let manager: GlobeKeyManager;
let events: string[];
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(() => {
  vi.useRealTimers();
  // The tests of `checkArchMismatch` make no manager, so there may be none when they run alone.
  manager?.stop();
});

/** Runs a shell script in place of the listener; it writes down each start with its arguments. */
function listenWith(script: string) {
  const path = join(folder, 'listener');
  // The file is not made executable here, so each first start also goes through the `chmodSync` in
  // `#prepareBinary`.
  writeFileSync(path, `#!/bin/sh\necho "$*" >> ${folder}/starts\n${script}\n`);
  manager = new GlobeKeyManager(
    () => path,
    () => undefined,
  );
  events = [];
  for (const name of NAMES) {
    manager.on(name, (detail?: string | string[] | Error) => {
      // A list is joined with commas inside the outer join; an empty one leaves only a trailing
      // space, which `trim` removes.
      events.push([name, detail instanceof Error ? detail.message : detail].join(' ').trim());
    });
  }
}
const NAMES = [
  'globe-down',
  'globe-up',
  'right-modifier-down',
  'modifier-up',
  'modifiers-changed',
  'mouse-button-up',
  'ended',
  'error',
] as const;
/**
 * The last piece after the final line break is dropped, while a start without arguments stays as
 * an empty string.
 */
const starts = () => readFileSync(join(folder, 'starts'), 'utf8').split('\n').slice(0, -1);

const WAIT = 'exec sleep 100';

test('each line of the program is an event', async () => {
  const lines = [
    '  FN_DOWN ',
    'FN_UP',
    'RIGHT_MOD_DOWN:RightOption',
    'RIGHT_MOD_DOWN:',
    'MODIFIER_UP:Command',
  ];
  lines.push(
    'MODIFIERS_CHANGED:Control, ,Option',
    'MODIFIERS_CHANGED:',
    'nonsense',
    'MOUSE_BUTTON_UP:MouseButton4',
  );
  listenWith(`printf '${lines.join('\\r\\n')}\\n'; ${WAIT}`);
  manager.start();
  // Nine lines make seven events: the RIGHT_MOD_DOWN without a name and the nonsense give none.
  await vi.waitFor(() => expect(events).toHaveLength(7));
  expect(events).toEqual([
    'globe-down',
    'globe-up',
    'right-modifier-down RightOption',
    'modifier-up command',
    'modifiers-changed control,option',
    'modifiers-changed',
    'mouse-button-up MouseButton4',
  ]);
});

// The last program goes on running after its complaint, so the text on stderr alone has to make it
// fail. Being killed for that must not add a second pair of events.
test.each([
  ['exit 3', 'Globe key listener exited with code 3 signal null'],
  ['kill -9 $$', 'Globe key listener exited with code null signal SIGKILL'],
  [`echo 'Failed to create event monitor: no' >&2; ${WAIT}`, 'Failed to create event monitor: no'],
])('a program that does `%s` fails once, and ends what is held', async (script, message) => {
  listenWith(script);
  manager.start();
  await vi.waitFor(() => expect(events).toEqual(['ended', `error ${message}`]));
});

// Three exits give one 'ended' each and a restart after 1000 ms. The fourth gives 'ended' and
// 'error', which makes five events from four starts, and another minute brings no fifth start.
test('a program that ends by itself is started again, but not for ever', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  listenWith('exit 0');
  manager.start();
  const ends = async (count: number) => {
    while (events.length < count) await new Promise(setImmediate);
  };
  for (let restart = 1; restart <= 3; restart++) {
    await ends(restart);
    vi.advanceTimersByTime(1000);
  }
  await ends(5);
  expect(events.at(-1)).toMatch(/keeps exiting unexpectedly/);
  vi.advanceTimersByTime(60_000);
  expect(starts()).toHaveLength(4);
});

// The first list shrinks to one MouseButton4, so the second call changes nothing and only the
// empty list causes a restart. Were the old program's exit code 4 heard, 'ended' and 'error' would
// follow.
test('a change of the suppressed buttons starts it anew, and the end of the old one is nobody’s concern', async () => {
  listenWith(`trap 'exit 4' TERM; echo FN_UP; while :; do sleep 0.01; done`);
  manager.setSuppressedMouseButtons(['MouseButton4', 'MouseButton4', 'Button3']);
  manager.start();
  await vi.waitFor(() => expect(events).toHaveLength(1));
  manager.setSuppressedMouseButtons(['MouseButton4']);
  manager.setSuppressedMouseButtons([]);
  await vi.waitFor(() => expect(events).toEqual(['globe-up', 'globe-up']));
  expect(starts()).toEqual(['MouseButton4', '']);
});

test.each([
  [[0xfeedfacf, 0x0100000c], 'arm64', undefined],
  [[0xfeedfacf, 0x01000007], 'arm64', 'binary is x86_64 but this Mac requires arm64'],
  [[0xfeedfacf, 0x12], 'x64', 'binary is unknown(0x12) but this Mac requires x64'],
  [[0xfeedfacf, 0x12], 'riscv64', undefined],
  [[0xbebafeca, 0x02000000], 'arm64', 'not a valid 64-bit Mach-O file (magic: 0xbebafeca)'],
])('a program that begins with %j on %s', (head, arch, fault) => {
  const path = join(folder, 'program');
  // The array is laid out in the byte order of the machine, so this matches the little-endian
  // reads of `checkArchMismatch` on little-endian machines.
  writeFileSync(path, new Uint8Array(Uint32Array.from(head).buffer));
  const found = checkArchMismatch(path, arch);
  if (fault) expect(found).toContain(fault);
  else expect(found).toBeUndefined();
});
