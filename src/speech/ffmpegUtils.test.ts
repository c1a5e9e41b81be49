/*
 * Runs a real ffmpeg on a recorded sample, in a temporary folder that is made anew for each test
 * and removed afterwards. The tests cover the search for the program, the conversion to WAV and
 * the splitting into pieces.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { clearCache, convertToWav, findFfmpeg, getFFmpegPath, splitAudioFile } from './ffmpegUtils.ts';

const RECORDING = join(import.meta.dirname, '../../test/fixtures/speech/samples/12.wav');

let folder: string;
beforeEach(() => {
  // The percent sign is there because ffmpeg reads one in a segment path as part of a number
  // pattern.
  folder = mkdtempSync(join(tmpdir(), 'vorlen 50% '));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('a fresh machine has an ffmpeg, looked for once', () => {
  const found = getFFmpegPath();
  expect(statSync(found as string).isFile()).toBe(true);
  expect(getFFmpegPath()).toBe(found);
  clearCache();
  expect(getFFmpegPath()).toBe(found);
});

test('takes the shipped program, or one in a quoted PATH folder', () => {
  expect(findFfmpeg('linux', {}, '/shipped/ffmpeg')).toBe('/shipped/ffmpeg');
  const path = join(folder, 'ffmpeg.exe');
  writeFileSync(path, '');
  // The empty entry and the quotes in PATH must not stop the search.
  expect(findFfmpeg('win32', { PATH: `C:\\none;;"${folder}"` }, undefined)).toBe(path);
  expect(findFfmpeg('win32', { PATH: 'C:\\none' }, undefined)).toBeNull();
});

test('converts any file to WAV, or says what ffmpeg said', async () => {
  const output = join(folder, 'out.wav');
  await convertToWav(RECORDING, output, { sampleRate: 8000, channels: 2 });
  const header = readFileSync(output);
  // In a WAV header the channel count is at byte 22, the sample rate at 24 and the bits per sample
  // at 34.
  expect([header.readUInt16LE(22), header.readUInt32LE(24), header.readUInt16LE(34)]).toEqual([2, 8000, 16]);

  await expect(convertToWav(join(folder, 'missing'), output)).rejects.toThrow(
    /^FFmpeg exited with code \d+: [\s\S]*No such file or directory$/,
  );
});

test('splits a file and answers only the pieces of this run', async () => {
  mkdirSync(join(folder, 'pieces'));
  // Looks like a piece but isn't written by this run, so it must be absent from the answer.
  writeFileSync(join(folder, 'pieces/chunk-007.mp3'), 'of an earlier run');
  const pieces = await splitAudioFile(RECORDING, join(folder, 'pieces'), { segmentDuration: 10 });
  expect(pieces).toEqual([0, 1, 2].map((number) => join(folder, `pieces/chunk-00${number}.mp3`)));
  expect(statSync(pieces[2] as string).size).toBeGreaterThan(1000);
});
