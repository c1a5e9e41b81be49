import { useEffect, useRef, useState } from 'react';
import { getPlatform } from '../../../base/ui/platform.ts';
import { HotkeyInput } from '../../../hotkeys/ui/HotkeyInput.tsx';
import { formatHotkeyLabel, isGlobeLikeHotkey } from '../../../hotkeys/ui/hotkeys.ts';
import { Cell } from '../../../kit/ui/Cell.tsx';
import { pressable } from '../../../kit/ui/pressable.ts';

/** So long the row shows that a hotkey was refused. */
const REFUSAL_MS = 220;

export interface HotkeyRowProps {
  /** Null until it is known, and where no key of ours is heard. */
  dictationKey: string | null;
  /** Registers the hotkey; false means that it was refused. */
  onHotkeyChange: (hotkey: string) => Promise<boolean>;
  /** The system does something of its own at the Fn key. */
  onFnConflictWarning: () => void;
  /** One is being registered. */
  hotkeyDisabled?: boolean;
  /** Why people can't have a hotkey. */
  validateHotkey: (hotkey: string) => string | null | undefined;
}

/** On other keyboards than a Mac's, the key has this name too. */
export const formatHotkeyCellLabel = (hotkey: string | null): string | null =>
  hotkey === null ? null : formatHotkeyLabel(hotkey).replace(/^Globe\/Fn$/, 'Fn');

/** Shows the hotkey; a press has the next keys be the new one. */
export function HotkeyRow({
  dictationKey,
  onHotkeyChange,
  onFnConflictWarning,
  hotkeyDisabled = false,
  validateHotkey,
}: HotkeyRowProps) {
  const row = useRef<HTMLElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  const [refusals, setRefusals] = useState(0);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closing.current), []);

  function close() {
    closing.current = undefined;
    setIsOpen(false);
  }

  function refuse() {
    clearTimeout(closing.current);
    setRefusals(refusals + 1);
    closing.current = setTimeout(close, REFUSAL_MS);
  }

  async function change(hotkey: string): Promise<boolean> {
    if (isGlobeLikeHotkey(hotkey)) {
      const isFree = await globalThis.bridge?.isFnHotkeyAvailable().catch(() => false);
      if (isFree === false) onFnConflictWarning();
    }
    const isRegistered = await onHotkeyChange(hotkey);
    if (isRegistered) close();
    else refuse();
    return isRegistered;
  }

  const prompt = getPlatform() === 'win32' ? 'Нажмите клавиши · Fn недоступна' : 'Нажмите клавиши';
  return (
    <>
      <Cell
        ref={row}
        end={
          // Made anew by every refusal, which it shows once.
          <Cell.Part key={refusals} type="Picker" className={refusals > 0 ? 'refused' : undefined}>
            {isOpen ? prompt : formatHotkeyCellLabel(dictationKey)}
          </Cell.Part>
        }
        {...(hotkeyDisabled ? { 'aria-disabled': true, tabIndex: -1 } : pressable(() => setIsOpen(true)))}
      >
        <Cell.Text title="Хоткей" />
      </Cell>
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only watches the field
        <div className="unseen" onBlur={({ relatedTarget }) => relatedTarget ?? row.current?.focus()}>
          <HotkeyInput
            value={dictationKey ?? ''}
            variant="zovududeSettings"
            autoFocus
            disabled={hotkeyDisabled}
            validate={validateHotkey}
            onChange={change}
            onInvalid={refuse}
            onBlur={() => void (closing.current ?? close())}
          />
        </div>
      )}
    </>
  );
}
