// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { useSettingsStore } from '../../settings/ui/settingsStore.ts';
import type { UnfinishedRecording } from '../../speech/common/speechChannels.ts';
import type { Notice } from './recordingErrors.ts';
import { useAudioRecording } from './useAudioRecording.ts';
import { WavWriter } from './wavWriter.ts';

/** A microphone and an audio graph that hear what a test says. */
const sound = {
  openMicrophones: 0,
  openGraphs: 0,
  loudness: 0.5,
  arrives: true,
  // Does nothing until a FakeRecorder is built and puts its own function here, so sound goes to
  // the newest recorder.
  deliver: (_frames?: number) => {},
};

/**
 * Counts itself open and closed, so that `afterEach` can tell whether a graph was left behind.
 */
class FakeGraph {
  sampleRate = 16_000;
  audioWorklet = { addModule: async () => {} };
  constructor() {
    sound.openGraphs++;
  }
  /**
   * Connecting delivers an empty block at once, the sign that sound has begun to arrive. With
   * `arrives` off the graph stays mute until a test delivers something itself.
   */
  createMediaStreamSource = () => ({ connect: () => sound.arrives && sound.deliver(0), disconnect() {} });
  async close() {
    sound.openGraphs--;
  }
}
class FakeRecorder {
  port = {
    onmessage: null as ((_: { data: Float32Array | null }) => void) | null,
    // Any message to the recorder asks for the rest: 800 more frames, which is 50 ms, and then
    // null for the end. It then turns itself into a no-op, so asking twice yields the rest only
    // once.
    postMessage: () => {
      sound.deliver(800);
      this.port.onmessage?.({ data: null });
      this.port.postMessage = () => {};
    },
    close() {},
  };
  constructor() {
    // 1600 frames are 100 ms at 16,000 a second. All have the same value, so `loudness` is both
    // the RMS and the peak of a block.
    sound.deliver = (frames = 1600) =>
      this.port.onmessage?.({ data: new Float32Array(frames).fill(sound.loudness) });
  }
}

const openMicrophone = async () => {
  sound.openMicrophones++;
  // Each stop counts, so a track stopped twice would bring the number below zero and fail the
  // check in `afterEach` just as a forgotten one does.
  const track = { getSettings: () => ({ deviceId: 'mic' }), stop: () => sound.openMicrophones-- };
  return { getAudioTracks: () => [track] };
};
const getUserMedia = vi.fn(openMicrophone);
let devices: { deviceId: string }[];
/**
 * A real EventTarget, so that a test can send `devicechange` to whoever listens.
 */
const mediaDevices = Object.assign(new EventTarget(), {
  getUserMedia,
  enumerateDevices: async () => devices,
});

type Listener = () => void;
const listeners: Record<string, Listener> = {};
/**
 * Keeps one listener for each name: a later subscription replaces the earlier one, and
 * unsubscribing removes whichever is there.
 */
const subscription = (name: string) => (listener: Listener) => {
  listeners[name] = listener;
  return () => delete listeners[name];
};

/** The engine's answers, in the order in which they were asked for. */
let engine: { bytes: number; answer(text: string): void; fail(error: string): void }[];
let events: { name: string; properties: Record<string, unknown> }[];
let notices: Notice[];
const bridge = {
  onToggleDictation: subscription('toggle'),
  onStartDictation: subscription('start'),
  onStopDictation: subscription('stop'),
  onHotkeyTouched: subscription('touch'),
  onOpenMicrophone: subscription('press'),
  onCloseMicrophone: subscription('let go'),
  transcribeLocalCorvena: vi.fn(
    ({ audio }: { audio: Uint8Array }) =>
      new Promise((resolve) => {
        // The promise stays open until the test answers it, so tests choose when and in which
        // order texts come back.
        engine.push({
          bytes: audio.length,
          answer: (text) => resolve({ success: true, text }),
          // A failure resolves as well, with `success: false`, because that is the reply
          // `transcribe` turns into an error.
          fail: (error) => resolve({ success: false, error }),
        });
      }),
  ),
  trackTelemetryEvent: async (name: string, properties: Record<string, unknown>) => {
    events.push({ name, properties });
  },
  notifyRecordedSamples: vi.fn((_id: string, _samples: Uint8Array) => {}),
  notifyRecordingOver: vi.fn((_id: string) => {}),
  takeUnfinishedRecordings: vi.fn(async (): Promise<UnfinishedRecording[]> => []),
  isHeldToDictate: vi.fn(async () => false),
  pasteText: vi.fn(async (_: string) => ({ inserted: true, fallback: false })),
  saveTranscription: vi.fn(async (text: string) => ({ id: text.length })),
  saveTranscriptionAudio: vi.fn(async () => {}),
  registerCancelHotkey: vi.fn(async () => {}),
  unregisterCancelHotkey: vi.fn(async () => {}),
  hideDictationPanel: vi.fn(async () => {}),
  pauseMediaPlayback: vi.fn(async () => true),
  resumeMediaPlayback: vi.fn(async () => true),
  completeDictationPreview: vi.fn(async (_: { text: string }) => {}),
};

