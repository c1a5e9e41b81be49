import { randomBytes } from 'node:crypto';
import { seal, unseal } from '../../base/sealedText.ts';
import type { ShellSecrets } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

const KEY_NAME = 'encryption key';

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
    encrypt: async (text) => seal(text, await getKey()),
    decrypt: async (bytes) => unseal(bytes, await getKey()),
    readSecret,
    writeSecret,
  };
}
