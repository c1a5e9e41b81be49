/*
 * Declares the two requests by which a page has a note or a transcript exported, and merges them
 * into the global Bridge type.
 */
import { type PageSide, request } from '../../bridge/channels.ts';

/** Without an error the person has cancelled it. */
type Exported = { success: boolean; error?: string };

export const exportChannels = {
  exportNote: request<(noteId: number, format: 'txt' | 'md') => Exported>('export-note', 2),
  exportTranscript: request<(noteId: number, format: 'txt' | 'srt' | 'json' | 'md') => Exported>(
    'export-transcript',
    2,
  ),
};

declare global {
  interface Bridge extends PageSide<typeof exportChannels> {}
}
