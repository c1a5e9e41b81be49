import { useCallback, useEffect, useState } from 'react';
import { logger } from '../../../base/ui/logger.ts';
import { getPlatform } from '../../../base/ui/platform.ts';
import { useLocalStorage } from '../../../kit/ui/useLocalStorage.ts';
import type { PasteToolsResult } from '../../../output/common/outputChannels.ts';
import { asFlag } from './permissions.ts';
import { reportAccessibility, reportPasteTools } from './permissionTelemetry.ts';

/** People allow it in another program, which doesn't tell. */
const POLL_MS = 2000;

/** Whether texts can be pasted into other applications: macOS has to allow it, the others need a tool. */
export function usePastePermission(openAccessibilitySettings: () => Promise<void>) {
  const platform = getPlatform();
  const isMac = platform === 'darwin';
  const [isGranted, setIsGranted] = useLocalStorage('accessibilityPermissionGranted', false, asFlag);
  const [tools, setTools] = useState<PasteToolsResult | null>(null);
  const [isChecking, setIsChecking] = useState(false);

  const checkTools = useCallback(async () => {
    setIsChecking(true);
    try {
      const report = (await globalThis.bridge?.checkPasteTools()) ?? null;
      if (!report) return null;
      setTools(report);
      reportPasteTools(report);
      const { platform, available } = report;
      if (platform === 'win32' || (platform === 'linux' && available)) setIsGranted(true);
      return report;
    } catch (error) {
      void logger.error('Failed to check paste tools:', { error }, 'permissions');
      return null;
    } finally {
      setIsChecking(false);
    }
  }, [setIsGranted]);
  useEffect(() => void checkTools(), [checkTools]);

  async function request() {
    if (!isMac) {
      // Nobody has to allow it. Without a tool, texts wait on the clipboard.
      if (platform === 'linux') await checkTools();
      return setIsGranted(true);
    }
    const isTrusted = await globalThis.bridge?.promptAccessibilityPermission().catch(() => null);
    if (isTrusted) return setIsGranted(true);
    // null: the question failed, and nothing is known.
    if (isTrusted !== null) await openAccessibilitySettings();
  }

  useEffect(() => {
    // Updates and resets of the system take away what was granted.
    if (isMac) globalThis.bridge?.checkAccessibilityPermission(true).then(setIsGranted, () => {});
  }, [isMac, setIsGranted]);

  useEffect(() => {
    if (!isMac || isGranted) return;
    const ask = () =>
      globalThis.bridge?.checkAccessibilityPermission(true).then(
        (isTrusted) => isTrusted && setIsGranted(true),
        () => {},
      );
    const polling = setInterval(ask, POLL_MS);
    return () => clearInterval(polling);
  }, [isMac, isGranted, setIsGranted]);

  useEffect(() => {
    if (isGranted) reportAccessibility(platform);
  }, [platform, isGranted]);

  return {
    accessibilityPermissionGranted: isGranted,
    setAccessibilityPermissionGranted: setIsGranted,
    pasteToolsInfo: tools,
    isCheckingPasteTools: isChecking,
    requestAccessibilityPermission: request,
    checkPasteToolsAvailability: checkTools,
  };
}
