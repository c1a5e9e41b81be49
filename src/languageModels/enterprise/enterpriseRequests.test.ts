/*
 * Runs the enterprise requests through the clouds' own client libraries, with a fetch that records
 * each request and gives a prepared answer. The environment is set anew before each test, so that
 * the clients find only the credentials kept in a temporary folder. Most tests then compare what
 * was sent, or the outcome that the page would get. The last ones call the error mapping directly,
 * to pin down which row a text or status selects.
 */
import { once } from 'node:events';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { EnvironmentManager } from '../../base/environmentManager.ts';
import type { EnterpriseReasoningConfig } from '../common/enterpriseChannels.ts';
import { mapEnterpriseError } from './enterpriseErrors.ts';
import { enterpriseRequests } from './enterpriseRequests.ts';

/**
 * One folder for the whole run: it is the home directory, the place of the credential files and
 * the folder of the settings.
 */
const folder = mkdtempSync(join(tmpdir(), 'enterprise-'));
const credentials = join(folder, 'credentials');
// Holds only the profile "work" and no default one, so a Bedrock request can be signed only if the
// configured profile really reaches the credential chain.
writeFileSync(credentials, '[work]\naws_access_key_id = WORKKEY\naws_secret_access_key = secret\n');

// The home directory and the metadata switches keep the clients from finding a sign-in of the
// machine that runs the tests. Without them the case that expects missing Google credentials would
// depend on that machine.
beforeEach(() => {
  // Has to come before the new values are set. It also removes the Google variables that single
  // tests add, which would otherwise sign in the tests after them.
  vi.unstubAllEnvs();
  vi.stubEnv('HOME', folder);
  vi.stubEnv('METADATA_SERVER_DETECTION', 'none');
  vi.stubEnv('AWS_EC2_METADATA_DISABLED', 'true');
  vi.stubEnv('AWS_SHARED_CREDENTIALS_FILE', credentials);
  vi.stubEnv('AZURE_API_KEY', 'azure-key');
});

interface Sent {
  url: string;
  headers: Headers;
  // biome-ignore lint/suspicious/noExplicitAny: each cloud has its own form
  body: any;
}

/** A cloud that gives every request the same answer. */
function cloud(answer: (signal: AbortSignal) => Response | Promise<Response>) {
  // The caller gets this same array, so it can be looked at once the request has finished.
  const sent: Sent[] = [];
  const fetch = async (url: string | URL | Request, init: RequestInit = {}) => {
    // Recorded before the answer is made, so that refused and unanswered requests are seen too.
    // The body must be JSON text, or parsing it throws.
    sent.push({ url: String(url), headers: new Headers(init.headers), body: JSON.parse(String(init.body)) });
    // The signal is handed on for the answer that never comes, which can end only by being
    // aborted.
    return answer(init.signal as AbortSignal);
  };
  return { sent, requests: enterpriseRequests(new EnvironmentManager(folder, {}), fetch) };
}

const azureSays = (content: string) => () =>
  Response.json({ choices: [{ index: 0, message: { role: 'assistant', content }, finish_reason: 'stop' }] });
const refuses = (status: number, message: string) => () => Response.json({ error: { message } }, { status });
/** Like a server that never answers. */
const staysSilent = (signal: AbortSignal) =>
  new Promise<Response>((_, reject) => {
    // The timer behind AbortSignal.timeout does not keep Node's event loop running. This interval
    // does, until the abort arrives.
    const alive = setInterval(() => {}, 1000);
    signal.addEventListener('abort', () => {
      clearInterval(alive);
      // Rejects with the signal's own reason, as a real fetch does, so the error mapping sees a
      // genuine timeout.
      reject(signal.reason);
    });
  });

const azure: EnterpriseReasoningConfig = {
  provider: 'azure',
  azureEndpoint: 'https://acme.openai.azure.com/',
};

