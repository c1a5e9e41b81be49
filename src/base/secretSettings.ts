import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from './debugLogger.ts';
import { replaceFile } from './files.ts';
import type { SecretCrypto } from './secretCrypto.ts';

/** Settings that nobody else may read: each is encrypted in a file of its own in place of the settings file. */
export class SecretSettings {
  readonly #keys: readonly string[];
  readonly #folder: string;
  readonly #crypto: SecretCrypto;
  readonly #env: NodeJS.ProcessEnv;
  #isMigrated = false;

  constructor(keys: readonly string[], userDataFolder: string, crypto: SecretCrypto, env = process.env) {
    this.#keys = keys;
    this.#folder = join(userDataFolder, 'secure-keys');
    this.#crypto = crypto;
    this.#env = env;
  }

  /** Whether the settings file goes without it. */
  keeps = (key: string): boolean => this.#isMigrated && this.#keys.includes(key);

  /** Encrypts what stands in the settings file, once. True when the file has to be written without it. */
  async takeOver(): Promise<boolean> {
    const sentinel = join(this.#folder, '.migrated');
    const inPlain = existsSync(sentinel) ? [] : this.#keys.filter((key) => this.#env[key]);
    try {
      mkdirSync(this.#folder, { recursive: true });
      for (const key of inPlain) await this.#storeVerified(key);
      if (!existsSync(sentinel)) writeFileSync(sentinel, '');
      this.#isMigrated = true;
    } catch (error) {
      // The next start tries again.
      debugLogger.error('Secret migration aborted — plaintext .env preserved', { error }, 'environment');
      return false;
    }
    if (inPlain.length === 0) return false;
    debugLogger.info('Migrated secrets to encrypted storage', { count: inPlain.length }, 'environment');
    return true;
  }

  async load(): Promise<void> {
    if (this.#isMigrated) await Promise.all(this.#keys.map((key) => this.#load(key)));
  }

  /** The setting holds for this run even where it can't be encrypted; it is written nowhere in plain. */
  async save(key: string): Promise<void> {
    try {
      await this.#store(key);
    } catch (error) {
      debugLogger.error('Failed to persist encrypted secret', { key, error }, 'environment');
    }
  }

  async #storeVerified(key: string): Promise<void> {
    await this.#store(key);
    const { value } = await this.#crypto.decrypt(readFileSync(this.#fileOf(key)));
    if (value !== this.#env[key]) throw new Error(`round-trip verification failed for ${key}`);
  }

  async #load(key: string): Promise<void> {
    if (!existsSync(this.#fileOf(key))) return;
    try {
      const { value, needsReencrypt } = await this.#crypto.decrypt(readFileSync(this.#fileOf(key)));
      this.#env[key] = value;
      if (needsReencrypt) await this.save(key);
    } catch (error) {
      debugLogger.error('Failed to decrypt secret — user must re-enter', { key, error }, 'environment');
    }
  }

  async #store(key: string): Promise<void> {
    const value = this.#env[key];
    if (!value) return rmSync(this.#fileOf(key), { force: true });
    const sealed = await this.#crypto.encrypt(value);
    if (this.#env[key] === value) replaceFile(this.#fileOf(key), sealed, 0o600); // or a later save does it
  }

  #fileOf = (key: string) => join(this.#folder, `${key}.enc`);
}
