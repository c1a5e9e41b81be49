/*
 * Checks the steps from the diarization program's output to a transcript with speakers: parsing
 * the lines, capping the number of voices and giving each text its voice.
 */
import { expect, test } from 'vitest';
import {
  capSpeakerClusters,
  type DiarizedStretch,
  mergeWithTranscript,
  parseDiarization,
  renumber,
  type Segment,
} from './diarization.ts';

const stretch = (start: number, end: number, speaker: string): DiarizedStretch => ({ start, end, speaker });

test('of what the program prints only the stretches count', () => {
  // A minus sign or an exponent rules a line out, while outer blanks, a carriage return and `13.`
  // do no harm.
  const output =
    'Started\n\n 0.5 -- 12.480  speaker_01\r\n-1 -- 2 speaker_00\n1e3 -- 2 speaker_00\n12 -- 13. speaker_00';
  expect(parseDiarization(output)).toEqual([
    stretch(0.5, 12.48, 'speaker_01'),
    stretch(12, 13, 'speaker_00'),
  ]);
});

test('with more voices than there may be, the one that spoke longest says what the shortest did', () => {
  // In total a has 3 s, b 5 s and c 2 s, so c is the first to go.
  const stretches = [stretch(0, 2, 'a'), stretch(2, 7, 'b'), stretch(7, 9, 'c'), stretch(9, 10, 'a')];
  const keep = (cap: number) => capSpeakerClusters(stretches, cap).map(({ speaker }) => speaker);
  expect(keep(3)).toEqual(['a', 'b', 'c', 'a']);
  expect(keep(2)).toEqual(['a', 'b', 'b', 'a']);
  expect(keep(1)).toEqual(['b', 'b', 'b', 'b']);
});

test('a text is given to whoever has most of its time, or else is nearest', () => {
  const said = (source: 'mic' | 'system', timestamp: number, text = `${timestamp}`): Segment => ({
    source,
    timestamp,
    text,
  });
  // Repeats the system's text from 5 s earlier and is marked as doubtful, so five texts go in and
  // four come out.
  const doubtful = { ...said('mic', 9, 'Давайте перенесём встречу.'), hasBleedEvidence: true };
  const transcript = [
    said('system', -1),
    said('mic', 2),
    said('system', 4, 'Давайте перенесём встречу.'),
    doubtful,
    said('system', 20),
  ];
  // The text at 20 runs to 22.5 and meets no stretch; its middle, 21.25, is 1.75 s from the last
  // stretch and 12.25 s from the second.
  const voices = [stretch(0, 3, 'speaker_03'), stretch(3, 9, 'speaker_00'), stretch(23, 30, 'speaker_03')];
  expect(mergeWithTranscript(transcript, renumber(voices)).map(({ speaker }) => speaker)).toEqual([
    'speaker_0',
    'you',
    'speaker_1',
    'speaker_0',
  ]);
  // Without stretches even the microphone's text gets no speaker.
  expect(mergeWithTranscript(transcript, [])[1]).not.toHaveProperty('speaker');
});
