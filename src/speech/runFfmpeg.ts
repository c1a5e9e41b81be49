import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';

export interface FfmpegRun {
  /** Null when a signal ended it. */
  code: number | null;
  output: Buffer[];
  complaint: string;
}

/** Runs ffmpeg to its end, with `input` on its standard input. Fails only when it can't be started. */
export async function runFfmpeg(program: string, args: string[], input?: Uint8Array): Promise<FfmpegRun> {
  const child = spawn(program, args, {
    windowsHide: true,
    stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
  });
  const ended = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject);
    child.once('close', resolve);
  });
  // Broken input makes it close the pipe early; its exit code tells the rest.
  child.stdin?.on('error', () => {});
  child.stdin?.end(input);

  const [code, output, complaint] = await Promise.all([
    ended,
    child.stdout?.toArray() as Promise<Buffer[]>,
    text(child.stderr as NonNullable<typeof child.stderr>),
  ]);
  return { code, output, complaint };
}
