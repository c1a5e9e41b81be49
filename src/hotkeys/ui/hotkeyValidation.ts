import type { TFunction } from 'i18next';
import { getPlatform } from '../../base/ui/platform.ts';
import type { Hotkey } from './hotkeys.ts';
import { getValidationMessage, normalizeHotkey } from './hotkeyValidator.ts';

const TYPING_KEY =
  /^(Shift\+)?(.|num(\d|add|sub|mult|div|dec)|Space|Tab|Enter|Backspace|Delete|Left|Right|Up|Down)$/i;

/** Taken from all other programs, such a key would leave people unable to write. */
export const isNeededToType = (hotkey: string): boolean => TYPING_KEY.test(hotkey);

/** Also refuses what another use already has. `excludeSlots`: their hotkeys, by the keys of their names. */
export function validateHotkeyForSlot(
  hotkey: Hotkey,
  excludeSlots: Record<string, Hotkey>,
  t: TFunction,
): string | null {
  const platform = getPlatform();
  const message = getValidationMessage(hotkey, platform);
  if (message) return message;
  const normalized = normalizeHotkey(hotkey, platform);
  const conflict = Object.entries(excludeSlots).find(
    ([, other]) => other && normalizeHotkey(other, platform) === normalized,
  );
  if (!conflict) return null;
  const [name] = conflict;
  return t('hotkey.errors.slotConflict', { slot: t(name, name) });
}
