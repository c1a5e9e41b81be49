/*
 * Signs Google accounts in through the system browser and hands out access tokens that are still
 * good for a while. A sign-in opens a listener on this machine, sends the browser to Google with
 * that address, waits for the redirect, trades its code for tokens and stores them under the email
 * found in the identity token. Later calls read the stored tokens and renew them shortly before
 * they expire. All requests made here go through one form post, and a time limit can end the
 * sign-in at each of its waits.
 */
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import type { ShellOpener } from '../../shell/contract.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import { askGoogle, GOOGLE } from './askGoogle.ts';
import { awaitRedirect, type Outcome, showOutcome } from './signInRedirect.ts';

/**
 * Also stored as the granted scope when Google's answer names none.
 */
const CALENDAR_SCOPE = [
  'openid',
  'email',
  'https://www.googleapis.com/auth/calendar.events.readonly',
  'https://www.googleapis.com/auth/calendar.calendarlist.readonly',
].join(' ');
const OAUTH_TIMEOUT_MS = 120_000;
/**
 * Five minutes, so that a token doesn't run out in the middle of the work it was fetched for.
 */
const REFRESH_MARGIN_MS = 300_000;

/**
 * Covers both success and refusal, so error has to be looked at before the other fields are relied
 * on.
 */
interface TokenAnswer {
  error?: string;
  error_description?: string;
  access_token: string;
  refresh_token: string;
  /** In seconds. */
  expires_in: number;
  scope?: string;
  id_token?: string;
}

export interface SignedIn {
  success: true;
  email: string;
}

/** A failure that the page after the sign-in has a word for. */
class SignInError extends Error {
  /**
   * Goes into the browser's address as gcal_error, while the message goes to the caller.
   */
  readonly word: string;

  constructor(word: string, message: string) {
    super(message);
    this.word = word;
  }
}

/** Connects Google accounts in the person's browser, and keeps their access tokens valid. */
export class GoogleCalendarOAuth {
  readonly #accounts: DatabaseManager['googleAccounts'];
  readonly #opener: Pick<ShellOpener, 'openAddress'>;
  readonly #google: typeof GOOGLE;
  readonly #env: NodeJS.ProcessEnv;

  constructor(
    accounts: DatabaseManager['googleAccounts'],
    opener: Pick<ShellOpener, 'openAddress'>,
    google = GOOGLE,
    env = process.env,
  ) {
    this.#accounts = accounts;
    this.#opener = opener;
    this.#google = google;
    this.#env = env;
  }

