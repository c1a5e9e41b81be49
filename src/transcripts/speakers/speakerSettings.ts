import speakerDetection from './speakerDetection.json' with { type: 'json' };

export const { DEFAULT_EXPECTED_SPEAKER_COUNT, MAX_SPEAKER_COUNT } = speakerDetection;

/** For one meeting. */
export interface SessionSpeakerConfig {
  enabled: boolean;
  /** Everybody in the meeting, the person at the microphone included. */
  expectedCount: number;
}

/** Whether voices are told apart, and how many are expected. */
export class SpeakerSettings {
  speakerDiarizationEnabled = true;
  /** Holds until the next meeting has ended. */
  activeMeetingSpeakerConfig: SessionSpeakerConfig | null = null;

  setSessionConfig({ enabled, expectedCount }: { enabled?: unknown; expectedCount?: unknown } = {}) {
    const count = Number(expectedCount) || DEFAULT_EXPECTED_SPEAKER_COUNT;
    this.activeMeetingSpeakerConfig = {
      enabled: enabled !== false,
      expectedCount: Math.min(Math.max(count, 1), MAX_SPEAKER_COUNT),
    };
    return this.activeMeetingSpeakerConfig;
  }

  resolveDiarizationEnabled(): boolean {
    return this.activeMeetingSpeakerConfig?.enabled ?? this.speakerDiarizationEnabled;
  }

  /** How many voices the machine may play. */
  resolveSessionMaxSpeakers(): number {
    return remoteSpeakers(this.activeMeetingSpeakerConfig?.expectedCount || DEFAULT_EXPECTED_SPEAKER_COUNT);
  }
}

/** Without the person at the microphone, whom the machine doesn't play. */
export const remoteSpeakers = (expectedCount: number): number =>
  Math.max(Math.min(expectedCount, MAX_SPEAKER_COUNT) - 1, 1);