beforeEach(() => {
  vi.useFakeTimers();
  stubBridge(bridge);
  vi.stubGlobal('AudioContext', FakeGraph);
  vi.stubGlobal('AudioWorkletNode', FakeRecorder);
  vi.stubGlobal('navigator', { mediaDevices });
  // The settings store outlives a test. These two are set anew each time; a test that changes
  // others has to put them back itself.
  useSettingsStore.setState({ corvenaBaseUrl: 'vorlen-local://corvena/v1', audioCuesEnabled: false });
  [engine, events, notices, devices] = [[], [], [], [{ deviceId: 'mic' }]];
  [sound.loudness, sound.arrives] = [0.5, true];
});
afterEach(async () => {
  cleanup();
  // The microphone and the graph may close a little after the view has gone, so the timers have to
  // run between the unmounting and the count.
  await vi.runAllTimersAsync();
  expect(sound).toMatchObject({ openMicrophones: 0, openGraphs: 0 });
  // Forgets the calls but keeps the implementations given to `vi.fn`, which the next test needs.
  vi.clearAllMocks();
  vi.useRealTimers();
});

const open = () => renderHook(() => useAudioRecording((notice) => notices.push(notice))).result;
/**
 * Even 0 ms is of use: the async advance also lets pending promises settle, and `act` applies the
 * state they set.
 */
const wait = (ms = 0) => act(async () => void (await vi.advanceTimersByTimeAsync(ms)));
async function tell(name: string) {
  // A name nobody listens to, such as the empty one in some tables, does nothing.
  act(() => void listeners[name]?.());
  await wait(['start', 'toggle'].includes(name) ? 200 : 0); // sooner nothing shows
}
/**
 * Time passes before each block, so `speak(600)` moves the clock by 600 ms and delivers six blocks
 * of 1600 frames.
 */
async function speak(ms: number) {
  for (let i = 0; i < ms / 100; i++) {
    await wait(100);
    sound.deliver();
  }
}
/**
 * The first `tell` takes 200 ms itself, so `dictate(500)` makes a recording of 700 ms by the
 * clock.
 */
async function dictate(ms: number) {
  await wait(300); // sooner nobody begins anew
  await tell('toggle');
  await speak(ms);
  await tell('toggle');
}
const pasted = () => bridge.pasteText.mock.calls.map(([text]) => text);
const endings = () =>
  events.filter(({ name }) => name === 'dictation_finished').map(({ properties }) => properties);
const sessions = () =>
  events.filter(({ name }) => name === 'dictation_started').map(({ properties }) => properties.session_id);

test('a dictation is recorded, transcribed, tidied and inserted', async () => {
  const view = open();
  await tell('start');
  expect(view.current).toMatchObject({ isRecording: true, isProcessing: false });
  await speak(600);
  expect(view.current.audioLevel).toBeGreaterThan(0.5);
  await tell('stop');
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true, audioLevel: 0 });
  // A header of 44 bytes and two bytes for each sample. The count is 6 × 1600 spoken and 800
  // handed over at the stop, less one: 10,399 samples, or 20,842 bytes in all.
  expect(engine[0]?.bytes).toBe(44 + 2 * (6 * 1600 + 800 - 1));

  // The hesitation and the full stop should both be gone from what is pasted.
  engine[0]?.answer('Э-э, привет.');
  await wait();
  expect(view.current.isProcessing).toBe(false);
  expect(pasted()).toEqual(['привет']);
  expect(events.map(({ name }) => name)).toEqual([
    'dictation_started',
    'dictation_audio_captured',
    'dictation_transcribed',
    'dictation_output_attempted',
    'dictation_output_succeeded',
    'dictation_finished',
  ]);
  expect(new Set(events.map(({ properties }) => properties.session_id))).toEqual(new Set(sessions()));
  // The duration follows the clock, not the samples: 200 ms in `tell('start')` and 600 in `speak`.
  expect(endings()).toMatchObject([
    { outcome: 'succeeded', activation_mode: 'hold', audio_duration_ms: 800 },
  ]);
});

