import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';

const CIPHER = 'aes-256-gcm';
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
const TEXT_START = VECTOR_BYTES + TAG_BYTES;

/** A text that only the holder of the key can read, and nobody can change unnoticed. */
export function seal(text: string, key: Uint8Array): Buffer {
  const vector = randomBytes(VECTOR_BYTES);
  const cipher = createCipheriv(CIPHER, key, vector);
  const hidden = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return Buffer.concat([vector, cipher.getAuthTag(), hidden]);
}

/** Fails with another key, and when anything was changed. */
export function unseal(bytes: Uint8Array, key: Uint8Array): string {
  const options = { authTagLength: TAG_BYTES };
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, VECTOR_BYTES), options);
  decipher.setAuthTag(bytes.subarray(VECTOR_BYTES, TEXT_START));
  return Buffer.concat([decipher.update(bytes.subarray(TEXT_START)), decipher.final()]).toString('utf8');
}
