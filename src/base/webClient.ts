import type http from 'node:http';
import { debugLogger } from './debugLogger.ts';

/**
 * Node's module for an address. Most runs ask nobody, so it comes with the first request: with it come 7 MB, and with
 * the system's certificates as many again.
 */
export async function webClient({ protocol }: URL): Promise<Pick<typeof http, 'get' | 'request'>> {
  if (protocol !== 'https:') return (await import('node:http')).default;
  await trustSystemCertificates();
  return (await import('node:https')).default;
}

/** `fetch`, which must not be called before the system's certificates are there. */
export async function webFetch(...request: Parameters<typeof fetch>): Promise<Response> {
  await trustSystemCertificates();
  return fetch(...request);
}

let trusted: Promise<void> | undefined;

/** Lets our requests through where a company's own authority signs the traffic. */
export function trustSystemCertificates(): Promise<void> {
  trusted ??= addSystemCertificates();
  return trusted;
}

async function addSystemCertificates(): Promise<void> {
  const { getCACertificates, setDefaultCACertificates } = await import('node:tls');
  try {
    const system = getCACertificates('system');
    if (system.length > 0) setDefaultCACertificates([...getCACertificates('default'), ...system]);
  } catch (error) {
    debugLogger.warn('System CA merge failed; using existing CA list', { error });
  }
}
