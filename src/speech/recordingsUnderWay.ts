import type { UnfinishedRecording } from './common/speechChannels.ts';

interface RecordingUnderWay {
  /** 16-bit samples, as they come. */
  parts: Uint8Array[];
  /** Its page died, and the next one has it. */
  isTaken: boolean;
}

/** What pages are recording at this moment. Nothing of it is ever written to disk. */
export class RecordingsUnderWay {
  readonly #recordings = new Map<string, RecordingUnderWay>();

  add(id: string, samples: Uint8Array): void {
    let recording = this.#recordings.get(id);
    if (!recording) {
      recording = { parts: [], isTaken: false };
      this.#recordings.set(id, recording);
    }
    recording.parts.push(samples);
  }

  end(id: string): void {
    this.#recordings.delete(id);
  }

  /** For a page that comes after one that died. What was taken before has killed a second page, and must not a third. */
  takeUnfinished(): UnfinishedRecording[] {
    for (const [id, { isTaken }] of this.#recordings) if (isTaken) this.#recordings.delete(id);
    return Array.from(this.#recordings, ([id, recording]) => {
      recording.isTaken = true;
      return { id, samples: new Uint8Array(Buffer.concat(recording.parts)) };
    });
  }
}