describe('a text that goes to a cloud', () => {
  // All three forms must lead to the same address. Of the last one, the path is cut from /openai
  // on and the query is dropped, which leaves the origin plus /openai. The deployment "other" and
  // version 1 vanish with that; "mine" comes from the model ID and 2024-10-21 from the default.
  it.each([
    'https://acme.openai.azure.com',
    'https://acme.openai.azure.com/openai/',
    'https://acme.openai.azure.com/openai/deployments/other/chat/completions?api-version=1',
  ])('reaches the deployment at Azure when %s was entered', async (azureEndpoint) => {
    const { sent, requests } = cloud(azureSays(' Done. \n'));
    // A temperature of 0 is a real choice and must arrive as 0, not be replaced by the default of
    // 0.3.
    const config = { ...azure, azureEndpoint, systemPrompt: 'Tidy it.', maxTokens: 700, temperature: 0 };
    expect(await requests.processEnterpriseReasoning('well um done', 'mine', null, config, null)).toEqual({
      success: true,
      text: 'Done.',
    });
    expect(sent).toHaveLength(1);
    expect(sent[0]?.url).toBe(
      'https://acme.openai.azure.com/openai/deployments/mine/chat/completions?api-version=2024-10-21',
    );
    // The config carries no key; the client takes it from AZURE_API_KEY.
    expect(sent[0]?.headers.get('api-key')).toBe('azure-key');
    expect(sent[0]?.body).toMatchObject({
      temperature: 0,
      max_tokens: 700,
      messages: [
        { role: 'system', content: 'Tidy it.' },
        { role: 'user', content: 'well um done' },
      ],
    });
  });

  // The config names neither region nor token limit, so this also checks the defaults us-east-1
  // and 4096.
  it('is signed with the profile at Bedrock, without a temperature where the model takes none', async () => {
    const { sent, requests } = cloud(() =>
      Response.json({
        output: { message: { role: 'assistant', content: [{ text: 'Hello.' }] } },
        stopReason: 'end_turn',
        usage: { inputTokens: 1, outputTokens: 1, totalTokens: 2 },
      }),
    );
    const config = { provider: 'bedrock', bedrockProfile: 'work', supportsTemperature: false } as const;
    expect(await requests.processEnterpriseReasoning('hello', 'nova', null, config, null)).toEqual({
      success: true,
      text: 'Hello.',
    });
    expect(sent[0]?.url).toBe('https://bedrock-runtime.us-east-1.amazonaws.com/model/nova/converse');
    expect(sent[0]?.headers.get('authorization')).toContain('Credential=WORKKEY/');
    // An exact comparison, so a temperature that was sent after all would make it fail.
    expect(sent[0]?.body.inferenceConfig).toEqual({ maxTokens: 4096 });
  });

  // A small local server plays the token endpoint, to which the Google library turns by itself and
  // not through the recorded fetch. It gives every request the same token, which must then appear
  // in the request to Vertex.
  it('goes to Vertex with the sign-in that the cloud has left on this machine', async () => {
    const token = { access_token: 'google-token', expires_in: 3600, token_type: 'Bearer' };
    const signIn = createServer((_, response) => {
      response.setHeader('content-type', 'application/json').end(JSON.stringify(token));
    });
    // Port 0 lets the system choose a free port. The address is known only once the server
    // listens, hence the wait before it is read.
    await once(signIn.listen(0, '127.0.0.1'), 'listening');
    const file = join(folder, 'google.json');
    const account = {
      type: 'external_account',
      audience: '//iam.googleapis.com/work',
      subject_token_type: 'urn:ietf:params:oauth:token-type:jwt',
      token_url: `http://127.0.0.1:${(signIn.address() as AddressInfo).port}`,
      credential_source: { file },
    };
    // The same file serves twice: as the description of the account, and as the source of the
    // subject token that the description points to. Its content as a token does not matter, since
    // the local server accepts anything.
    writeFileSync(file, JSON.stringify(account));
    vi.stubEnv('GOOGLE_APPLICATION_CREDENTIALS', file);
    const { sent, requests } = cloud(() =>
      Response.json({ candidates: [{ content: { parts: [{ text: 'Hello.' }] }, finishReason: 'STOP' }] }),
    );
    const config = { provider: 'vertex', vertexProject: 'ours' } as const;
    expect(await requests.processEnterpriseReasoning('hello', 'gemini', null, config, null)).toEqual({
      success: true,
      text: 'Hello.',
    });
    expect(sent[0]?.url).toContain('/projects/ours/locations/us-central1/publishers/google/models/gemini:');
    expect(sent[0]?.headers.get('authorization')).toBe('Bearer google-token');
    signIn.close();
  });

  // Each row holds the config, the model, the cloud's answer, a part of the expected error and
  // whether a retry is offered. In the last four the failure comes before a request reaches the
  // cloud, so their answer is never used. The limit of 100 ms replaces the default of a minute,
  // which the silent server would otherwise use up.
  it.each([
    [azure, 'mine', refuses(429, 'Slow down'), 'rate limit reached', true],
    [{ ...azure, timeoutMs: 100 }, 'mine', staysSilent, 'Cannot reach Azure endpoint', undefined],
    [{ ...azure, azureEndpoint: 'https://localhost./' }, 'mine', azureSays(''), 'not allowed', undefined],
    [azure, '', azureSays(''), 'No model specified for enterprise reasoning', undefined],
    [{ provider: 'openai' }, 'gpt', azureSays(''), 'Unsupported enterprise provider: openai', undefined],
    [{ provider: 'vertex', vertexProject: 'p' }, 'gemini', azureSays(''), 'GCP credentials not found.', true],
  ])('comes back with what went wrong: %#', async (config, model, answer, error, retryable) => {
    const { requests } = cloud(answer);
    const given = config as EnterpriseReasoningConfig;
    // Only a part of the error is compared, because a failure that fits no row gets the provider's
    // name in front: "Azure OpenAI error: No model specified for enterprise reasoning".
    expect(await requests.processEnterpriseReasoning('hello', model, null, given, null)).toEqual({
      success: false,
      error: expect.stringContaining(error),
      retryable,
    });
  });

  // The message and status must reach the log, but neither the text, the system prompt nor the
  // key, all of which belong to the request that failed.
  it('stays out of the log when it is refused', async () => {
    const log = vi.spyOn(console, 'error');
    const { requests } = cloud(refuses(500, 'Overloaded'));
    const config = { ...azure, systemPrompt: 'my own instructions' };
    await requests.processEnterpriseReasoning('my secret', 'mine', null, config, null);
    const lines = log.mock.calls.join('\n');
    expect(lines).toContain('Overloaded');
    expect(lines).toContain('500');
    expect(lines).not.toMatch(/my secret|my own instructions|azure-key/);
  });
});

