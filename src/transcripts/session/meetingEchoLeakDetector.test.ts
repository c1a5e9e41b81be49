/*
 * Gives the detector seeded noise as the machine's sound and hands the same noise back as the
 * microphone's, delayed, scaled and mixed with a second noise, so that correlation and loudness
 * ratio can be worked out by hand. Moments are passed in as plain numbers, so no test has to wait.
 * Each test starts with a new detector, because the history of both sides decides the verdicts.
 */
import { beforeEach, expect, test } from 'vitest';
import { MeetingEchoLeakDetector } from './meetingEchoLeakDetector.ts';

const RATE = 24_000;
let detector: MeetingEchoLeakDetector;
beforeEach(() => {
  detector = new MeetingEchoLeakDetector();
});

/** Noise that is the same for the same seed, and unlike any other. */
function noise(seconds: number, loudness: number, seed = 1): Int16Array {
  let state = seed * 7919;
  return Int16Array.from({ length: seconds * RATE }, () => {
    // Wraps to an unsigned 32-bit number, so the sample below lies between -1 and 1 before it is
    // scaled. Such noise has an rms of its loudness / √3: about 0.17 for 0.3, but 0.003 for 0.005,
    // which is below both of the detector's limits.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state / 2 ** 31 - 1) * loudness * 32_767;
  });
}
const bytes = (samples: Int16Array) => new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength);

/** The last second of what was played, as a microphone hears it 200 ms later. */
const heard = (played: Int16Array, loudness: number, own?: Int16Array) =>
  played.slice(-1.2 * RATE, -0.2 * RATE).map((sample, i) => sample * loudness + (own?.[i] ?? 0));

test('what is only the loudspeakers is muted, and its text suppressed', () => {
  const played = noise(3, 0.3);
  detector.recordSystemChunk(bytes(played), 10_000);
  // 200 ms are 4800 samples, 40 search steps of 120, so one of the delays fits exactly.
  const echo = heard(played, 0.5);
  expect(detector.analyzeMicChunk(bytes(echo), 13_000)).toMatchObject({
    correlation: expect.closeTo(1, 3),
    micToSystemRatio: expect.closeTo(0.5, 2),
    state: 'suspected_render_bleed',
    shouldMute: true,
  });
  expect(detector.shouldSuppressMicSegment(13_000, 14_000)).toEqual({
    suppress: false,
    reason: 'insufficient_signal',
  });
  detector.analyzeMicChunk(bytes(echo), 13_100);
  expect(detector.shouldSuppressMicSegment(13_000, 14_000)).toMatchObject({
    suppress: true,
    reason: 'render_bleed',
    likelyRenderBleed: true,
    systemSpeaking: true,
  });
  expect(detector.shouldSuppressMicSegment(0)).toEqual({ suppress: false, reason: 'missing_start' });
});

// With echo and voice both at 0.09 the correlation is 1 / √2, about 0.71, and half the energy
// stays unexplained: double talk. With 0.03 against 0.09 it is about 0.32, too little for any
// echo.
test.each([
  ['somebody talks over it', 0.3, 0.3, 'double_talk'],
  ['the person is much louder than the echo', 0.1, 0.3, 'clean_local'],
])('when %s, nothing is muted', (_, echo, voice, state) => {
  const played = noise(3, 0.3);
  detector.recordSystemChunk(bytes(played), 10_000);
  const mic = bytes(heard(played, echo, noise(1, voice * 0.3, 2)));
  expect(detector.analyzeMicChunk(mic, 13_000)).toMatchObject({ state, shouldMute: false });
  detector.analyzeMicChunk(mic, 13_100);
  expect(detector.shouldSuppressMicSegment(13_000, 14_000)).toMatchObject({ suppress: false });
  // Double talk at 13,100 is only 100 ms old here, within the 260 ms that forbid muting.
  const echoAlone = detector.analyzeMicChunk(bytes(heard(played, 0.5)), 13_200);
  expect(echoAlone?.shouldMute).toBe(state !== 'double_talk');
});

test('with too little to compare, or too quiet, the sound is the person’s', () => {
  const voice = bytes(noise(1, 0.3));
  // A chunk of one second needs 1.5 seconds of reference, for the longest delay.
  detector.recordSystemChunk(bytes(noise(1.4, 0.3)), 10_000);
  expect(detector.analyzeMicChunk(voice, 11_000)?.state).toBe('awaiting_reference');
  const reason = () => detector.shouldSuppressMicSegment(11_000, 12_000).reason;
  expect(detector.analyzeMicChunk(bytes(noise(1, 0.005)), 11_000)?.state).toBe('clean_local');
  expect(reason()).toBe('insufficient_signal'); // what could not be compared doesn't count, what was quiet does
  detector.analyzeMicChunk(bytes(noise(1, 0.005)), 11_000);
  expect(reason()).toBe('mixed_signal');
  detector.reset();
  detector.recordSystemChunk(bytes(noise(3, 0.005)), 10_000);
  expect(detector.analyzeMicChunk(voice, 13_000)?.state).toBe('clean_local');
  expect(detector.analyzeMicChunk(new Uint8Array(), 13_000)).toBeNull();
});

test('the machine counts as speaking until 300 ms after it fell silent', () => {
  detector.recordSystemChunk(bytes(noise(1, 0.3)), 10_000);
  expect(detector.isSystemSpeaking(11_250, 12_000)).toBe(true);
  expect(detector.isSystemSpeaking(11_350, 12_000)).toBe(false);
  // The window ends at 9600, and even with 300 ms added it stops short of 10,000.
  expect(detector.isSystemSpeaking(9000, 9600)).toBe(false);
});
