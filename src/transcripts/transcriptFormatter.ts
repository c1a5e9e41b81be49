/*
 * Turns a note and its transcript segments into plain text, SRT subtitles, Markdown or JSON. Each
 * format has `mergeSegments` put the segments on one time scale and join neighbouring pieces, then
 * names the speaker of each entry and lays out the result. The heading data comes from `describe`,
 * which the subtitles do without. Nothing is kept between calls, and the segments passed in stay
 * unchanged.
 */
import { i18nMain } from '../base/i18nMain.ts';
import type { TranscriptSegment } from './common/transcriptSegment.ts';
import { readParticipants } from './speakers/participants.ts';

/** What the formats tell of the note. */
export interface TranscribedNote {
  title: string | null;
  /** UTC, as `2027-01-31 08:05:00`. */
  created_at: string;
  /** JSON: who was invited. */
  participants: string | null;
}

/** By the speakers' labels. */
export type SpeakerNames = Record<string, string>;

interface Entry {
  /**
   * The first piece of the entry; the speaker's name is resolved from it alone.
   */
  segment: TranscriptSegment;
  text: string;
  /** Seconds since the beginning. */
  time: number;
}

/**
 * Measured from the piece before, not from the start of the entry: 10, 11.5 and 13 join, though 3
 * seconds lie between the first and the last.
 */
const JOINED_WITHIN_S = 2;
const LAST_SUBTITLE_S = 3;
const RULE = '─'.repeat(34);
/** No recording is longer than this many seconds, and no clock shows fewer milliseconds. */
const EPOCH_MS_FROM = 1e11;

/**
 * A transcript's times are seconds once the speakers were told apart, and moments of the clock before; one that was
 * merged holds both, and then the seconds before such a moment tell when the clock began.
 */
function fromBeginning(segments: TranscriptSegment[]): (segment: TranscriptSegment) => number {
  // The latest time in seconds met so far. If it is 60 when a moment of the clock follows, the
  // beginning lies 60000 ms before that moment.
  let seconds = 0;
  let beginning = Number.POSITIVE_INFINITY;
  for (const { timestamp } of segments) {
    const time = timestamp || 0;
    if (time < EPOCH_MS_FROM) seconds = time;
    else beginning = Math.min(beginning, time - seconds * 1000);
  }
  // Usable only after the whole list was read, since a later segment can still move the beginning
  // back. A missing time counts as 0, and a negative one is raised to 0.
  return ({ timestamp }) => {
    const time = timestamp || 0;
    return Math.max(time >= EPOCH_MS_FROM ? (time - beginning) / 1000 : time, 0);
  };
}

/** What somebody said without a pause is one entry. It shows the time of its latest piece. */
function mergeSegments(segments: TranscriptSegment[]): Entry[] {
  const timeOf = fromBeginning(segments);
  const entries: Entry[] = [];
  for (const segment of segments) {
    const text = segment.text?.trim();
    if (!text) continue;
    const time = timeOf(segment);
    const last = entries.at(-1);
    // A missing label is compared as an empty string while the entry keeps it missing, so two
    // pieces without a label never join. A piece that lies earlier than the entry gives a negative
    // gap and does join, if the label is the same.
    if (last && last.segment.speaker === (segment.speaker ?? '') && time - last.time < JOINED_WITHIN_S) {
      last.text += ` ${text}`;
      last.time = time;
    } else {
      entries.push({ segment, text, time });
    }
  }
  return entries;
}

function resolveSpeaker(
  { speaker, speakerName, speakerIsPlaceholder, source }: TranscriptSegment,
  names: SpeakerNames,
): string {
  // The order decides: a name on the segment wins unless it is marked as a placeholder, then the
  // name given to the label, then the label itself, and last the source.
  if (speakerName && speakerIsPlaceholder !== true) return speakerName;
  if (speaker) {
    if (Object.hasOwn(names, speaker) && names[speaker]) return names[speaker];
    if (speaker === 'you') return 'You';
    // Labels count from 0 and the shown names from 1, so `speaker_0` is Speaker 1. A label without
    // a number falls through to the source.
    const number = Number.parseInt(speaker.replace('speaker_', ''), 10);
    if (!Number.isNaN(number)) return `Speaker ${number + 1}`;
  }
  if (source === 'mic') return i18nMain.t('transcript.speaker.you');
  if (source === 'system') return i18nMain.t('transcript.speaker.others');
  return 'Unknown Speaker';
}

