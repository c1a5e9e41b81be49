/*
 * Lets a note be dragged onto a folder, with one set of handlers for notes and one for folders.
 * The note's id travels in the drag data under a format of its own, while the state here serves to
 * show what is dragged and what is lit up. Enter and leave events are counted per folder to tell
 * when the pointer has really left. An accepted drop resets the drag, lights up the folder and
 * passes the move to onMoveToFolder.
 */
import { type DragEvent, useEffect, useRef, useState } from 'react';
import { MEETINGS_FOLDER_NAME } from '../common/defaultFolders.ts';

const FORMAT = 'application/x-note-id';
const LABEL_LENGTH = 24;
const HIGHLIGHT_MS = 800;

interface DragAndDropOptions {
  onMoveToFolder(noteId: number, folderId: number): Promise<unknown>;
  /** Whose notes are listed. */
  currentFolderId: number | null;
}

interface DragState {
  draggingNoteId: number | null;
  dragOverFolderId: number | null;
  /** Lights up for a moment. */
  dropSuccessFolderId: number | null;
}

/** Moves a note into a folder that it is dropped on. */
export function useNoteDragAndDrop({ onMoveToFolder, currentFolderId }: DragAndDropOptions) {
  const [dragState, setDragState] = useState<DragState>({
    draggingNoteId: null,
    dragOverFolderId: null,
    dropSuccessFolderId: null,
  });
  /** How deep inside each folder's entry the pointer is: it leaves one element when it comes to the next. */
  const depths = useRef(new Map<number, number>());
  const highlight = useRef<ReturnType<typeof setTimeout>>(undefined);
  // A timer left running would set state after the component is gone.
  useEffect(() => () => clearTimeout(highlight.current), []);

  const change = (changes: Partial<DragState>) => setDragState((state) => ({ ...state, ...changes }));

  // Runs on an accepted drop and again on the dragend that follows. Without changes it leaves
  // dropSuccessFolderId as it is, so the dragend doesn't put out the highlight that the drop has
  // just lit.
  function end(changes: Partial<DragState> = {}) {
    depths.current.clear();
    change({ draggingNoteId: null, dragOverFolderId: null, ...changes });
  }

  const noteDragHandlers = (noteId: number, title: string) => ({
    draggable: true,
    onDragStart({ dataTransfer }: DragEvent) {
      dataTransfer.effectAllowed = 'move';
      dataTransfer.setData(FORMAT, `${noteId}`);
      dataTransfer.setDragImage(showLabel(title || 'Untitled'), 0, 0);
      depths.current.clear();
      change({ draggingNoteId: noteId });
    },
    onDragEnd: () => end(),
  });

  function folderDropHandlers(folderId: number, folderName: string) {
    // Two folders take no notes: the one for meetings, known by its name, and the one whose notes
    // are listed, where the note already is.
    const accepts = folderName !== MEETINGS_FOLDER_NAME && folderId !== currentFolderId;
    return {
      onDragOver(event: DragEvent) {
        if (!accepts) return;
        // Browsers allow a drop where dragover is cancelled; returning before this line is what
        // makes a folder refuse the note.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
      },
      onDragEnter(event: DragEvent) {
        event.preventDefault();
        if (!accepts) return;
        // When the pointer moves onto an element inside the entry, its enter comes before the
        // leave of the old one: the depth goes 1, 2, 1 and the folder stays marked until it
        // reaches 0.
        const depth = (depths.current.get(folderId) ?? 0) + 1;
        depths.current.set(folderId, depth);
        if (depth === 1) change({ dragOverFolderId: folderId });
      },
      onDragLeave() {
        if (!accepts) return;
        const depth = Math.max(0, (depths.current.get(folderId) ?? 0) - 1);
        depths.current.set(folderId, depth);
        if (depth > 0) return;
        // The next folder is entered before this one is left, so the mark may already be there and
        // must not be cleared.
        setDragState((state) =>
          state.dragOverFolderId === folderId ? { ...state, dragOverFolderId: null } : state,
        );
      },
      async onDrop(event: DragEvent) {
        event.preventDefault();
        const noteId = event.dataTransfer.getData(FORMAT);
        // Something else that is dropped, such as a file, has no data under this format and fails
        // the test for digits.
        if (!accepts || !/^\d+$/.test(noteId)) return;
        end({ dropSuccessFolderId: folderId });
        // The timer of an earlier drop would otherwise put out this highlight too soon.
        clearTimeout(highlight.current);
        highlight.current = setTimeout(() => change({ dropSuccessFolderId: null }), HIGHLIGHT_MS);
        await onMoveToFolder(Number(noteId), folderId);
      },
    };
  }

  return { dragState, noteDragHandlers, folderDropHandlers };
}

/** What the pointer carries. The browser takes a picture of it, so it must be there for a moment. */
function showLabel(title: string): HTMLElement {
  // Split by code points, so that the cut doesn't fall inside an emoji of two UTF-16 units. A
  // title of 30 letters shows the first 24 and an ellipsis; one of 24 is shown whole.
  const letters = [...title];
  const label = document.createElement('div');
  label.textContent = letters.length > LABEL_LENGTH ? `${letters.slice(0, LABEL_LENGTH).join('')}…` : title;
  Object.assign(label.style, { position: 'fixed', top: '-1000px' });
  document.body.append(label);
  requestAnimationFrame(() => label.remove());
  return label;
}