test('the text of a cancelled dictation never arrives in place of the next one', async () => {
  const view = open();
  await dictate(500);
  act(() => void view.current.cancelProcessing());
  await dictate(500);
  // The cancelled request still gets its answer, late, while the second dictation is waiting for
  // its own. It must neither be pasted nor end the processing.
  engine[0]?.answer('старое');
  await wait();
  expect(view.current.isProcessing).toBe(true);
  engine[1]?.answer('новое');
  await wait();
  expect(pasted()).toEqual(['новое']);
  const [first, second] = sessions();
  expect(endings()).toMatchObject([
    { outcome: 'cancelled', session_id: first },
    { outcome: 'succeeded', session_id: second },
  ]);
});

test('a dictation whose text is still being inserted keeps its own session and recording', async () => {
  useSettingsStore.setState({ dataRetentionEnabled: true });
  open();
  // Holds the first paste open, so that the second dictation begins and fails while the first is
  // still at its last step.
  const { promise, resolve } = Promise.withResolvers<{ inserted: boolean; fallback: boolean }>();
  bridge.pasteText.mockReturnValueOnce(promise);
  await dictate(500);
  engine[0]?.answer('первое');
  await wait();
  await dictate(1000);
  engine[1]?.fail('the model is missing');
  await wait();
  resolve({ inserted: true, fallback: false });
  await wait();

  const [first, second] = sessions();
  // The second dictation ends first. Had the first taken its session from whatever is current,
  // both endings would carry the same id.
  expect(endings()).toMatchObject([
    { outcome: 'transcription_failed', session_id: second },
    { outcome: 'succeeded', session_id: first },
  ]);
  const failure = { status: 'failed', errorMessage: 'the model is missing' };
  expect(bridge.saveTranscription.mock.calls).toEqual([
    ['', null, failure],
    ['первое', 'первое', { clientTranscriptionId: expect.any(String) }],
  ]);
  const saved = bridge.saveTranscriptionAudio.mock.calls as unknown as [number, Uint8Array, object][];
  // The stubbed `saveTranscription` gives the length of the text as the id: 0 for the failed one,
  // 6 for 'первое'. So each id shows whose audio was saved with it; the two recordings differ in
  // length.
  expect(saved.map(([id, audio]) => [id, audio.length])).toEqual([
    [0, engine[1]?.bytes],
    [6, engine[0]?.bytes],
  ]);
  // `beforeEach` doesn't reset this one, and later tests expect it to be off.
  useSettingsStore.setState({ dataRetentionEnabled: false });
});

// `tell('start')` adds 200 ms, so the recordings last 500 and 400 ms by the clock, and only the
// longer one is worth a notice. A touch of the key takes the notice away even at 500 ms.
test.each([
  ['is told', 300, '', 1],
  ['is not missed after a moment', 200, '', 0],
  ['is not missed by who may only have touched the key', 300, 'touch', 0],
])('silence is not transcribed, and that %s', async (_name, ms, event, expectedNotices) => {
  const view = open();
  // Blocks of zeros keep the peak RMS at 0, below the silence threshold, which is the one verdict
  // that spares the engine.
  sound.loudness = 0;
  await tell('start');
  await speak(ms);
  await tell(event);
  await tell('stop');
  expect(engine).toEqual([]);
  expect(view.current.isProcessing).toBe(false);
  expect(endings()).toMatchObject([{ outcome: 'silence', status: 'skipped', transcribed: false }]);
  expect(notices).toHaveLength(expectedNotices);
});

