import { event, eventFirst, notice, type PageSide, request, signal } from '../../bridge/channels.ts';

interface HotkeySuccess {
  success: true;
  hotkey: string;
}
export interface HotkeyRefusal {
  success: false;
  /** Can be shown as it is. */
  error: string;
  reason?:
    | 'unsupported_fn_key'
    | 'slot_conflict'
    | 'already_registered'
    | 'os_reserved'
    | 'registration_failed';
  /** Up to three hotkeys to try instead. */
  suggestions?: string[];
  conflictSlot?: string;
}
export type HotkeyRegistrationResult = HotkeySuccess | HotkeyRefusal;

/** The message can be shown as it is. */
export interface HotkeyUpdateResult {
  success: boolean;
  message: string;
  reason?: 'slot_conflict';
  suggestions?: string[];
}

export interface ListeningModeResult {
  success: boolean;
  /** False when a key listener that has to catch the keys couldn't start. */
  nativeReady?: boolean;
  /** The mode was as asked already. */
  skipped?: true;
  error?: string;
}

interface HotkeyModeInfo {
  isUsingGnome: boolean;
  isUsingHyprland: boolean;
  isUsingKDE: boolean;
  /** The desktop itself holds the hotkey. */
  isUsingNativeShortcut: boolean;
  supportsPushToTalk: boolean;
}

/** By the names of the texts that tell people of it. */
export type HotkeyProblem = 'noPermission' | 'noKeyRepeat' | 'notHeard' | 'noListener' | 'taken';

/** The one source for whatever tells people which key to press. */
export interface HotkeyStatus {
  /** The one that is registered; null where none could be, and where a shortcut of the desktop calls us instead. */
  hotkey: string | null;
  /** Why it doesn't work, if it doesn't. */
  problem?: HotkeyProblem;
  /** What a shortcut of the desktop can run in its place. */
  command?: string;
}

export const hotkeyChannels = {
  /** Registers another dictation hotkey and saves it; after a refusal the old one still works. */
  updateHotkey: request<(hotkey: string) => HotkeyUpdateResult>('update-hotkey', 1),
  /** A page has another hotkey in its settings. The one that works is what `updateHotkey` registered. */
  notifyHotkeyChanged: notice<(hotkey: string) => void>('hotkey-changed', 1),
  notifyActivationModeChanged: notice<(mode: string) => void>('activation-mode-changed', 1),
  /** While a page catches a new hotkey, none is registered. The new one comes with the end. */
  setHotkeyListeningMode: request<(enabled: boolean, newHotkey?: string | null) => ListeningModeResult>(
    'set-hotkey-listening-mode',
    2,
  ),
  getHotkeyModeInfo: request<() => HotkeyModeInfo>('get-hotkey-mode-info'),
  /** The hotkey that works now; the saved one may be held by another program. */
  getActiveDictationKey: request<() => string | null>('get-active-dictation-key'),
  /** Null until it is known. */
  getHotkeyStatus: request<() => HotkeyStatus | null>('get-hotkey-status'),
  onHotkeyStatus: event<HotkeyStatus>('hotkey-status'),
  getEffectiveDefaultHotkey: request<() => string | null>('get-effective-default-hotkey'),
  isFnHotkeyAvailable: request<() => boolean>('is-fn-hotkey-available'),

  /** A key that cancels the recording, held only as long as there is one. */
  registerCancelHotkey: request<(key: string) => HotkeyRegistrationResult>('register-cancel-hotkey', 1),
  unregisterCancelHotkey: request<() => { success: true }>('unregister-cancel-hotkey'),
  onCancelHotkeyPressed: signal('cancel-hotkey-pressed'),

  /** The hotkey is down. Should this become a dictation, all counts that is said from now on. */
  onOpenMicrophone: signal('open-microphone'),
  /** It was released too soon, or belongs to another program's shortcut. */
  onCloseMicrophone: signal('close-microphone'),
  onToggleDictation: signal('toggle-dictation'),
  onStartDictation: signal('start-dictation'),
  onStopDictation: signal('stop-dictation'),
  /** Comes before a stop that GNOME tells of half a second late: nobody may miss a text. */
  onHotkeyTouched: signal('hotkey-touched'),
  /** For a page that comes in place of one that died: the start may have been told to nobody. */
  isHeldToDictate: request<() => boolean>('is-held-to-dictate'),

  onDictationKeyActive: event<string>('dictation-key-active'),
  onHotkeyFallbackUsed: event<{ original: string; fallback: string }>('hotkey-fallback-used'),
  onHotkeyRegistrationFailed: event<{ hotkey: string; error: string; suggestions: string[] }>(
    'hotkey-registration-failed',
  ),
  onSettingUpdated: event<{ key: string; value: unknown }>('setting-updated'),
  onLinuxPttPermissionDenied: signal('linux-ptt-permission-denied'),
  onWindowsPushToTalkUnavailable: eventFirst<{ reason: 'error' | 'binary_not_found'; message: string }>(
    'windows-ptt-unavailable',
  ),
  /** Windows gives some keys to no page; there the key listener catches the new hotkey. */
  onWindowsHotkeyCaptured: event<string>('windows-hotkey-captured'),
  onWindowsHotkeyCaptureCancelled: signal('windows-hotkey-capture-cancelled'),
  /** Only macOS tells of this key, and never the page itself. */
  onGlobeKeyPressed: signal('globe-key-pressed'),
  onGlobeKeyReleased: signal('globe-key-released'),
  onAccessibilityMissing: signal('accessibility-missing'),
};

declare global {
  interface Bridge extends PageSide<typeof hotkeyChannels> {}
}
