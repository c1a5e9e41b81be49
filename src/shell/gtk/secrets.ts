import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { ShellSecrets } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

const KEY_NAME = 'encryption key';
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;

/** The person's keyring keeps the secrets, and the key that everything else is encrypted with. */
export function createSecrets(host: HostConnection): ShellSecrets {
  const readSecret = (name: string) => host.call<string | undefined>('secrets.read', { name });
  const writeSecret = async (name: string, value: string) =>
    void (await host.call('secrets.write', { name, value }));

  const readOrMakeKey = async () => {
    const known = await readSecret(KEY_NAME);
    if (known) return Buffer.from(known, 'base64');
    const made = randomBytes(32);
    await writeSecret(KEY_NAME, made.toString('base64'));
    return made;
  };
  let key: Promise<Buffer> | undefined;
  const getKey = () => {
    key ??= readOrMakeKey().catch((error) => {
      key = undefined; // the keyring may be there, or unlocked, the next time
      throw error;
    });
    return key;
  };

  return {
    canEncrypt: () =>
      getKey().then(
        () => true,
        () => false,
      ),
    async encrypt(text) {
      const vector = randomBytes(VECTOR_BYTES);
      const cipher = createCipheriv('aes-256-gcm', await getKey(), vector);
      const hidden = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([vector, cipher.getAuthTag(), hidden]);
    },
    async decrypt(bytes) {
      const textStart = VECTOR_BYTES + TAG_BYTES;
      const decipher = createDecipheriv('aes-256-gcm', await getKey(), bytes.subarray(0, VECTOR_BYTES), {
        authTagLength: TAG_BYTES,
      });
      decipher.setAuthTag(bytes.subarray(VECTOR_BYTES, textStart));
      return Buffer.concat([decipher.update(bytes.subarray(textStart)), decipher.final()]).toString('utf8');
    },
    readSecret,
    writeSecret,
    deleteSecret: async (name) => void (await host.call('secrets.delete', { name })),
  };
}