// The second text isn't empty when it arrives, only once it is tidied. Both have to end in the
// same way.
test.each([
  ['nothing', ' '],
  ['nothing but hesitation', 'Э-э.'],
])('an engine that hears %s inserts nothing, and that is told', async (_name, text) => {
  open();
  await dictate(500);
  engine[0]?.answer(text);
  await wait();
  expect(pasted()).toEqual([]);
  expect(endings()).toMatchObject([{ outcome: 'no_text', status: 'empty' }]);
  expect(notices).toMatchObject([{ title: 'Звук не обнаружен' }]);
});

// Texts are pasted in the order in which they were spoken, whichever is ready first, and a failure
// must not block the one behind it.
test.each([
  ['the first text comes first', () => [engine[0]?.answer('раз'), engine[1]?.answer('два')], ['раз', 'два']],
  ['the second text comes first', () => [engine[1]?.answer('два'), engine[0]?.answer('раз')], ['раз', 'два']],
  ['the first one fails', () => [engine[1]?.answer('два'), engine[0]?.fail('no model')], ['два']],
])('who speaks on while the last text is recognised is heard at once; %s', async (_name, answer, texts) => {
  const view = open();
  await tell('start');
  await speak(500);
  await tell('stop');
  // Follows the stop with no time between: a held key may begin anew at once, while `dictate` has
  // to wait before its tap.
  await tell('start');
  expect(view.current).toMatchObject({ isRecording: true, isProcessing: false });
  await speak(500);
  await tell('stop');
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true });
  answer();
  await wait();
  expect(pasted()).toEqual(texts);
  // Only the last text completes the preview. By the time the first is done, another dictation has
  // taken over the panel.
  expect(bridge.completeDictationPreview.mock.calls).toEqual([[{ text: 'два' }]]);
  expect(view.current.isProcessing).toBe(false);
});

test('while a text is recognised a tap begins the next dictation, and the cancel key drops only that', async () => {
  const view = open();
  await dictate(500);
  await tell('press');
  // The stop was 200 ms ago, less than the 300 ms after which `dictate` begins anew, so this tap
  // is ignored. The next one comes at 400 ms and counts.
  await tell('toggle'); // again by accident
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true });
  await tell('toggle');
  expect(view.current.isRecording).toBe(true);
  await speak(500);
  // Ends only the recording under way. The text asked for before it is still pasted, and the
  // engine is never asked for the dropped one.
  act(() => void view.current.cancelRecording());
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true });
  engine[0]?.answer('раз');
  await wait();
  expect(pasted()).toEqual(['раз']);
  expect(engine).toHaveLength(1);
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: false });
});

// After the press the microphone is open, but there is no session and nothing to see. A start
// makes a recording of it; a release closes it, and so does time when neither follows.
test.each([
  ['is held', 'start', { microphones: 1, isRecording: true }],
  ['is none', 'let go', { microphones: 0, isRecording: false }],
  ['is never heard of again', '', { microphones: 0, isRecording: false }],
])(
  'the microphone opens with the press of a key; nothing is seen of one that %s',
  async (_name, then, expected) => {
    const view = open();
    await tell('press');
    await speak(100);
    expect([sound.openMicrophones, view.current.isRecording, sessions()]).toEqual([1, false, []]);
    if (then) await tell(then);
    await speak(1500);
    expect({ microphones: sound.openMicrophones, isRecording: view.current.isRecording }).toEqual(expected);
    await tell('stop');
    // Sixteen blocks, not fifteen: the 100 ms spoken between the press and the start belong to the
    // recording too. In the other rows the stop finds nothing to end.
    expect(engine.map(({ bytes }) => bytes)).toEqual(
      then === 'start' ? [44 + 2 * (16 * 1600 + 800 - 1)] : [],
    );
    expect(notices).toEqual([]);
  },
);

test('a second start leaves the recording as it is, and its panel on the screen', async () => {
  const view = open();
  await tell('start');
  await tell('start');
  expect(view.current.isRecording).toBe(true);
  // Hiding the panel on the refused start would leave a running recording that nobody can see.
  expect(bridge.hideDictationPanel).not.toHaveBeenCalled();
});