function describe({ title, created_at, participants }: TranscribedNote) {
  // Without the `Z` a date with a time would be read as local time. A text that already holds a
  // `T` or a `Z` is parsed as it stands.
  const created = new Date(/[TZ]/.test(created_at) ? created_at : `${created_at.replace(' ', 'T')}Z`);
  const day = created.toLocaleDateString(undefined, { year: 'numeric', month: 'long', day: 'numeric' });
  const time = created.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
  return {
    title: title || 'Untitled',
    date: `${day} ${time}`,
    participants: readParticipants(participants)
      .flatMap(({ displayName, email }) => displayName || email || [])
      .join(', '),
  };
}

function formatTimestamp(seconds: number): string {
  const whole = Math.floor(seconds);
  // 3670 seconds give about 1.02, 1.17 and 10, cut down to 01:01:10. Hours don't wrap at 24.
  return [whole / 3600, (whole / 60) % 60, whole % 60]
    .map((part) => String(Math.floor(part)).padStart(2, '0'))
    .join(':');
}

function formatSrtTimestamp(seconds: number): string {
  // Rounded before it is split, so that the carry reaches the seconds: 59.9996 becomes 60000 ms
  // and reads 00:01:00,000. Rounding the fraction alone would give 1000 ms.
  const ms = Math.round(seconds * 1000);
  return `${formatTimestamp(ms / 1000)},${String(ms % 1000).padStart(3, '0')}`;
}

export function formatTxt(note: TranscribedNote, segments: TranscriptSegment[], names: SpeakerNames): string {
  const { title, date, participants } = describe(note);
  // Each entry closes with an empty string, which parts it from the next and ends the whole text
  // with a line break.
  return [
    title,
    date,
    ...(participants ? [`Participants: ${participants}`] : []),
    '',
    RULE,
    '',
    ...mergeSegments(segments).flatMap(({ segment, text, time }) => [
      `[${formatTimestamp(time)}] ${resolveSpeaker(segment, names)}:`,
      text,
      '',
    ]),
  ].join('\n');
}

export function formatSrt(segments: TranscriptSegment[], names: SpeakerNames): string {
  const entries = mergeSegments(segments);
  return entries
    .flatMap(({ segment, text, time }, index) => {
      // What was held back stands behind what was said after it.
      const next = entries.find((entry, place) => place > index && entry.time > time);
      // With entries at 4, 0 and 9 the first ends at 9, because an end at 0 would lie before its
      // own start. Entries with equal times skip each other and share an end.
      const end = next?.time ?? time + LAST_SUBTITLE_S;
      return [
        index + 1,
        `${formatSrtTimestamp(time)} --> ${formatSrtTimestamp(end)}`,
        `${resolveSpeaker(segment, names)}: ${text}`,
        '',
      ];
    })
    .join('\n');
}

export function formatMd(note: TranscribedNote, segments: TranscriptSegment[], names: SpeakerNames): string {
  const { title, date, participants } = describe(note);
  return [
    `# ${title}`,
    '',
    `**Date:** ${date}`,
    ...(participants ? [`**Participants:** ${participants}`] : []),
    '',
    '---',
    '',
    ...mergeSegments(segments).flatMap(({ segment, text, time }) => [
      `**${resolveSpeaker(segment, names)}** \`${formatTimestamp(time)}\``,
      text,
      '',
    ]),
  ].join('\n');
}

export function formatJson(
  note: TranscribedNote,
  segments: TranscriptSegment[],
  names: SpeakerNames,
): string {
  const { title, date } = describe(note);
  const entries = mergeSegments(segments).map(({ segment, text, time }) => ({
    speaker: resolveSpeaker(segment, names),
    timestamp: time,
    text,
  }));
  // Told apart by the resolved name, in order of first appearance: two labels that were given the
  // same name count as one speaker.
  const speakers = [...new Set(entries.map(({ speaker }) => speaker))];
  // The duration is the time of the last entry in whole seconds, or 0 when there are no entries.
  const metadata = {
    title,
    date,
    duration_seconds: Math.round(entries.at(-1)?.timestamp ?? 0),
    speaker_count: speakers.length,
    segment_count: entries.length,
  };
  return JSON.stringify({ metadata, speakers, segments: entries }, null, 2);
}
