/** What the cloud's side of a record needs to know. */
export interface SyncedRecord {
  cloud_id: string | null;
  sync_status: 'pending' | 'synced' | 'error';
  /** Set on a tombstone, which stays until the cloud has deleted its copy. */
  deleted_at: string | null;
}
