/*
 * Finds an ffmpeg program and uses it to convert audio to WAV or to cut it into MP3 pieces. Both
 * jobs go through `run`, which turns a missing program, a failed start or a bad exit code into an
 * error worded for the job. On success it returns what ffmpeg wrote to its standard output, where
 * splitting finds the names of its pieces.
 */
import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { findOnPath, resolveBinaryPath } from '../base/processUtils.ts';
import { runFfmpeg } from './runFfmpeg.ts';

const SYSTEM_PLACES: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: ['/opt/homebrew/bin/ffmpeg', '/usr/local/bin/ffmpeg'],
  win32: ['C:\\ffmpeg\\bin\\ffmpeg.exe'],
};
const UNIX_PLACES = ['/usr/bin/ffmpeg', '/usr/local/bin/ffmpeg'];

/**
 * A missing path gives undefined instead of an exception, and a folder of that name doesn't count.
 */
const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;

/**
 * The shipped program wins, then the usual places of the platform, then PATH.
 */
export function findFfmpeg(
  platform = process.platform,
  env = process.env,
  shipped = resolveBinaryPath('ffmpeg'),
): string | null {
  if (shipped) return shipped;
  const program = platform === 'win32' ? 'ffmpeg.exe' : 'ffmpeg';
  const found = (SYSTEM_PLACES[platform] ?? UNIX_PLACES).find(isFile) ?? findOnPath(program, env, platform);
  if (!found) debugLogger.debug('FFmpeg not found');
  return found ?? null;
}

let foundPath: string | null = null;

/** Searched once; only a success is remembered. */
export function getFFmpegPath(): string | null {
  // A null is searched for again, so an ffmpeg installed later is found without a restart.
  foundPath ??= findFfmpeg();
  return foundPath;
}

export const clearCache = (): void => {
  foundPath = null;
};

async function run(
  purpose: string,
  args: string[],
  startFailure: string,
  exitFailure: string,
): Promise<Buffer> {
  const program = getFFmpegPath();
  if (!program) throw new Error(`FFmpeg not found - required for audio ${purpose}`);
  // Only a rejected run lands in this catch; a bad exit code arrives as a result and is handled
  // below.
  const { code, output, complaint } = await runFfmpeg(program, args).catch((error: Error) => {
    throw new Error(`${startFailure}: ${error.message}`);
  });
  if (code === 0) return Buffer.concat(output);

  // The end is kept, as ffmpeg prints its banner first and the cause of a failure last.
  const stderr = complaint.slice(-500).trim();
  debugLogger.debug(`FFmpeg ${purpose} failed`, { code, stderr });
  throw new Error(`${exitFailure} ${code}${stderr && `: ${stderr}`}`);
}

/** Writes the sound of any file as 16-bit PCM WAV. */
export async function convertToWav(
  input: string,
  output: string,
  { sampleRate = 16_000, channels = 1 } = {},
): Promise<void> {
  debugLogger.debug('Converting audio with FFmpeg', { input, output, sampleRate, channels });
  await run(
    'conversion',
    ['-i', input, '-ar', `${sampleRate}`, '-ac', `${channels}`, '-c:a', 'pcm_s16le', '-y', output],
    'FFmpeg process error',
    'FFmpeg exited with code',
  );
  // A zero exit code isn't taken as proof: the file must exist and hold something.
  const { size } = await stat(output).catch(() => {
    throw new Error('FFmpeg conversion produced no output file');
  });
  if (size === 0) throw new Error('FFmpeg conversion produced empty output file');
  debugLogger.debug('FFmpeg conversion complete', { outputSize: size });
}

/** Cuts a file's sound into MP3 files of equal length and answers their paths, in order. */
export async function splitAudioFile(
  input: string,
  outputFolder: string,
  { segmentDuration = 600, audioBitrate = '128k' } = {},
): Promise<string[]> {
  // The folder may hold pieces of an earlier run, so ffmpeg itself tells which ones it wrote.
  const listOnOutput = ['-segment_list', 'pipe:1', '-segment_list_type', 'flat'];
  // ffmpeg expands the whole path as a pattern, so a percent sign in the folder is doubled: '50%
  // a' becomes '50%% a'. The pieces are numbered from chunk-000.mp3.
  const pattern = join(outputFolder.replaceAll('%', '%%'), 'chunk-%03d.mp3');
  const written = await run(
    'splitting',
    [
      ...['-i', input, '-f', 'segment', '-segment_time', `${segmentDuration}`, ...listOnOutput],
      ...['-c:a', 'libmp3lame', '-b:a', audioBitrate, '-ar', '16000', '-ac', '1', '-y', pattern],
    ],
    'FFmpeg split error',
    'FFmpeg split exited with code',
  );
  // The list has one name per line, and the filter drops the empty string after the last line
  // break.
  const names = written.toString().split('\n').filter(Boolean);
  if (names.length === 0) throw new Error('FFmpeg split produced no output files');
  // The listed names carry no folder, so the real one, without doubled signs, is put before them.
  return names.map((name) => join(outputFolder, name));
}
