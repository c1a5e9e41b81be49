/*
 * Holds fixed English texts that advise people on choosing a hotkey, with the patterns and
 * examples picked by platform. Nothing here checks a hotkey, so a change to the validator's rules
 * has to be repeated in these texts by hand.
 */
import type { Platform } from '../../base/ui/platform.ts';

/** For a screen that explains which hotkeys are good ones. */
export const VALIDATION_RULES: readonly string[] = [
  'Uses three keys or fewer',
  'Includes at least one modifier or non-alphanumeric key',
  'Does not mix left and right versions of the same modifier',
  'Is not reserved by the system',
];

/**
 * Prose for reading, with blanks, alternatives and remarks in brackets, so an entry can't be
 * passed on as a hotkey.
 */
const RECOMMENDED_PATTERNS: Record<Platform, readonly string[]> = {
  darwin: [
    'Fn',
    'Ctrl + Option',
    'Option + Cmd',
    'Right Cmd or Right Option',
    'Modifier + unused key (e.g., Ctrl + Page Up)',
  ],
  win32: [
    'Ctrl + Win',
    'Ctrl + Alt',
    'Ctrl (right) or Alt (right)',
    'Modifier + rarely used key (e.g., Ctrl + Page Up)',
  ],
  linux: [
    'Ctrl + Super',
    'Ctrl + Shift + Super',
    'Super + Shift',
    'Ctrl (right) or Alt (right)',
    'Modifier + rarely used key (e.g., Ctrl + Page Up or Ctrl + Scroll Lock)',
  ],
};

/**
 * Unlike the patterns, these are written as hotkeys, with parts joined by a plus.
 */
const VALID_EXAMPLES: Record<Platform, readonly string[]> = {
  darwin: ['Control+Shift+K', 'Alt+F7', 'Command+Shift+9', 'Control+Space', 'Control+Alt+M', 'Shift+F9'],
  win32: ['Control+Shift+K', 'Alt+F7', 'Control+Space', 'Control+Alt+M', 'Shift+F9'],
  linux: [
    'Control+Super+K',
    'Control+Shift+K',
    'Super+Shift+R',
    'Control+Shift+Space',
    'Shift+F9',
    'Control+Super+M',
  ],
};

/**
 * A platform without an entry gets an empty list, not undefined.
 */
export const getRecommendedPatterns = (platform: Platform) => RECOMMENDED_PATTERNS[platform] ?? [];
export const getValidExamples = (platform: Platform) => VALID_EXAMPLES[platform] ?? [];
