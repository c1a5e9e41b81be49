import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach } from 'vitest';

/** In place of programs that this machine lacks: each writes down how it was called, and does what a test wants. */
export function prepareStandIns() {
  let folder = '';
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'vorlen-programs-'));
  });
  afterEach(() => rmSync(folder, { recursive: true }));
  return {
    get env() {
      return { PATH: `${folder}:/usr/bin:/bin` };
    },
    /** `script` is for the shell. */
    add(name: string, script = '') {
      const lines = ['#!/bin/sh', `printf '%s\\n' "${name} $*" >> ${folder}/calls`, script];
      writeFileSync(join(folder, name), lines.join('\n'));
      chmodSync(join(folder, name), 0o755);
    },
    remove: (name: string) => rmSync(join(folder, name), { force: true }),
    find: (name: string) => (existsSync(join(folder, name)) ? join(folder, name) : undefined),
    /** The names alone, in their order. */
    calls: () => readCalls(folder).map((call) => call.split(' ')[0]),
    /** All that was said to them. */
    said: () => readCalls(folder).join('\n'),
  };
}

function readCalls(folder: string): string[] {
  const file = join(folder, 'calls');
  return existsSync(file) ? readFileSync(file, 'utf8').trimEnd().split('\n') : [];
}
