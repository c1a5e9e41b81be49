/*
 * Keeps the identity of an installation, and the keys of events already counted, in a folder so
 * that they outlast a run. open has to come first: it makes the folder and finds or creates the
 * anonymous id, and then the private constructor reads state.json, fills in what is absent and
 * writes it back. Later notes change the record in memory and save the whole state again.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { replaceFile } from '../base/files.ts';
import type { ShellSecrets } from '../shell/contract.ts';

const PRIVATE = 0o600;
/**
 * A stored id has to match from start to end, so an empty or cut-off file counts as no id.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/** What the statistics know of this installation: two random names, and what was already counted once. */
export class Installation {
  readonly anonymousUserId: string;
  readonly installId: string;
  readonly #file: string;
  readonly #once: Record<string, boolean>;

  /** Fails when the folder can't be written. */
  static async open(folder: string, secrets: ShellSecrets): Promise<Installation> {
    mkdirSync(folder, { recursive: true });
    return new Installation(folder, await openAnonymousUserId(folder, secrets));
  }

  private constructor(folder: string, anonymousUserId: string) {
    this.anonymousUserId = anonymousUserId;
    this.#file = join(folder, 'state.json');
    const { installId, once } = readState(this.#file);
    this.#once = { ...once };
    this.installId = typeof installId === 'string' ? installId : randomUUID();
    // Saved at once, because a fresh installId would otherwise be a different one at the next
    // start.
    this.#save();
  }

  hasCounted = (onceKey: string): boolean => this.#once[onceKey] === true;

  noteCounted(onceKey: string): void {
    this.#once[onceKey] = true;
    this.#save();
  }

  #save(): void {
    const state = { installId: this.installId, once: this.#once };
    replaceFile(this.#file, JSON.stringify(state, null, 2), PRIVATE);
  }
}

function readState(file: string): { installId?: unknown; once?: Record<string, boolean> } {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) ?? {};
  } catch {
    // A missing or damaged file is treated like a first run, with a new installId and nothing
    // counted.
    return {};
  }
}

/** Encrypted where the desktop can, so that it says nothing in a copy of the folder. */
async function openAnonymousUserId(folder: string, secrets: ShellSecrets): Promise<string> {
  const encryptedFile = join(folder, 'anonymous-user-id.enc');
  const plainFile = join(folder, 'anonymous-user-id');
  const canEncrypt = await secrets.canEncrypt();
  // The encrypted file comes first. Both readings are async functions, so that a readFileSync that
  // throws becomes a rejection, which the catch in the loop can handle.
  const readings = [
    async () => canEncrypt && (await secrets.decrypt(readFileSync(encryptedFile))),
    async () => readFileSync(plainFile, 'utf8').trim(),
  ];
  for (const read of readings) {
    // A missing file, a failed decryption and a desktop without encryption all end up as false,
    // and the next reading gets its turn.
    const id = await read().catch(() => false as const);
    if (id && UUID.test(id)) return id;
  }

  const id = randomUUID();
  if (canEncrypt) {
    try {
      replaceFile(encryptedFile, await secrets.encrypt(id), PRIVATE);
      return id;
    } catch (error) {
      debugLogger.warn('Telemetry encrypted fallback write failed', { error });
    }
  }
  // Reached when the desktop can't encrypt, or when encrypting or writing failed above. An error
  // here isn't caught, so it makes open fail.
  replaceFile(plainFile, id, PRIVATE);
  return id;
}
