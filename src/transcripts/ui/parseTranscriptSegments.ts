import { logger } from '../../base/ui/logger.ts';
import { readTranscriptSegments, type TranscriptSegment } from '../common/transcriptSegment.ts';

/** What a note keeps of a meeting. A damaged text reads as none. */
export function parseTranscriptSegments(stored: string): TranscriptSegment[] {
  try {
    return readTranscriptSegments(stored);
  } catch (error) {
    void logger.warn('Failed to parse transcript segments', { error }, 'meeting');
    return [];
  }
}
