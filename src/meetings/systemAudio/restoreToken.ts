/*
 * Stores a single restore token as JSON in the user data folder; a new one overwrites the last.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';

/** Keeps what spares the person the question at the next capture. */
export function openRestoreToken(userData: string) {
  const file = join(userData, '.linux-system-audio-restore-token.json');
  return {
    read(): string | undefined {
      try {
        // A missing file, broken JSON or a `restoreToken` that isn't text ends in the `catch` and
        // counts as no token.
        const { restoreToken } = JSON.parse(readFileSync(file, 'utf8'));
        return restoreToken.trim() || undefined;
      } catch {
        return undefined;
      }
    },
    /** Tells whether it is one; what isn't changes nothing. */
    keep(token: unknown, portalVersion: number | null): boolean {
      const restoreToken = typeof token === 'string' && token.trim();
      if (!restoreToken) return false;
      const content = { restoreToken, portalVersion, updatedAt: new Date().toISOString() };
      try {
        writeFileSync(file, JSON.stringify(content, null, 2));
      } catch (error) {
        debugLogger.warn('Failed to persist restore token', { error }, 'meeting');
      }
      // Tells that the token was usable, even if writing it failed.
      return true;
    },
    forget: () => rmSync(file, { force: true }),
  };
}
