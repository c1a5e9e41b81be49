type Kind = 'transcription' | 'folder';

/** Brings what is kept here to the person's other devices, once there is a cloud service for it. There is none. */
export const syncService = {
  /** That record has changed. */
  debouncedPush(_kind: Kind, _id: number): void {},
  async syncAll(): Promise<void> {},
};
