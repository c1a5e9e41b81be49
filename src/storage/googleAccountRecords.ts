import { randomBytes } from 'node:crypto';
import { debugLogger } from '../base/debugLogger.ts';
import { seal, unseal } from '../base/sealedText.ts';
import type { SecretCrypto } from '../base/secretCrypto.ts';
import { SUCCESS } from '../bridge/outcome.ts';
import type { Database } from './database.ts';

export interface GoogleTokens {
  google_email: string;
  access_token: string;
  refresh_token: string;
  /** In milliseconds since 1970. */
  expires_at: number;
  scope: string;
}

/** As they come back. */
export interface GoogleTokensRow extends GoogleTokens {
  id: number;
  created_at: string;
  updated_at: string;
}

/** Texts are those of an earlier version, which kept the tokens in plain. */
type StoredTokens = Omit<GoogleTokensRow, 'access_token' | 'refresh_token'> &
  Record<'access_token' | 'refresh_token', Uint8Array | string>;

type Cipher = Pick<SecretCrypto, 'isAvailable' | 'encrypt' | 'decrypt'>;

/**
 * The connected Google accounts. Their tokens are encrypted with a key that the keyring holds, and that is why reading
 * and saving them take their time. Without a keyring the key lives as long as this run: after it the account is still
 * listed, and has to be connected again.
 */
export function googleAccountRecords(database: Database, secretCrypto: Cipher) {
  const { run, transact } = database.withScope('gcal');
  const keyOfThisRun = randomBytes(32);

  const encrypt = async (text: string): Promise<Uint8Array> =>
    (await secretCrypto.isAvailable()) ? secretCrypto.encrypt(text) : seal(text, keyOfThisRun);

  async function decrypt(stored: Uint8Array | string): Promise<string> {
    if (typeof stored === 'string') return stored;
    return (await secretCrypto.isAvailable())
      ? (await secretCrypto.decrypt(stored)).value
      : unseal(stored, keyOfThisRun);
  }

  /** None where they can't be read any more. */
  async function open(row: StoredTokens): Promise<GoogleTokensRow | null> {
    try {
      const [access_token, refresh_token] = await Promise.all([
        decrypt(row.access_token),
        decrypt(row.refresh_token),
      ]);
      return { ...row, access_token, refresh_token };
    } catch (error) {
      debugLogger.warn('The tokens of a Google account are unreadable', { error }, 'gcal');
      return null;
    }
  }

  async function save(tokens: GoogleTokens, mayConnect: boolean) {
    const failure = 'Error saving Google tokens';
    const { google_email, expires_at, scope } = tokens;
    const [access, refresh] = await Promise.all([
      encrypt(tokens.access_token),
      encrypt(tokens.refresh_token),
    ]).catch((error) => {
      debugLogger.error(failure, { error: error.message }, 'gcal');
      throw error;
    });
    return transact(failure, (sql) => {
      // An old file may lack the unique index that an upsert needs.
      const { changes } = sql.run`UPDATE google_calendar_tokens
          SET access_token = ${access}, refresh_token = ${refresh}, expires_at = ${expires_at}, scope = ${scope},
            updated_at = CURRENT_TIMESTAMP
          WHERE google_email = ${google_email}`;
      if (!changes && mayConnect) {
        sql.run`INSERT INTO google_calendar_tokens (google_email, access_token, refresh_token, expires_at, scope)
            VALUES (${google_email}, ${access}, ${refresh}, ${expires_at}, ${scope})`;
      }
      return SUCCESS;
    });
  }

  return {
    saveGoogleTokens: (tokens: GoogleTokens) => save(tokens, true),

    /** An account that was disconnected meanwhile stays so. */
    renewGoogleTokens: (tokens: GoogleTokens) => save(tokens, false),

    /** Of the account that was connected first. */
    async getGoogleTokens(): Promise<GoogleTokensRow | null> {
      const row = run(
        'Error getting Google tokens',
        (sql) => sql.get`SELECT * FROM google_calendar_tokens ORDER BY id LIMIT 1`,
      );
      return row ? open(row as unknown as StoredTokens) : null;
    },

    async getGoogleTokensByEmail(email: string): Promise<GoogleTokensRow | null> {
      const row = run(
        'Error getting Google tokens by email',
        (sql) => sql.get`SELECT * FROM google_calendar_tokens WHERE google_email = ${email} ORDER BY id`,
      );
      return row ? open(row as unknown as StoredTokens) : null;
    },

    async getAllGoogleTokens(): Promise<GoogleTokensRow[]> {
      const rows = run(
        'Error getting all Google tokens',
        (sql) => sql.all`SELECT * FROM google_calendar_tokens ORDER BY id`,
      );
      const opened = await Promise.all(rows.map((row) => open(row as unknown as StoredTokens)));
      return opened.filter((row) => row !== null);
    },

    getGoogleAccounts: () =>
      run(
        'Error getting Google accounts',
        (sql) =>
          sql.all`SELECT google_email AS email FROM google_calendar_tokens
            ORDER BY created_at, id` as unknown as { email: string }[],
      ),

    /** With its calendars and their events. */
    removeGoogleAccount: (email: string) =>
      transact('Error removing Google account', (sql) => {
        sql.run`DELETE FROM calendar_events
            WHERE calendar_id IN (SELECT id FROM google_calendars WHERE account_email = ${email})`;
        sql.run`DELETE FROM google_calendars WHERE account_email = ${email}`;
        sql.run`DELETE FROM google_calendar_tokens WHERE google_email = ${email}`;
        return SUCCESS;
      }),

    deleteGoogleTokens: () =>
      run('Error deleting Google tokens', (sql) => {
        sql.run`DELETE FROM google_calendar_tokens`;
        return SUCCESS;
      }),
  };
}