test('an unplugged microphone ends the recording, and what it heard arrives', async () => {
  const view = open();
  // The event carries no list, so `devices` has to change first, for whoever asks after hearing
  // it.
  const plug = async (...ids: string[]) => {
    devices = ids.map((deviceId) => ({ deviceId }));
    mediaDevices.dispatchEvent(new Event('devicechange'));
    await wait();
  };
  await tell('start');
  await speak(500);
  // A device that is added changes nothing; only the loss of the one in use ends the recording.
  await plug('mic', 'headset');
  expect(view.current.isRecording).toBe(true);
  await plug('headset');
  // Comes when the recording has already ended, and must not send it to the engine a second time.
  await tell('stop'); // the key was still held
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true });
  engine[0]?.answer('до конца');
  await wait();
  expect(pasted()).toEqual(['до конца']);
  expect(engine).toHaveLength(1);
});

// Each command arrives while `getUserMedia` is still pending, and the last one decides: after a
// stop no session begins, after another start exactly one does.
test.each([
  ['a stop', ['start', 'stop'], false],
  ['the key that is down again', ['start', 'stop', 'start'], true],
])('%s while the microphone opens is not lost', async (_name, commands, isRecording) => {
  const view = open();
  const { promise, resolve } = Promise.withResolvers<void>();
  getUserMedia.mockImplementationOnce(() => promise.then(openMicrophone));
  for (const command of commands) await tell(command);
  resolve();
  await wait(200);
  expect(view.current.isRecording).toBe(isRecording);
  expect(sessions()).toHaveLength(isRecording ? 1 : 0);
  expect(bridge.hideDictationPanel).toHaveBeenCalledOnce();
});

test('a second tap while the microphone opens is ignored', async () => {
  const view = open();
  // Both taps go out in one `act`, before the microphone can have opened. Taking the second for a
  // stop would lose the dictation.
  act(() => {
    listeners.toggle?.();
    listeners.toggle?.();
  });
  await wait(200);
  expect(view.current.isRecording).toBe(true);
  expect(getUserMedia).toHaveBeenCalledOnce();
});

// The names are those with which `getUserMedia` rejects. One without a text of its own, such as
// AbortError, falls back to the general error and shows the message, here 'no'.
test.each([
  ['NotAllowedError', 'Microphone Access Denied', /настройки/],
  ['NotFoundError', 'No Microphone Found', /Подключите/],
  ['NotReadableError', 'Microphone In Use', /занят/],
  ['OverconstrainedError', 'No Microphone Found', /Подключите/],
  ['AbortError', 'Recording Error', /: no\./],
])('%s is told, and the next dictation works', async (name, error_code, description) => {
  const view = open();
  getUserMedia.mockRejectedValueOnce(Object.assign(new Error('no'), { name }));
  await tell('toggle');
  expect(notices).toMatchObject([{ description: expect.stringMatching(description) }]);
  // The list holds this single event, so a microphone that fails doesn't count as a dictation that
  // started.
  expect(events).toMatchObject([
    { name: 'error_occurred', properties: { error_area: 'microphone', error_code } },
  ]);
  await tell('toggle');
  expect(view.current.isRecording).toBe(true);
});

test('a microphone whose sound can not be had is let go', async () => {
  open();
  // Creating the graph now throws, after the microphone has been opened. `beforeEach` puts the
  // fake back for the next test.
  vi.stubGlobal('AudioContext', undefined);
  await tell('toggle');
  expect(events).toMatchObject([{ properties: { error_code: 'Recording Error' } }]);
  expect(sound.openMicrophones).toBe(1); // closed a moment later, as after each test
});

test('nobody is asked to speak before their sound arrives', async () => {
  const view = open();
  sound.arrives = false;
  await tell('start');
  await wait(2000);
  expect([view.current.isRecording, notices]).toEqual([false, []]);
  // An empty block is enough: what counts is that sound arrives at all, not what is in it.
  sound.deliver(0);
  await wait();
  expect(view.current.isRecording).toBe(true);
  await tell('stop');

  await tell('start');
  // Still mute after 2200 ms there was no notice, after 5200 ms there has to be one, so the limit
  // lies between the two.
  await wait(5000);
  expect([view.current.isRecording, notices]).toMatchObject([false, [{ title: 'Микрофон недоступен' }]]);
});

