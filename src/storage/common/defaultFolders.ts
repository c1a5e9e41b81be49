import type { FolderItem } from './folderChannels.ts';

/** The folders that come with the application. */
export const PERSONAL_FOLDER_NAME = 'Personal';
export const MEETINGS_FOLDER_NAME = 'Meetings';

/** Where notes go that nobody has put anywhere. */
export const findDefaultFolder = (folders: FolderItem[]): FolderItem | undefined =>
  folders.find(({ is_default, name }) => is_default && name === PERSONAL_FOLDER_NAME);
