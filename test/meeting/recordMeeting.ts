/*
 * Runs the application as a child process and records a meeting from inside one of its pages. A
 * script goes over IPC with an id, and the reply settles the promise kept under that id. `start`
 * must come first: it leaves `meeting` and `closeMicrophone` as globals in the page, and
 * `meeting`, `stop` and `segmentsAfterwards` rely on them.
 */
import { globSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { appFolder } from '../../src/base/folders.ts';
import type { MeetingDiarization } from '../../src/transcripts/common/diarizationChannels.ts';
import type { MeetingOptions, MeetingSegmentEvent } from '../../src/transcripts/common/meetingChannels.ts';
import type { Desktop } from '../desktop/desktop.ts';

/** What a page has seen of its meeting. */
interface Meeting {
  segments: MeetingSegmentEvent[];
  errors: string[];
  /** What became of it after its end. */
  diarization?: MeetingDiarization;
}

type PageWithMeeting = typeof globalThis & { meeting: Meeting; closeMicrophone(): Promise<void> };

/** Runs in the page, and may use nothing from out here. */
async function startInPage(options: MeetingOptions, recorder: string) {
  const meeting: Meeting = { segments: [], errors: [] };
  const { bridge } = globalThis;
  // Listening begins before the meeting is started, so that its first segments and errors aren't
  // missed.
  bridge.onMeetingTranscriptionSegment((segment) => meeting.segments.push(segment));
  bridge.onMeetingTranscriptionError((error) => meeting.errors.push(error));
  bridge.onMeetingDiarizationComplete((result) => {
    meeting.diarization = result;
  });
  const processing = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const microphone = await navigator.mediaDevices.getUserMedia({ audio: processing });
  const graph = new AudioContext({ sampleRate: 24_000 });
  await graph.audioWorklet.addModule(recorder);
  const node = new AudioWorkletNode(graph, 'block-recorder');
  node.port.onmessage = ({ data }: MessageEvent<Float32Array | null>) => {
    if (!data) return;
    // Blocks come as floats and leave as 16-bit samples: 1.5 is cut to 1 and becomes 32767, and
    // 0.5 becomes 16383, its fraction dropped. Without the cut, louder samples would wrap round to
    // the other sign.
    const samples = Int16Array.from(data, (sample) => Math.max(-1, Math.min(sample, 1)) * 32_767);
    bridge.meetingTranscriptionSend(new Uint8Array(samples.buffer), 'mic');
  };
  const answer = await bridge.meetingTranscriptionStart(options);
  // The microphone is connected only when the start has been answered, so none of its sound is
  // sent ahead of that.
  graph.createMediaStreamSource(microphone).connect(node);
  const closeMicrophone = async () => {
    for (const track of microphone.getTracks()) track.stop();
    await graph.close();
  };
  Object.assign(globalThis as PageWithMeeting, { meeting, closeMicrophone });
  return answer;
}

/** The whole application on a desktop, with a page in which meetings can be recorded. */
export async function startWithMeetings(desktop: Desktop) {
  const program = desktop.start('node', [path.join(import.meta.dirname, 'application.ts')], {
    cwd: appFolder,
    env: { LOG_LEVEL: 'error', ...desktop.env },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  const answers = new Map<number, PromiseWithResolvers<unknown>>();
  const ready = Promise.withResolvers<void>();
  program.on('message', (message: 'ready' | { id: number; value?: unknown; error?: string }) => {
    if (message === 'ready') return ready.resolve();
    const answer = answers.get(message.id);
    if (message.error) answer?.reject(new Error(message.error));
    else answer?.resolve(message.value);
  });
  program.once('exit', () => ready.reject(new Error('the application ended early')));
  await ready.promise;

  const run = (script: string): Promise<unknown> => {
    const answer = Promise.withResolvers<unknown>();
    // The id is the map's size before the entry goes in: the first call stores under 0 and sends 1
    // - 1 = 0. Entries stay in the map, since removing one would let an id be used twice.
    answers.set(answers.size, answer);
    program.send({ id: answers.size - 1, script });
    return answer.promise;
  };
  const meeting = () => run('meeting') as Promise<Meeting>;
  return {
    program,
    run,
    start(options: MeetingOptions = {}) {
      const [recorder = ''] = globSync('assets/blockRecorder-*.js', {
        cwd: path.join(appFolder, 'dist/pages'),
      });
      const all = { baseUrl: 'vorlen-local://corvena/v1', ...options };
      // The function travels as its own source text, with its arguments written in as JSON.
      return run(`(${startInPage})(${JSON.stringify(all)}, ${JSON.stringify(`./${recorder}`)})`);
    },
    meeting,
    stop: () => run('closeMicrophone().then(() => bridge.meetingTranscriptionStop())'),
    /** The transcript when its voices have been told apart. */
    async segmentsAfterwards() {
      let { diarization } = await meeting();
      // An answer is a copy made at that moment and doesn't change later, so the page is asked
      // anew until the result is there.
      for (; !diarization; { diarization } = await meeting()) await pause(50);
      return diarization.segments;
    },
  };
}
