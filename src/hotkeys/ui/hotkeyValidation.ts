import type { TFunction } from 'i18next';
import { getPlatform } from '../../base/ui/platform.ts';
import type { Hotkey } from './hotkeys.ts';
import { getValidationMessage, normalizeHotkey } from './hotkeyValidator.ts';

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
