/*
 * Keeps the list of folders with their note counts, and loads the notes of the open folder through
 * the note store. One effect runs at the start: it loads the folders, picks the one to open and
 * loads its notes. A second effect follows later changes of the active folder, and
 * lastLoadedFolder tells it what needs no loading. Creating, renaming and deleting go through the
 * bridge and load the list again after a success.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { logger } from '../../base/ui/logger.ts';
import { useToast } from '../../settings/ui/useToast.ts';
import { findDefaultFolder } from '../common/defaultFolders.ts';
import type { FolderItem } from '../common/folderChannels.ts';
import { initializeNotes, setActiveFolderId, setActiveNoteId, useNoteStore } from './noteStore.ts';
import { syncService } from './syncService.ts';

const SHOWN_NOTES = 50;

/** The folders beside the notes: which there are, which one is open, and how they are made, renamed and deleted. */
export function useFolderManagement() {
  const { t } = useTranslation();
  const { toast } = useToast();
  const activeFolderId = useNoteStore((state) => state.activeFolderId);
  const [folders, setFolders] = useState<FolderItem[]>([]);
  const [folderCounts, setFolderCounts] = useState<Record<number, number>>({});
  const [isLoading, setIsLoading] = useState(true);
  const [isCreatingFolder, setIsCreatingFolder] = useState(false);
  const [newFolderName, setNewFolderName] = useState('');
  const [renamingFolderId, setRenamingFolderId] = useState<number | null>(null);
  const [renameValue, setRenameValue] = useState('');
  const [showAddNotesDialog, setShowAddNotesDialog] = useState(false);
  const newFolderInputRef = useRef<HTMLInputElement>(null);
  const renameInputRef = useRef<HTMLInputElement>(null);
  const lastLoadedFolder = useRef<number | null>(null);
  const isShown = useRef(true);

  const loadFolders = useCallback(async (): Promise<FolderItem[]> => {
    try {
      const { bridge } = globalThis;
      const [folders, counts] = await Promise.all([bridge.getFolders(), bridge.getFolderNoteCounts()]);
      // The component may be gone when the answer comes. The state is then left alone, but the
      // folders are still returned to the caller.
      if (isShown.current) {
        setFolders(folders);
        // Turns the rows into a lookup by folder id: a row with folder_id 3 and count 7 becomes {
        // 3: 7 }. A folder without a row has no entry.
        setFolderCounts(Object.fromEntries(counts.map(({ folder_id, count }) => [folder_id, count])));
      }
      return folders;
    } catch (error) {
      void logger.warn('Failed to load folders', { error }, 'notes');
      // Callers get an empty list instead of an error, so after a failure openFirst goes on
      // without a folder.
      return [];
    }
  }, []);

  useEffect(() => {
    // Set here as well as in useRef, because React's strict mode runs the cleanup and then the
    // effect again with the same refs.
    isShown.current = true;
    const openFirst = async () => {
      const folders = await loadFolders();
      // Read from the store after the wait, since both may have changed while the folders were
      // loading.
      const { activeFolderId: preset, activeNoteId } = useNoteStore.getState();
      // A folder chosen before wins if it still exists. With folders 1 and 2 and a preset of 9,
      // the search finds nothing, so the default folder is taken, or folder 1 if there is no
      // default.
      const first = folders.find(({ id }) => id === preset) ?? findDefaultFolder(folders) ?? folders[0];
      const folderId = first?.id ?? null;
      if (folderId !== preset) setActiveFolderId(folderId);
      if (folderId !== null) {
        const [note] = await initializeNotes(null, SHOWN_NOTES, folderId);
        if (note && activeNoteId === null) setActiveNoteId(note.id);
      }
      lastLoadedFolder.current = folderId;
    };
    openFirst()
      .catch(() => {}) // the folder counts as not loaded, so it is tried again below
      .finally(() => isShown.current && setIsLoading(false));
    return () => {
      isShown.current = false;
    };
  }, [loadFolders]);

  useEffect(() => {
    // Until the first load is over, this effect would fetch the same notes a second time.
    // Afterwards it skips the folder it has begun to load last.
    if (isLoading || activeFolderId === lastLoadedFolder.current) return;
    lastLoadedFolder.current = activeFolderId;
    const open = async () => {
      const notes = await initializeNotes(null, SHOWN_NOTES, activeFolderId);
      const now = useNoteStore.getState();
      // The open note is left alone if another folder has been opened during the load, or if it is
      // among the notes just loaded. Otherwise the first note is opened, or none when the folder
      // is empty.
      if (now.activeFolderId !== activeFolderId || notes.some(({ id }) => id === now.activeNoteId)) return;
      setActiveNoteId(notes[0]?.id ?? null);
    };
    open().catch((error) =>
      logger.warn('Failed to load notes for folder', { folderId: activeFolderId, error }, 'notes'),
    );
  }, [activeFolderId, isLoading]);

  useEffect(() => {
    if (isCreatingFolder) newFolderInputRef.current?.focus();
  }, [isCreatingFolder]);

  useEffect(() => {
    if (renamingFolderId !== null) renameInputRef.current?.select(); // and thereby focus it
  }, [renamingFolderId]);

  const complain = (key: 'couldNotCreate' | 'couldNotRename' | 'couldNotDelete', description: string) =>
    toast({ title: t(`notes.folders.${key}`), description, variant: 'destructive' });

  async function handleCreateFolder() {
    const name = newFolderName.trim();
    // The input is closed and emptied before the name is checked, so confirming a blank name just
    // ends it.
    setIsCreatingFolder(false);
    setNewFolderName('');
    if (!name) return;
    const created = await globalThis.bridge.createFolder(name);
    if (!created.success) return void complain('couldNotCreate', created.error);
    // Loaded before the new folder becomes active, so that the list can show it by the time it is
    // opened.
    await loadFolders();
    setActiveFolderId(created.folder.id);
    syncService.debouncedPush('folder', created.folder.id);
  }

  async function handleConfirmRename() {
    const name = renameValue.trim();
    const id = renamingFolderId;
    if (id === null) return;
    // Cleared before the request, so that a confirmation after the next render finds null and
    // doesn't rename twice.
    setRenamingFolderId(null);
    setRenameValue('');
    if (!name) return;
    const renamed = await globalThis.bridge.renameFolder(id, name);
    if (!renamed.success) return void complain('couldNotRename', renamed.error);
    await loadFolders();
    syncService.debouncedPush('folder', id);
  }

  async function handleDeleteFolder(id: number) {
    const deleted = await globalThis.bridge.deleteFolder(id);
    if (!deleted.success) return void complain('couldNotDelete', deleted.error);
    const left = findDefaultFolder(await loadFolders());
    // The active folder is read after the reload, as the person may have gone elsewhere meanwhile;
    // a folder other than the deleted one stays open.
    if (left && useNoteStore.getState().activeFolderId === id) setActiveFolderId(left.id);
    syncService.syncAll().catch(console.error);
  }

  return {
    folders,
    setFolders,
    folderCounts,
    setFolderCounts,
    isLoading,
    setIsLoading,
    isCreatingFolder,
    setIsCreatingFolder,
    newFolderName,
    setNewFolderName,
    newFolderInputRef,
    renamingFolderId,
    setRenamingFolderId,
    renameValue,
    setRenameValue,
    renameInputRef,
    showAddNotesDialog,
    setShowAddNotesDialog,
    loadFolders,
    handleCreateFolder,
    handleConfirmRename,
    handleDeleteFolder,
  };
}