test('a short word is heard, though its sound arrives only after the release of the key', async () => {
  const view = open();
  sound.arrives = false;
  await tell('start');
  await wait(100);
  await tell('stop');
  // The stop came before any sound, so it has to wait for this. The 800 frames handed over at the
  // end are then all that the engine gets.
  sound.deliver(0);
  await wait();
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: true });
  engine[0]?.answer('да');
  await wait();
  expect(pasted()).toEqual(['да']);
  // 200 ms in `tell('start')` and 100 in the wait; the duration runs up to the release of the key.
  expect(endings()).toMatchObject([{ outcome: 'succeeded', audio_duration_ms: 300 }]);
});

// The second message matches the pattern in `askBuiltInEngine`, which sets a `messageKey`, and its
// translation takes the place of the engine's words. The first has none and is shown as it came.
test.each([
  ['the model is missing', 'Не удалось распознать речь: the model is missing'],
  ['Corvena model not ready (loading: …)', 'Готовим модель распознавания…'],
])('when the engine says "%s", so does the application', async (error, description) => {
  open();
  await dictate(500);
  engine[0]?.fail(error);
  await wait();
  expect(endings()).toMatchObject([{ outcome: 'transcription_failed', error_code: 'Transcription Error' }]);
  expect(notices).toEqual([{ title: 'Ошибка распознавания', description }]);
});

test('a recording that can not be written ends all the same', async () => {
  const view = open();
  await tell('toggle');
  await speak(500);
  // The writer is made inside the hook and out of a test's reach, hence the prototype. It throws
  // only once.
  vi.spyOn(WavWriter.prototype, 'finish').mockImplementationOnce(() => {
    throw new RangeError('out of memory');
  });
  await tell('toggle');
  expect(view.current).toMatchObject({ isRecording: false, isProcessing: false });
  expect(endings()).toMatchObject([{ outcome: 'transcription_failed' }]);
});

test('a text that could not be inserted ends as such', async () => {
  open();
  // The text is recognised, so the ending must blame the output and not the transcription.
  bridge.pasteText.mockRejectedValueOnce(new Error('no focus'));
  await dictate(500);
  engine[0]?.answer('да');
  await wait();
  expect(endings()).toMatchObject([{ outcome: 'output_failed', output_status: 'failed', success: false }]);
  expect(notices).toEqual([{ title: 'Ошибка вставки из буфера обмена', description: 'no focus' }]);
});

/** What the main process has of each recording, and whether it may forget it. */
function handedOn() {
  const ended = new Set(bridge.notifyRecordingOver.mock.calls.flat());
  // Groups the portions by recording, in the order in which each recording first appeared, and
  // keeps the order of the portions within it.
  const recordings = Map.groupBy(bridge.notifyRecordedSamples.mock.calls, ([id]) => id);
  return Array.from(recordings, ([id, calls]) => {
    const samples = Buffer.concat(calls.map(([, samples]) => samples));
    return { text: samples.toString('latin1'), bytes: samples.length, isOver: ended.has(id) };
  });
}

test('the main process has what is said while it is, exactly as it is transcribed in the end', async () => {
  const view = open();
  await tell('start');
  await speak(700);
  // Seven blocks are spoken, 11,200 samples, but only 7,999 have been handed on so far. The main
  // process may lag behind while the recording runs.
  const bytes = 2 * (5 * 1600 - 1);
  expect(handedOn()).toMatchObject([{ bytes, isOver: false }]);
  await tell('stop');
  const wav = Buffer.from(bridge.transcribeLocalCorvena.mock.calls[0]?.[0].audio ?? []);
  // After the stop nothing may be missing: the portions together equal the file without its 44
  // bytes of header. Comparing to a boolean keeps a failure from printing the whole recording.
  expect(handedOn()[0]?.text === wav.toString('latin1', 44)).toBe(true);
  // The samples must be kept until the text has been dealt with, not just until the recording
  // ends; otherwise a page that dies meanwhile would lose it.
  expect(handedOn()).toMatchObject([{ isOver: false }]);
  engine[0]?.answer('да');
  await wait();
  expect(handedOn()).toMatchObject([{ isOver: true }]);

  await tell('start');
  await speak(700);
  act(() => void view.current.cancelRecording());
  // A cancelled recording may be forgotten at once, and what hadn't been handed on by then no
  // longer is.
  expect(handedOn()).toMatchObject([{}, { bytes, isOver: true }]);
});

