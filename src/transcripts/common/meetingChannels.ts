import { event, notice, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { SystemAudioMode, SystemAudioStrategy } from '../../meetings/common/systemAudioAccess.ts';

export type AudioSource = 'mic' | 'system';

export interface MeetingOptions {
  provider?: string;
  model?: string;
  language?: string;
  noteId?: number | null;
  /** The first of the three that is set says where to transcribe. */
  baseUrl?: string;
  remoteTranscriptionUrl?: string;
  corvenaBaseUrl?: string;
}

export interface Attendee {
  displayName: string;
  email: string | null;
}

export interface MeetingSegmentEvent {
  text: string;
  source: AudioSource;
  /** A retracted text, sent earlier, only repeated the other side. */
  type: 'final' | 'retract';
  /** In epoch milliseconds. */
  timestamp: number;
}

export const meetingChannels = {
  meetingTranscriptionPrepare: request<
    (options?: Pick<MeetingOptions, 'provider' | 'model' | 'language'>) => { success: true } | Failure
  >('meeting-transcription-prepare', 1),
  meetingTranscriptionStart: request<
    (options?: MeetingOptions) =>
      | {
          success: true;
          systemAudioMode: SystemAudioMode;
          /** With `loopback` and `browser-portal` the page itself captures what the machine plays, and sends it. */
          systemAudioStrategy: SystemAudioStrategy;
          /** The only other person in the note's meeting. */
          oneOnOneAttendee: Attendee | null;
        }
      | Failure
  >('meeting-transcription-start', 1),
  /** A piece of sound: 16 bit, mono, 24 kHz. */
  meetingTranscriptionSend: notice<(audio: Uint8Array, source: AudioSource) => void>(
    'meeting-transcription-send',
    2,
  ),
  meetingTranscriptionStop: request<
    () => { success: true; transcript: string; diarizationSessionId: string } | Failure
  >('meeting-transcription-stop'),
  /** Takes back a start; a meeting under way has to be stopped. */
  meetingTranscriptionCancel: request<
    () => { success: true } | { success: false; reason: 'recording-active' }
  >('meeting-transcription-cancel'),
  onMeetingTranscriptionSegment: event<MeetingSegmentEvent>('meeting-transcription-segment'),
  onMeetingTranscriptionError: event<string>('meeting-transcription-error'),
};

declare global {
  interface Bridge extends PageSide<typeof meetingChannels> {}
}
