/*
 * Calls the speech handlers directly, with a mocked engine and file dialog in place of the
 * desktop. The handlers are created once for the whole file, while each test gets its own folder.
 * The environment names the built-in engine, so a transcription reaches the mock unless the caller
 * gives another address.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { RecordingsUnderWay } from './recordingsUnderWay.ts';
import { speechRequests } from './speechRequests.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

/**
 * Echoes its input as text, which shows what arrived: a plain array `[2, 3]` reads "2,3", and the
 * buffer of a file holding "abc" reads "abc".
 */
const transcribeAudioBuffer = vi.fn(async (audio: Uint8Array) => ({ text: `${audio}`, chunksTotal: 1 }));
/**
 * By default the dialog returns no path, as when a person cancels it.
 */
const openFiles = vi.fn(async () => [] as string[]);
const env = { CORVENA_API_BASE: 'vorlen-local://corvena/v1' };
const transcribeDictation = transcribeAudioBuffer;
const recordings = new RecordingsUnderWay(vi.fn(), () => 1);
const engine = { recordings, transcribeAudioBuffer, transcribeDictation };
const requests = speechRequests(engine, { openFiles }, env);
const nobody = undefined;

test('transcribes exactly the bytes that a page sent', async () => {
  // A view of the middle two bytes of four. Passing on the underlying buffer would give "1,2,3,4".
  const audio = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
  const answer = await requests.transcribeLocalCorvena({ audio, model: '' }, nobody);
  expect(answer).toEqual({ success: true, text: '2,3', model: 'corvena-v3-e2e-rnnt' });
});

test('answers a failure as a result', async () => {
  const missing = { success: false, error: 'Audio payload is required' };
  expect(await requests.transcribeLocalCorvena({} as never, nobody)).toEqual(missing);
  expect(await requests.transcribeLocalCorvena(undefined as never, nobody)).toEqual(missing);

  transcribeAudioBuffer.mockRejectedValueOnce(new Error('worker restarting'));
  // An empty recording has a length of 0, which is not undefined, so it passes the payload check
  // and gets as far as the engine's error.
  const audio = new Uint8Array();
  expect(await requests.transcribeLocalCorvena({ audio }, nobody)).toEqual({
    success: false,
    error: 'worker restarting',
  });
  const filePath = join(folder, 'secret.wav');
  // The file exists, so the refusal comes from its not having been chosen and not from a failed
  // read.
  writeFileSync(filePath, 'said in confidence');
  expect(await requests.transcribeAudioFile(filePath, undefined, nobody)).toEqual({
    success: false,
    error: `Nobody chose this file: ${filePath}`,
  });
});

test('transcribes a chosen file where the caller says, else where the environment says', async () => {
  openFiles.mockResolvedValueOnce([join(folder, 'talk.OGG')]);
  const chosen = await requests.selectAudioFile(nobody);
  expect(chosen).toEqual({ canceled: false, filePath: join(folder, 'talk.OGG') });
  expect(await requests.selectAudioFile(nobody)).toEqual({ canceled: true });

  const filePath = join(folder, 'talk.OGG');
  // The path was chosen but nothing is written there yet: it passes the check of chosen files, and
  // the error comes from reading.
  expect(await requests.transcribeAudioFile(filePath, undefined, nobody)).toMatchObject({
    success: false,
    error: expect.stringContaining('ENOENT'),
  });
  expect(await requests.getFileSize(filePath, nobody)).toBe(0);
  writeFileSync(filePath, 'abc');
  expect(await requests.getFileSize(filePath, nobody)).toBe(3);
  expect(await requests.transcribeAudioFile(filePath, undefined, nobody)).toMatchObject({
    success: true,
    text: 'abc',
  });
  // The remote address wins over the built-in one when both are given, and the call is refused
  // instead of falling back.
  const options = { remoteTranscriptionUrl: 'http://speech.example', corvenaBaseUrl: env.CORVENA_API_BASE };
  expect(await requests.transcribeAudioFile(filePath, options, nobody)).toEqual({
    success: false,
    error: 'Insecure Corvena transcription endpoint: http://speech.example',
  });
});
