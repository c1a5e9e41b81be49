/*
 * Has ffmpeg turn a recording into raw 32-bit float samples and joins the chunks of its output
 * into one array. The recording goes in through a pipe unless its container needs seeking; then a
 * temporary file carries it.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { makeTempFolder } from '../base/tempFolder.ts';
import { type FfmpegRun, runFfmpeg } from './runFfmpeg.ts';
import { asBuffer, TARGET_SAMPLE_RATE } from './wavReader.ts';

/** MP4 and its relatives often keep their index at the end, which can't be reached through a pipe. */
const needsSeeking = (audio: Buffer) => audio.toString('latin1', 4, 8) === 'ftyp';

const decode = (program: string, source: string, input?: Uint8Array) =>
  runFfmpeg(
    program,
    [
      ...['-hide_banner', '-loglevel', 'error', '-i', source],
      ...['-f', 'f32le', '-ac', '1', '-ar', `${TARGET_SAMPLE_RATE}`, 'pipe:1'],
    ],
    input,
  );

async function decodeFromFile(program: string, audio: Uint8Array): Promise<FfmpegRun> {
  await using folder = await makeTempFolder();
  const file = join(folder.path, 'recording');
  await writeFile(file, audio);
  // Without this await the folder would be disposed of while ffmpeg is still reading from it.
  return await decode(program, file);
}

/** The sound of any format that ffmpeg reads, as 16 kHz mono. */
export async function decodeWithFfmpeg(program: string, audio: Uint8Array): Promise<Float32Array> {
  const { code, output, complaint } = needsSeeking(asBuffer(audio))
    ? await decodeFromFile(program, audio)
    : await decode(program, 'pipe:0', audio);
  if (code !== 0) throw new Error(`ffmpeg decode failed (${code}): ${complaint.slice(0, 200)}`);

  const bytes = output.reduce((total, chunk) => total + chunk.length, 0);
  // A chunk may end in the middle of a sample, so the bytes are joined before they are read as
  // floats. An incomplete last sample is dropped: 10 bytes make 2 samples.
  const pcm = new Float32Array(Math.floor(bytes / 4));
  let free = new Uint8Array(pcm.buffer);
  for (const chunk of output) {
    // The cut keeps `set` from throwing on such leftover bytes.
    free.set(chunk.subarray(0, free.length));
    free = free.subarray(chunk.length);
  }
  return pcm;
}