test('a remote server gets its recording when that is finished, and nobody else gets any', async () => {
  // This address isn't the built-in engine's, so the main process may not be given any samples.
  useSettingsStore.setState({ corvenaBaseUrl: 'http://example.com/v1' });
  open();
  await dictate(700);
  expect(handedOn()).toEqual([]);
});

test('a new page finishes what the one that died had heard, before anything else', async () => {
  const samples = new Uint8Array(32 * 500);
  // At 32 bytes per ms this is 199 ms of sound, too short to be a dictation, while the other
  // recording holds 500 ms.
  const touch = { id: 'touch', samples: new Uint8Array(32 * 199) };
  bridge.takeUnfinishedRecordings.mockResolvedValueOnce([{ id: 'old', samples }, touch]);
  const view = open();
  await wait();
  expect(view.current.isProcessing).toBe(true);
  // The whole of the old recording is sent, with only the header added.
  expect(engine[0]?.bytes).toBe(44 + samples.length);
  await tell('start');
  await speak(500);
  await tell('stop');
  engine[1]?.answer('потом');
  // The new dictation is answered first, yet it has to wait for the recovered one, which was
  // spoken before it.
  engine[0]?.answer('сначала');
  await wait();
  expect(pasted()).toEqual(['сначала', 'потом']);
  expect(endings().map(({ outcome }) => outcome)).toContain('too_short');
  expect(bridge.notifyRecordingOver.mock.calls[0]).toEqual(['old']);
});

test('a new page records when the key is still down', async () => {
  // No start will come for a key that went down before this page was there, so the page has to
  // ask.
  bridge.isHeldToDictate.mockResolvedValueOnce(true);
  const view = open();
  await wait(200);
  expect(view.current.isRecording).toBe(true);
});

test('the cancel key is taken only while recording, and given back by a page that comes anew', async () => {
  const view = open();
  // Merely opening the view gives the key back, since a page that died while recording could not.
  // That accounts for one of the two calls counted below.
  expect(bridge.unregisterCancelHotkey).toHaveBeenCalledOnce();
  await tell('toggle');
  expect(bridge.registerCancelHotkey).toHaveBeenCalledWith('Escape');
  act(() => void view.current.cancelRecording());
  expect(bridge.unregisterCancelHotkey).toHaveBeenCalledTimes(2);
  expect(engine).toEqual([]);
  expect(endings()).toMatchObject([{ outcome: 'cancelled' }]);
});

test('music pauses until the last of several dictations is over, if that is wanted', async () => {
  open();
  await dictate(500);
  // Taken out of the list, so that the two dictations below are `engine[0]` and `engine[1]`.
  engine.shift()?.answer('раз');
  await wait();
  expect(bridge.pauseMediaPlayback).not.toHaveBeenCalled();

  useSettingsStore.setState({ pauseMediaOnDictation: true });
  // Runs even when an expectation fails, so the setting can't leak into later tests.
  onTestFinished(() => useSettingsStore.setState({ pauseMediaOnDictation: false }));
  await dictate(500);
  await tell('start');
  engine[0]?.answer('два');
  await wait();
  // The second dictation is over, but the third is already being recorded and goes on in the same
  // pause.
  expect(bridge.resumeMediaPlayback).not.toHaveBeenCalled();
  await speak(500);
  await tell('stop');
  engine[1]?.answer('три');
  await wait();
  expect(bridge.pauseMediaPlayback).toHaveBeenCalledOnce();
  expect(bridge.resumeMediaPlayback).toHaveBeenCalledOnce();
});

test('a view that goes while recording lets go of everything, and the next one starts afresh', async () => {
  const first = renderHook(() => useAudioRecording());
  await tell('toggle');
  await speak(500);
  // Nobody stops or cancels the recording before the view goes. The check in `afterEach` then
  // covers its microphone and graph too.
  first.unmount();
  const next = open();
  expect(next.current).toMatchObject({ isRecording: false, isProcessing: false });
  // Whether or not the engine was ever asked, nothing from the first view may be pasted once the
  // next one is there.
  engine[0]?.answer('слишком поздно');
  await wait();
  expect(pasted()).toEqual([]);
});
