import { useCallback, useEffect, useRef, useState } from 'react';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { DEFAULT_SYSTEM_AUDIO_ACCESS, type SystemAudioAccessResult } from '../common/systemAudioAccess.ts';
import { canManageSystemAudioInApp } from './systemAudioAccess.ts';

/** Before the first answer nobody knows. */
const NOTHING_KNOWN: SystemAudioAccessResult = { ...DEFAULT_SYSTEM_AUDIO_ACCESS, status: 'unknown' };

/** Whether and how this machine lets a meeting's other side be heard, and how to ask for it. */
export function useSystemAudioPermission() {
  const isMacOS = getCachedPlatform() === 'darwin';
  const [access, setAccess] = useState<SystemAudioAccessResult>();
  const [isChecking, setIsChecking] = useState(false);
  const underWay = useRef<Promise<SystemAudioAccessResult | undefined>>(undefined);

  /** One at a time: it may take the desktop seconds to answer. */
  const check = useCallback(() => {
    const ask = async () => {
      setIsChecking(true);
      try {
        const answer = (await globalThis.bridge?.checkSystemAudioAccess()) ?? DEFAULT_SYSTEM_AUDIO_ACCESS;
        setAccess(answer);
        return answer;
      } catch {
        return undefined; // what was known holds
      } finally {
        underWay.current = undefined;
        setIsChecking(false);
      }
    };
    underWay.current ??= ask();
    return underWay.current;
  }, []);

  useEffect(() => {
    void check();
    if (!isMacOS) return;
    // The person may come from the system's settings.
    const checkAgain = () => void check();
    window.addEventListener('focus', checkAgain);
    return () => window.removeEventListener('focus', checkAgain);
  }, [check, isMacOS]);

  async function request(): Promise<boolean> {
    const known = access ?? (await check()) ?? DEFAULT_SYSTEM_AUDIO_ACCESS;
    setAccess(known);
    if (!canManageSystemAudioInApp(known)) return known.granted;
    setIsChecking(true);
    try {
      const answer = (await globalThis.bridge?.requestSystemAudioAccess()) ?? known;
      setAccess(answer);
      return answer.granted;
    } catch {
      return false;
    } finally {
      setIsChecking(false);
    }
  }

  return {
    ...(access ?? NOTHING_KNOWN),
    isChecking,
    isMacOS,
    check,
    request,
    openSettings: async () => void (await globalThis.bridge?.openSystemAudioSettings()),
  };
}
