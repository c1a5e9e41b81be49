/*
 * Ties the shared listener class to the Linux program, preferring a binary named for this
 * processor's architecture.
 */
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { KeyListenerProgram } from './keyListenerProgram.ts';

export class LinuxKeyManager extends KeyListenerProgram {
  constructor(findBinary = resolveBinaryPath) {
    const name = 'linux-key-listener';
    super('Linux', () => findBinary(`${name}-${process.arch}`) ?? findBinary(name));
  }
}