  isConfigured(): boolean {
    return Boolean(this.#env.GOOGLE_CALENDAR_CLIENT_ID && this.#env.GOOGLE_CALENDAR_CLIENT_SECRET);
  }

  /**
   * The default limit is created anew for each call, so the two minutes count from the start of
   * this sign-in.
   */
  async startOAuthFlow(limit = AbortSignal.timeout(OAUTH_TIMEOUT_MS)): Promise<SignedIn> {
    // Comes first so that missing settings fail before a port or the browser is opened.
    const { client_id } = this.#client();
    // The browser carries only the hash of this. The verifier itself goes with the code exchange,
    // so a code is of no use to somebody who merely saw the redirect.
    const codeVerifier = randomBytes(32).toString('base64url');
    // Returned by Google with the redirect, which is how the listener tells this sign-in from
    // other calls.
    const state = randomBytes(32).toString('hex');
    const { createServer } = await import('node:http');
    const listener = createServer();
    try {
      // Port 0 lets the system pick a free one, so it is known only after listening has begun. The
      // address keeps the listener off the network.
      await once(listener.listen(0, '127.0.0.1'), 'listening');
      const redirectUri = `http://127.0.0.1:${(listener.address() as AddressInfo).port}`;
      // Offline access together with the consent prompt makes Google send a refresh token even to
      // somebody who has agreed before.
      const question = new URLSearchParams({
        client_id,
        redirect_uri: redirectUri,
        response_type: 'code',
        scope: CALENDAR_SCOPE,
        access_type: 'offline',
        prompt: 'consent',
        state,
        code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
        code_challenge_method: 'S256',
      });
      // The listener is set up before the browser opens, so a quick redirect isn't missed. If the
      // browser can't be opened, the wait fails at once rather than at the limit.
      const [{ query, response }] = await Promise.all([
        awaitRedirect(listener, state, limit),
        this.#opener.openAddress(`${this.#google.authorization}?${question}`),
      ]);
      // Holds for any failure that has no word of its own.
      let outcome: Outcome = { gcal_error: 'server_error' };
      try {
        const email = await this.#connect(query, redirectUri, codeVerifier, limit);
        outcome = { gcal_connected: 'true' };
        return { success: true, email };
      } catch (error) {
        if (error instanceof SignInError) outcome = { gcal_error: error.word };
        throw error;
      } finally {
        // The browser is still waiting for its response, so it gets one after success and failure
        // alike.
        showOutcome(response, outcome, this.#env);
      }
    } catch (error) {
      // Whatever broke after the limit was reached, the caller hears of the timeout and not of the
      // aborted step.
      throw limit.aborted ? new Error('OAuth flow timed out') : error;
    } finally {
      // Runs on every way out, or the port would stay open after the sign-in.
      listener.close();
    }
  }

  /** Takes what Google sent with the browser, and answers whose account it is. */
  async #connect(query: URLSearchParams, redirectUri: string, codeVerifier: string, signal: AbortSignal) {
    // A refusal comes in place of a code, for example access_denied, and that word is passed on
    // unchanged.
    const refusal = query.get('error');
    if (refusal) throw new SignInError(refusal, `OAuth error: ${refusal}`);
    const answer = await this.exchangeCodeForTokens(
      query.get('code') ?? '',
      redirectUri,
      codeVerifier,
      signal,
    );
    if (answer.error) {
      const reason = answer.error_description || answer.error;
      throw new SignInError('token_exchange_failed', `Token exchange failed: ${reason}`);
    }
    // Nothing has been stored up to here, so an answer without an email leaves no trace.
    const email = emailIn(answer.id_token);
    if (!email) throw new SignInError('no_email', 'Could not extract email from Google OAuth response');
    // The lifetime is turned into a moment in milliseconds: 3600 seconds give now plus 3,600,000.
    await this.#accounts.saveGoogleTokens({
      google_email: email,
      access_token: answer.access_token,
      refresh_token: answer.refresh_token,
      expires_at: Date.now() + answer.expires_in * 1000,
      scope: answer.scope || CALENDAR_SCOPE,
    });
    return email;
  }

  /**
   * The redirect address must be the one the browser was sent with, since Google compares the two.
   */
  exchangeCodeForTokens(code: string, redirectUri: string, codeVerifier: string, signal?: AbortSignal) {
    return this.#askForTokens(
      {
        code,
        ...this.#client(),
        redirect_uri: redirectUri,
        grant_type: 'authorization_code',
        code_verifier: codeVerifier,
      },
      signal,
    );
  }

  refreshAccessToken(refreshToken: string, signal?: AbortSignal) {
    return this.#askForTokens(
      { ...this.#client(), refresh_token: refreshToken, grant_type: 'refresh_token' },
      signal,
    );
  }

  /** Of that account, or of the one that was connected first. */
  async getValidAccessToken(email?: string | null, signal?: AbortSignal): Promise<string> {
    const tokens = email
      ? await this.#accounts.getGoogleTokensByEmail(email)
      : await this.#accounts.getGoogleTokens();
    if (!tokens) throw new Error(`No Google tokens found${email ? ` for ${email}` : ''}`);
    // With 6 minutes left, expiry less the margin is still a minute ahead and the stored token is
    // given; with 4 left it is a minute past, and the token is renewed.
    if (tokens.expires_at - REFRESH_MARGIN_MS >= Date.now()) return tokens.access_token;
    const answer = await this.refreshAccessToken(tokens.refresh_token, signal);
    if (answer.error) throw new Error(`Token refresh failed: ${answer.error_description || answer.error}`);
    const { access_token, expires_in } = answer;
    // The other stored fields are carried over, among them the refresh token, which the renewal's
    // answer isn't read for.
    await this.#accounts.renewGoogleTokens({
      ...tokens,
      access_token,
      expires_at: Date.now() + expires_in * 1000,
    });
    return access_token;
  }

  /** Never fails: whoever gives up an account does so without Google too. */
  async revokeToken(token: string): Promise<void> {
    await this.#post(this.#google.revocation, { token }).catch(() => {});
  }

  /**
   * An empty value is treated like a missing one, as in isConfigured.
   */
  #client(): { client_id: string; client_secret: string } {
    const { GOOGLE_CALENDAR_CLIENT_ID: client_id, GOOGLE_CALENDAR_CLIENT_SECRET: client_secret } = this.#env;
    if (client_id && client_secret) return { client_id, client_secret };
    throw new Error(
      'Google Calendar needs GOOGLE_CALENDAR_CLIENT_ID and GOOGLE_CALENDAR_CLIENT_SECRET in the environment',
    );
  }

  #askForTokens(fields: Record<string, string>, signal?: AbortSignal): Promise<TokenAnswer> {
    return this.#post(this.#google.token, fields, signal);
  }

  /**
   * The type of the answer is the caller's claim; nothing here checks the body against it.
   */
  async #post<T>(address: string, fields: Record<string, string>, signal?: AbortSignal): Promise<T> {
    const { body } = await askGoogle<T>(address, {
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams(fields).toString(),
      signal,
    });
    return body;
  }
}

/** The token comes straight from Google, so nobody has to verify it. */
function emailIn(idToken = ''): string | undefined {
  try {
    // The middle of the three dot-separated parts holds the claims as base64url JSON. A missing
    // token or a part that isn't JSON throws here and gives undefined, which the sign-in reports
    // as no_email.
    return JSON.parse(Buffer.from(idToken.split('.')[1] ?? '', 'base64url').toString()).email;
  } catch {
    return undefined;
  }
}
