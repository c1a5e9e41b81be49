import type { CalendarAttendee } from '../../storage/common/calendar.ts';
import type { DatabaseManager } from '../../storage/databaseManager.ts';
import type { Attendee } from '../common/meetingChannels.ts';

type Participant = Partial<CalendarAttendee>;

/** Everybody who was invited; what can't be read is nobody. */
export function readParticipants(participants: string | null | undefined): Participant[] {
  try {
    const list: unknown = JSON.parse(participants || '[]');
    return Array.isArray(list) ? list.filter((entry) => entry !== null && typeof entry === 'object') : [];
  } catch {
    return [];
  }
}

/** Who else was in the meeting of a note. */
export function getNonSelfParticipants(
  { notes, googleAccounts }: Pick<DatabaseManager, 'notes' | 'googleAccounts'>,
  noteId: number | null,
): Participant[] {
  if (noteId === null) return [];
  try {
    const invited = readParticipants(notes.getNote(noteId)?.participants);
    if (!invited.length) return [];
    const own = googleAccounts.getGoogleAccounts().map(({ email }) => email.toLowerCase());
    return invited.filter(({ self, email }) => self !== true && !own.includes(email?.toLowerCase() ?? ''));
  } catch {
    return []; // the log has the store's reason
  }
}

/** The only other person in the meeting of a note, if there was one. */
export function resolveOneOnOneAttendeeForNote(
  databaseManager: Pick<DatabaseManager, 'notes' | 'googleAccounts'>,
  noteId: number | null,
): Attendee | null {
  const [other, ...more] = getNonSelfParticipants(databaseManager, noteId);
  const displayName = other?.displayName || other?.email;
  if (!displayName || more.length) return null;
  return { displayName, email: other.email?.trim().toLowerCase() || null };
}
