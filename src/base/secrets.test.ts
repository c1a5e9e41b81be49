/*
 * Plays several starts of the program against one desktop: the fake keyring and the user data
 * folder last through a test, while each start builds new objects over them. Between starts the
 * tests switch the keyring's flags or its entry to make it fail or recover, then check what can
 * still be read. The first tests work on the encryption alone, the later ones go through the
 * settings file and the encrypted files.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { EnvironmentManager } from './environmentManager.ts';
import { SecretCrypto } from './secretCrypto.ts';
import { SecretSettings } from './secretSettings.ts';

/** A desktop whose keyring and encryption can each fail. */
class Keyring {
  isOpen = true;
  hasEncryption = true;
  entry: string | undefined;
  keysMade = 0;

  canEncrypt = async () => this.hasEncryption;
  /**
   * Reversed bytes differ from the plain text and from a sealed one, and reversing them again
   * restores the text.
   */
  encrypt = async (text: string) => Buffer.from(text).reverse();
  decrypt = async (bytes: Uint8Array) => {
    if (!this.hasEncryption) throw new Error('no encryption');
    return Buffer.from(bytes).reverse().toString();
  };
  readSecret = async () => {
    if (!this.isOpen) throw new Error('locked');
    return this.entry;
  };
  writeSecret = async (_name: string, value: string) => {
    if (!this.isOpen) throw new Error('locked');
    this.keysMade++;
    this.entry = value;
  };
}

let userData: string;
let keyring: Keyring;
beforeEach(() => {
  userData = temporaryFolder();
  keyring = new Keyring();
});

/** The next start. */
const openCrypto = () => new SecretCrypto(keyring, userData);

test('secrets asked for at once share one key, which the next start finds', async () => {
  const crypto = openCrypto();
  const texts = ['one', 'two', 'three'];
  // All three calls come before the backend is chosen; they must share one promise, or each could
  // find no entry and make its own key.
  const sealed = await Promise.all(texts.map((text) => crypto.encrypt(text)));
  expect(keyring.keysMade).toBe(1);
  const next = openCrypto();
  for (const [i, bytes] of sealed.entries()) {
    expect(await next.decrypt(bytes)).toEqual({ value: texts[i], needsReencrypt: false });
  }
});

// Eight base64 characters give at most six bytes, so the length check refuses the last entry and
// the backup is used. The functions read `keyring` only when called, after `beforeEach` has set
// it.
test.each([
  ['refuses', () => (keyring.isOpen = false)],
  ['has lost the key', () => (keyring.entry = undefined)],
  ['holds something else', () => (keyring.entry = 'c2hvcnQ=')],
])('what was encrypted stays readable while the keyring %s', async (_, fail) => {
  const sealed = await openCrypto().encrypt('geheimnis');
  const key = keyring.entry;
  fail();
  expect(await openCrypto().decrypt(sealed)).toEqual({ value: 'geheimnis', needsReencrypt: false });
  keyring.isOpen = true;
  keyring.entry = key;
  expect(await openCrypto().decrypt(sealed)).toEqual({ value: 'geheimnis', needsReencrypt: false });
});

test('an older key is never replaced, even when its backup can’t be read', async () => {
  const sealed = await openCrypto().encrypt('geheimnis');
  const key = keyring.entry;
  // The entry is gone but the backup file exists, so its failed decryption has to end the search
  // before a random key is made and written.
  keyring.entry = undefined;
  keyring.hasEncryption = false;
  expect(await openCrypto().isAvailable()).toBe(false);
  await expect(openCrypto().encrypt('x')).rejects.toThrow('no encryption backend available');
  expect(keyring.entry).toBeUndefined();
  keyring.entry = key;
  expect((await openCrypto().decrypt(sealed)).value).toBe('geheimnis');
});

/** The next start with a setting that is secret. */
async function startWithSecret() {
  const env: NodeJS.ProcessEnv = {};
  const secrets = new SecretSettings(['VERTEX_PROJECT'], userData, openCrypto(), env);
  const settings = new EnvironmentManager(userData, env, secrets);
  await settings.init();
  return settings;
}
const settingsFile = () => readFileSync(join(userData, '.env'), 'utf8');
const secretFile = () => join(userData, 'secure-keys/VERTEX_PROJECT.enc');

test('a secret leaves the settings file once it is encrypted, and not before', async () => {
  writeFileSync(join(userData, '.env'), 'VERTEX_PROJECT=geheimnis\nDICTATION_KEY=F8\n');
  // `takeOver` fails at encrypting and leaves no `.migrated` mark, so the next start tries again.
  keyring.isOpen = keyring.hasEncryption = false;
  expect((await startWithSecret()).getVertexProject()).toBe('geheimnis');
  expect(settingsFile()).toContain('geheimnis');

  keyring.isOpen = keyring.hasEncryption = true;
  expect((await startWithSecret()).getVertexProject()).toBe('geheimnis');
  expect(settingsFile()).toMatch(/^#.*\nDICTATION_KEY=F8\n$/);
  // The settings file no longer has the value, so it must come from the encrypted one.
  expect((await startWithSecret()).getVertexProject()).toBe('geheimnis');
});

test('of a secret that changes the last value stays, and none where it is removed', async () => {
  const settings = await startWithSecret();
  settings.saveVertexProject('first');
  // `#store` writes only if the setting still has the value that it encrypted, so a slow save of
  // `first` can't land over `second`.
  settings.saveVertexProject('second');
  await expect.poll(() => existsSync(secretFile())).toBe(true);
  expect((await startWithSecret()).getVertexProject()).toBe('second');
  settings.saveVertexProject('');
  await expect.poll(() => existsSync(secretFile())).toBe(false);
});

test('a secret that was encrypted without the keyring is so with it at the next start', async () => {
  keyring.isOpen = false;
  (await startWithSecret()).saveVertexProject('geheimnis');
  await expect.poll(() => existsSync(secretFile())).toBe(true);
  const before = readFileSync(secretFile());
  keyring.isOpen = true;
  expect((await startWithSecret()).getVertexProject()).toBe('geheimnis');
  // The keychain key can't open the old bytes, so the desktop decrypts them and they are stored
  // anew: 9 reversed bytes become 12 + 16 + 9 = 37.
  expect(readFileSync(secretFile()).equals(before)).toBe(false);
});
