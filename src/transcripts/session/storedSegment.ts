import type { TranscriptSegment } from '../common/transcriptSegment.ts';

/** What was said, with what only the main process needs to know of it. */
export interface StoredSegment extends TranscriptSegment {
  /** When the text was decided, in epoch milliseconds. */
  timestamp: number;
  suppressionReason: string | null;
  hasBleedEvidence: boolean;
  likelyRenderBleed: boolean;
  /** Where it stands in the recording of what the machine played, in seconds. Stays in the main process. */
  sound?: { start: number; end: number };
}
