import type { TFunction } from 'i18next';

/** How a grant is kept in the local storage. */
export const asFlag = { serialize: String, deserialize: (text: string) => text === 'true' };

/** Somebody went past macOS's accessibility step without granting it. */
const ACCESSIBILITY_SKIPPED_KEY = 'accessibilitySkipped';

export const isAccessibilitySkipped = (): boolean =>
  globalThis.window?.localStorage.getItem(ACCESSIBILITY_SKIPPED_KEY) === 'true';

/** Whether a dictation can work. Only macOS asks before it lets an application paste into others. */
export const areRequiredPermissionsMet = (
  microphone: boolean,
  platform: string,
  accessibility: boolean | null = true,
): boolean => microphone && (platform !== 'darwin' || accessibility === true);

/** Why the microphone couldn't be opened, with where to change that. */
export function describeMicError(error: unknown, t: TFunction): string {
  if (typeof error !== 'object' || error === null) return t('hooks.permissions.micErrors.accessFailed');
  const { name, message = '' } = error as Partial<Error>;
  const { settingsPath, privacyPath } = settingsPaths(t);
  switch (name) {
    case 'NotFoundError':
    case 'OverconstrainedError': // WebKit's, when there is none
      return t('hooks.permissions.micErrors.noMicrophones', { settingsPath });
    case 'NotAllowedError':
    case 'SecurityError':
      return t('hooks.permissions.micErrors.permissionDenied', { privacyPath });
    case 'NotReadableError':
    case 'AbortError':
      return t('hooks.permissions.micErrors.couldNotStart', { settingsPath });
  }
  if (/no audio input|not available/i.test(message)) {
    return t('hooks.permissions.micErrors.noActiveInput', { settingsPath });
  }
  return t('hooks.permissions.micErrors.unknown', {
    error: message || t('hooks.permissions.micErrors.unknownFallback'),
  });
}

function settingsPaths(t: TFunction) {
  const agent = navigator.userAgent?.toLowerCase() ?? '';
  if (agent.includes('win')) {
    const path = t('hooks.permissions.paths.windowsMicrophone');
    return { settingsPath: path, privacyPath: path };
  }
  return agent.includes('linux')
    ? {
        settingsPath: t('hooks.permissions.paths.linuxSound'),
        privacyPath: t('hooks.permissions.paths.linuxPrivacy'),
      }
    : {
        settingsPath: t('hooks.permissions.paths.defaultSound'),
        privacyPath: t('hooks.permissions.paths.defaultPrivacy'),
      };
}
