import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { debugLogger } from '../base/debugLogger.ts';

/** Lets our requests through where a company's own authority signs the traffic. It takes a moment, while the desktop connects. */
export function trustSystemCertificates(): void {
  try {
    const system = getCACertificates('system');
    if (system.length > 0) setDefaultCACertificates([...getCACertificates('default'), ...system]);
  } catch (error) {
    debugLogger.warn('System CA merge failed; using existing CA list', { error });
  }
}
