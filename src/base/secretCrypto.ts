import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { debugLogger } from './debugLogger.ts';
import { replaceFile } from './files.ts';
import { seal, unseal } from './sealedText.ts';

/** What is needed of the desktop. */
interface Keyring {
  canEncrypt(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
  /** Undefined when there is no such entry; fails when the keyring can't be asked. */
  readSecret(name: string): Promise<string | undefined>;
  writeSecret(name: string, value: string): Promise<void>;
}

type Backend = { kind: 'keychain'; masterKey: Buffer } | { kind: 'shellStorage' } | { kind: 'unavailable' };

const KEY_NAME = 'wnovjej-nfchdz-dwz';
const KEY_BYTES = 32;

/**
 * Encrypts what must not lie on the disk for everybody to read. The key lies in the person's keyring; where that can't
 * be used, the desktop's own encryption takes its place. There is one in the process: two could make two keys.
 */
export class SecretCrypto {
  readonly #keyring: Keyring;
  readonly #backupFile: string;
  #backend: Promise<Backend> | undefined;

  constructor(keyring: Keyring, userDataFolder: string) {
    this.#keyring = keyring;
    this.#backupFile = join(userDataFolder, 'secure-keys/master-key-backup.enc');
  }

  async isAvailable(): Promise<boolean> {
    return (await this.#open()).kind !== 'unavailable';
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const backend = await this.#open();
    if (backend.kind === 'unavailable') throw new Error('no encryption backend available');
    return backend.kind === 'keychain' ? seal(text, backend.masterKey) : this.#keyring.encrypt(text);
  }

  /** `needsReencrypt` when it was encrypted while the keyring could not be used. */
  async decrypt(bytes: Uint8Array): Promise<{ value: string; needsReencrypt: boolean }> {
    const backend = await this.#open();
    if (backend.kind === 'keychain') {
      try {
        return { value: unseal(bytes, backend.masterKey), needsReencrypt: false };
      } catch {
        // Not with this key.
      }
    }
    if (!(await this.#keyring.canEncrypt())) throw new Error('decryption failed: no backend available');
    return { value: await this.#keyring.decrypt(bytes), needsReencrypt: backend.kind === 'keychain' };
  }

  #open(): Promise<Backend> {
    this.#backend ??= this.#chooseBackend();
    return this.#backend;
  }

  async #chooseBackend(): Promise<Backend> {
    try {
      return { kind: 'keychain', masterKey: await this.#findOrMakeKey() };
    } catch (error) {
      const details = { error, platform: process.platform };
      debugLogger.warn("The keyring can't be used for secrets", details, 'secretCrypto');
    }
    try {
      const masterKey = await this.#readBackup();
      debugLogger.info('Master key restored from its backup', undefined, 'secretCrypto');
      return { kind: 'keychain', masterKey };
    } catch {
      return { kind: (await this.#keyring.canEncrypt()) ? 'shellStorage' : 'unavailable' };
    }
  }

  /** A new key is made only where there never was one: what an older one encrypted could not be read any more. */
  async #findOrMakeKey(): Promise<Buffer> {
    const stored = await this.#keyring.readSecret(KEY_NAME);
    if (stored) return toKey(stored);
    const known = existsSync(this.#backupFile) ? await this.#readBackup() : undefined;
    const key = known ?? randomBytes(KEY_BYTES);
    await this.#keyring.writeSecret(KEY_NAME, key.toString('base64'));
    if (!known) await this.#writeBackup(key);
    return key;
  }

  async #readBackup(): Promise<Buffer> {
    return toKey(await this.#keyring.decrypt(readFileSync(this.#backupFile)));
  }

  async #writeBackup(key: Buffer): Promise<void> {
    try {
      const backup = await this.#keyring.encrypt(key.toString('base64'));
      mkdirSync(dirname(this.#backupFile), { recursive: true });
      replaceFile(this.#backupFile, backup, 0o600);
    } catch (error) {
      debugLogger.warn('failed to save master key backup', { error }, 'secretCrypto');
    }
  }
}

function toKey(text: string): Buffer {
  const key = Buffer.from(text, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('stored key length invalid');
  return key;
}
