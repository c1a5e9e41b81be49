/** When the agent of the chat is to use each of its tools. */
export const TOOL_INSTRUCTIONS: ReadonlyMap<string, string> = new Map([
  [
    'search_notes',
    "Use search_notes to look through the user's past meetings, discussions and personal notes before you answer from memory.",
  ],
  [
    'get_note',
    "Use get_note to fetch the full content of a note by its ID. When the context gives the current note's ID, use it directly; otherwise find the ID with search_notes first.",
  ],
  [
    'create_note',
    'Use create_note when the user asks you to create, write or draft a note. When the note belongs in a folder, call list_folders first and reuse an existing folder whose name fits the topic, even if the user named none. Pass a new folder name only when nothing fits. Be tolerant of case, plurals and typos in folder names.',
  ],
  [
    'update_note',
    "Use update_note to change a note's title or content, or to move it to another folder. Take the ID from the context when it is the current note; otherwise find it with search_notes first. To move a note, call list_folders first and reuse a folder that fits; create one only when nothing does.",
  ],
  [
    'list_folders',
    'Use list_folders before create_note or update_note whenever a note goes into a folder, so that you reuse a folder that fits instead of creating a near-duplicate.',
  ],
  [
    'web_search',
    'Use web_search for current events, for facts you are unsure of, and for anything else that needs up-to-date information.',
  ],
  ['copy_to_clipboard', 'Use copy_to_clipboard when the user asks you to copy something to the clipboard.'],
  [
    'get_calendar_events',
    "Use get_calendar_events to check the user's schedule, upcoming meetings or other calendar events.",
  ],
]);
