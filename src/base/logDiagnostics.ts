/*
 * Gathers details for the log about a program start, a piece of audio or the search for ffmpeg.
 * The functions return plain objects and log nothing themselves. Files that are missing or can't
 * be examined become part of the description instead of an error.
 */
import { accessSync, constants, existsSync, statSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import { appFolder } from './folders.ts';

const PATH_PREVIEW_LENGTH = 200;
const FIRST_BYTES = 16;

export interface ProcessSettings {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
}

/** Of the environment only what explains a program that isn't found. */
export function describeProcessStart(command: string, args: string[], { cwd, env = {} }: ProcessSettings) {
  const { FFMPEG_PATH, FFMPEG_EXECUTABLE, FFMPEG_BINARY, PATH } = env;
  // Ends in `...` even if the whole `PATH` fits. Without a `PATH` there is no preview.
  const PATH_preview = PATH && `${PATH.slice(0, PATH_PREVIEW_LENGTH)}...`;
  return {
    command,
    args,
    cwd: cwd ?? process.cwd(),
    env: { FFMPEG_PATH, FFMPEG_EXECUTABLE, FFMPEG_BINARY, PATH_preview },
  };
}

export function describeAudio(label: string, audio: unknown) {
  // The cast checks nothing, so each field is read with `?.` and has a default. An `ArrayBuffer`
  // has neither `type` nor `size` and shows as `unknown` and 0; its length appears as
  // `byteLength`.
  const known = audio as { type?: string; size?: number; constructor?: { name?: string } } | null | undefined;
  const bytes = audio instanceof ArrayBuffer ? new Uint8Array(audio) : audio;
  return {
    context: label,
    type: known?.type ?? 'unknown',
    size: known?.size ?? 0,
    constructor: known?.constructor?.name ?? 'unknown',
    ...(bytes instanceof Uint8Array && {
      byteLength: bytes.byteLength,
      firstBytes: bytes
        .subarray(0, FIRST_BYTES)
        .toHex()
        .replaceAll(/..(?!$)/g, '$& '),
    }),
  };
}

export function describeFfmpeg(
  label: string,
  ffmpegPath: string | undefined,
  extra: object,
  platform = process.platform,
  env = process.env,
) {
  const isWindows = platform === 'win32';
  const program = isWindows ? 'ffmpeg.exe' : 'ffmpeg';
  const usualPlaces = isWindows
    ? [join(env.ProgramFiles || 'C:\\Program Files', 'ffmpeg', 'bin', program), 'C:\\ffmpeg\\bin\\ffmpeg.exe']
    : ['/usr/local/bin/ffmpeg', '/opt/homebrew/bin/ffmpeg', '/usr/bin/ffmpeg'];
  // The architecture is that of the running process, even when a caller passes another `platform`.
  const packaged = join(appFolder, 'node_modules/@ffmpeg-installer', `${platform}-${process.arch}`, program);
  // The given path comes first, if there is one, then the packaged program, then the usual places.
  // All are checked, not just up to the first hit.
  const candidates = [...(ffmpegPath ? [ffmpegPath] : []), packaged, ...usualPlaces];
  return {
    context: label,
    ffmpegPath,
    exists: Boolean(ffmpegPath && existsSync(ffmpegPath)),
    platform,
    ...extra,
    ...(ffmpegPath && { ...describeFile(ffmpegPath, isWindows), ...describeFolder(dirname(ffmpegPath)) }),
    pathChecks: candidates.map((path) => ({ path, exists: existsSync(path), normalized: normalize(path) })),
  };
}

function describeFile(path: string, isWindows: boolean) {
  try {
    // A missing file gives `undefined` here and adds nothing to the description; other failures,
    // such as a folder that may not be entered, throw and end up as `statError`.
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats) return {};
    return {
      fileInfo: {
        size: stats.size,
        isFile: stats.isFile(),
        isExecutable: !isWindows && (stats.mode & 1) === 1,
        executableCheckSkipped: isWindows,
        permissions: stats.mode.toString(8),
        modified: stats.mtime,
      },
    };
  } catch (error) {
    return { statError: (error as Error).message };
  }
}

function describeFolder(path: string) {
  try {
    accessSync(path, constants.R_OK);
    return { dirReadable: true };
  } catch (error) {
    // A missing folder counts as not readable too, and `dirError` tells the cases apart.
    return { dirReadable: false, dirError: (error as Error).message };
  }
}