it('a connection test sends one small question, and tells what to do when it fails', async () => {
  const { sent, requests } = cloud(azureSays('Hello'));
  expect(await requests.testEnterpriseConnection('azure', { ...azure, model: 'mine' }, null)).toEqual({
    success: true,
  });
  // Compared as a whole: the test question must carry no system message and no temperature.
  expect(sent[0]?.body).toEqual({
    model: 'mine',
    max_tokens: 10,
    messages: [{ role: 'user', content: 'Say hello in one word.' }],
  });
  const refused = cloud(refuses(404, 'Resource gone')).requests;
  expect(await refused.testEnterpriseConnection('azure', azure, null)).toEqual({
    success: false,
    error: 'Deployment not found. Verify the deployment name in Azure portal.',
    action: 'Check Azure OpenAI Studio → Deployments for the correct name.',
  });
});

// Status 400 belongs to no row, so each failure must be recognised by its words. Bedrock's stand
// in the header x-amzn-errortype, Azure's in the message and Vertex's in the status field inside
// the error.
it.each([
  ['bedrock', { message: "You can't use it." }, 'Model access not enabled.'],
  ['azure', { error: { message: 'Against our content management policy.' } }, 'Content was filtered'],
  ['vertex', { error: { code: 429, message: 'Try later.', status: 'RESOURCE_EXHAUSTED' } }, 'quota exceeded'],
])('what %s calls a failure is understood', async (provider, body, error) => {
  // With a key the Vertex client needs no sign-in, so the request gets as far as the prepared
  // refusal.
  vi.stubEnv('GOOGLE_VERTEX_API_KEY', 'google-key');
  const headers = { 'x-amzn-errortype': 'AccessDeniedException' };
  const { requests } = cloud(() => Response.json(body, { status: 400, headers }));
  // The provider named inside this config stays "azure" in all cases; the connection test goes by
  // its first argument.
  const config = { ...azure, bedrockProfile: 'work' };
  expect(await requests.testEnterpriseConnection(provider, config, null)).toMatchObject({
    error: expect.stringContaining(error),
  });
});

// The last column is a part of the command to copy, and undefined means that there must be none.
// "Failed to generate" counts as a rate limit because "generate" contains "rate". A text that fits
// no row comes back behind the provider's name, or bare for an unknown provider.
it.each([
  ['bedrock', 'The SSO session has expired', 'AWS SSO session expired.', 'aws sso login --profile default'],
  ['bedrock', 'AccessDeniedException', 'for region eu-west-1.', undefined],
  ['bedrock', 'odd', 'AWS Bedrock error: odd', undefined],
  ['azure', 'Failed to generate', 'rate limit', undefined],
  ['azure', 'content_filter', 'content safety', undefined],
  ['vertex', 'Got 403', 'insufficient permissions', '--project=p'],
  ['vertex', 'quota', 'quota exceeded', undefined],
  ['other', 'odd', 'odd', undefined],
])('at %s "%s" means "%s"', (provider, text, message, command) => {
  const mapped = mapEnterpriseError(provider, new Error(text), {
    bedrockRegion: 'eu-west-1',
    vertexProject: 'p',
  });
  expect(mapped.message).toContain(message);
  if (command) expect(mapped.copyCommand).toContain(command);
  else expect(mapped.copyCommand).toBeUndefined();
});

// "rate" would fit the third Azure row, but 401 already fits the first, and rows are tried in
// order.
it('the status decides before the words of a later row', () => {
  const refusal = Object.assign(new Error('rate'), { statusCode: 401 });
  expect(mapEnterpriseError('azure', refusal, {}).message).toContain('Invalid API key');
});
