/*
 * Plays several starts over one folder of user data, with a change of bundle id between them, to
 * check when a person counts as coming from an old bundle.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import type { ShellMac } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { BundleMigration } from './bundleMigration.ts';

test('who comes from another bundle is told so at every start until it is settled', () => {
  const userData = temporaryFolder();
  // A new instance stands for a new start: a dismissal is forgotten, while the file in userData
  // stays.
  const start = (bundleId: string) =>
    new BundleMigration(createFakeShell({ folders: { userData }, mac: { bundleId } as ShellMac }));

  // With no file yet, the constructor notes this id, so known and current id agree.
  expect(start('com.example.old').isReturningFromOldBundle()).toBe(false);
  expect(start('com.example.old').isReturningFromOldBundle()).toBe(false);

  const first = start('com.example.new');
  expect(first.isReturningFromOldBundle()).toBe(true);
  first.markBundleMigrationDismissed();
  expect(first.isReturningFromOldBundle()).toBe(false);

  const second = start('com.example.new');
  expect(second.isReturningFromOldBundle()).toBe(true);
  second.markBundleMigrated();
  expect(second.isReturningFromOldBundle()).toBe(false);
  // The new id has been written by now, so even a fresh instance finds no difference.
  expect(start('com.example.new').isReturningFromOldBundle()).toBe(false);
});
