/**
 * Whether an address is the control panel's. Only its query and the page's own name tell: a folder on the way
 * to the page may have any name.
 */
export function isControlPanel({ pathname, search }: Pick<Location, 'pathname' | 'search'>): boolean {
  const page = pathname.slice(pathname.lastIndexOf('/') + 1);
  return search.includes('panel=true') || page.includes('control');
}

/** The developers' gallery of screens. */
export const isShowcase = ({ search }: Pick<Location, 'search'>): boolean =>
  /(showcase|storybook)=true/.test(search);

export const isMeetingNotification = ({ search }: Pick<Location, 'search'>): boolean =>
  search.includes('meeting-notification=true');

export const isTranscriptionPreview = ({ search }: Pick<Location, 'search'>): boolean =>
  search.includes('transcription-preview=true');
