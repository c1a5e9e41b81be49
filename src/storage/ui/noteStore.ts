import { create } from 'zustand';
import type { NoteItem } from '../common/noteChannels.ts';

interface NoteState {
  activeFolderId: number | null;
  activeNoteId: number | null;
  /** Of the folder that was loaded last. */
  notes: NoteItem[];
}

/** Which notes this window shows. */
export const useNoteStore = create<NoteState>()(() => ({
  activeFolderId: null,
  activeNoteId: null,
  notes: [],
}));

export const setActiveFolderId = (activeFolderId: number | null) => useNoteStore.setState({ activeFolderId });
export const setActiveNoteId = (activeNoteId: number | null) => useNoteStore.setState({ activeNoteId });

let lastLoad: object;

/** Loads notes into the store, unless others are asked for meanwhile, and answers them. */
export async function initializeNotes(
  noteType: NoteItem['note_type'] | null,
  limit: number,
  folderId: number | null,
): Promise<NoteItem[]> {
  const load = {};
  lastLoad = load;
  const notes = await globalThis.bridge.getNotes(noteType, limit, folderId);
  if (lastLoad === load) useNoteStore.setState({ notes });
  return notes;
}
