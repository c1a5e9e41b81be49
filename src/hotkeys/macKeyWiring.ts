/*
 * Turns the events of the macOS key listener into dictation, and tells people when the permission
 * or the Globe key listener fails. followMacKeys asks for the current hotkey at each key event, so
 * a changed hotkey needs no new wiring. By activation mode, a press toggles dictation or goes to
 * the shared pushToTalk, which the releases then end. A hold may end by several ways: its own key,
 * a modifier of its combination, or the end of the listener.
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { EnvironmentManager } from '../base/environmentManager.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { sendEvent } from '../bridge/sendEvent.ts';
import type { Shell, ShellMac } from '../shell/contract.ts';
import type { ControlPanel } from '../windows/controlPanel.ts';
import { hotkeyChannels } from './common/hotkeyChannels.ts';
import type { DictationCommands } from './dictationCommands.ts';
import {
  getMacRequiredModifiers,
  isGlobeLikeHotkey,
  isModifierOnlyHotkey,
  isMouseButtonHotkey,
} from './hotkeyKinds.ts';
import type { HotkeyManager } from './hotkeyManager.ts';
import type { GlobeKeyManager } from './listeners/globeKeyManager.ts';

/** These keys bounce. */
const POST_STOP_COOLDOWN_MS = 100;

/**
 * From the name of a right-hand key to that of the modifier it acts as, so that letting go of
 * RightShift also ends a hold of Control+Shift+Space.
 */
const rightModToBase: Record<string, string> = {
  RightCommand: 'command',
  RightOption: 'option',
  RightControl: 'control',
  RightShift: 'shift',
};

interface World {
  controlPanel: Pick<ControlPanel, 'window'>;
  settings: Pick<EnvironmentManager, 'getActivationMode'>;
  hotkeyManager: HotkeyManager;
  commands: DictationCommands;
}

/** Without this right macOS lets nobody hear keys or paste; the control panel shows where to give it. */
export function checkAndNotifyAccessibility(
  mac: Pick<ShellMac, 'isAccessibilityTrusted'>,
  controlPanel: World['controlPanel'],
): void {
  if (mac.isAccessibilityTrusted(false)) return;
  debugLogger.warn('No accessibility permission', undefined, 'hotkey');
  sendEvent(controlPanel.window, hotkeyChannels.onAccessibilityMissing);
}

/** The other hotkeys go on working. */
export function sayWhyGlobeKeyIsDead({ app, dialogs }: Pick<Shell, 'app' | 'dialogs'>, error: Error): void {
  const hint = app.isPackaged
    ? 'startup.globeHotkey.details.reinstallHint'
    : 'startup.globeHotkey.details.devHint';
  // An error without a message would leave the first paragraph empty, so a general text takes its
  // place.
  const details = [
    error.message || i18nMain.t('startup.globeHotkey.details.unknown'),
    i18nMain.t('startup.globeHotkey.details.fallback'),
    i18nMain.t(hint),
  ];
  void dialogs.showMessage({
    kind: 'warning',
    title: i18nMain.t('startup.globeHotkey.title'),
    message: i18nMain.t('startup.globeHotkey.message'),
    detail: details.join('\n\n'),
  });
}

/** Dictation by the Globe key, a right-hand modifier, a mouse button, or modifiers that are held together. */
export function followMacKeys(
  listener: Pick<GlobeKeyManager, 'on' | 'setSuppressedMouseButtons'>,
  { controlPanel, settings, hotkeyManager, commands }: World,
): void {
  const { pushToTalk } = commands;
  const isHotkey = (name: string) => name === hotkeyManager.getCurrentHotkey();
  // The Globe key passes 0 and starts at once. Without `minHold`, pushToTalk's own hold time
  // applies, which keeps a short touch of a right-hand modifier from starting dictation.
  const down = (minHold?: number) => {
    if (commands.isListeningMode) return;
    // Comes before either way of starting, so that the target belongs to this press and not to an
    // earlier one.
    commands.onPress();
    if (settings.getActivationMode() === 'tap') commands.run('toggle');
    else pushToTalk.press({ minHold, cooldown: POST_STOP_COOLDOWN_MS });
  };
  // Ends a combination as soon as one of the modifiers it needs goes up. For Control+Shift+Space
  // that is control or shift, while option changes nothing. Hotkeys without a '+' are left to the
  // handlers of their own key.
  const endCombinationWith = (modifier = '') => {
    const hotkey = hotkeyManager.getCurrentHotkey();
    if (hotkey?.includes('+') && getMacRequiredModifiers(hotkey).has(modifier)) pushToTalk.release();
  };

  listener.on('globe-down', () => {
    // Sent whatever the hotkey is, because the page that catches a new hotkey learns of the Globe
    // key this way.
    sendEvent(controlPanel.window, hotkeyChannels.onGlobeKeyPressed);
    if (isGlobeLikeHotkey(hotkeyManager.getCurrentHotkey())) down(0);
  });
  listener.on('globe-up', () => {
    sendEvent(controlPanel.window, hotkeyChannels.onGlobeKeyReleased);
    if (isGlobeLikeHotkey(hotkeyManager.getCurrentHotkey())) pushToTalk.release();
    // The key may also be part of a longer hotkey, whose hold ends with it.
    endCombinationWith('fn');
  });

  listener.on('right-modifier-down', (name) => isHotkey(name) && down());
  listener.on('right-modifier-up', (name) => {
    if (isHotkey(name)) pushToTalk.release();
    endCombinationWith(rightModToBase[name]);
  });
  listener.on('modifier-up', endCombinationWith);
  listener.on('modifiers-changed', (held) => {
    const hotkey = hotkeyManager.getCurrentHotkey();
    if (!hotkey || !isModifierOnlyHotkey(hotkey) || commands.isListeningMode) return;
    const required = getMacRequiredModifiers(hotkey);
    // A lone modifier is followed by the right-modifier events above; handling it here as well
    // would count it twice.
    if (required.size < 2) return;
    // The held modifiers must be exactly those required. With Control+Alt, control and option are
    // complete, but adding shift makes three instead of two and ends the hold.
    const isComplete = held.length === required.size && held.every((name) => required.has(name));
    // The activation mode isn't asked for here: modifiers held together work as a hold in tap
    // mode, too.
    if (isComplete) commands.holdOnMac();
    else pushToTalk.release();
  });

  // A listener that has ended can tell of no release, so a hold would otherwise go on.
  listener.on('ended', () => pushToTalk.release());

  listener.on('mouse-button-down', (button) => isHotkey(button) && down());
  listener.on('mouse-button-up', (button) => isHotkey(button) && pushToTalk.release());
  const suppress = (hotkey: string | null) => {
    // No current hotkey, as during a suspension, frees the agent's button as well. Otherwise both
    // are looked at, and the filter keeps the mouse buttons.
    const hotkeys = hotkey ? [hotkey, hotkeyManager.getSlotHotkey('agent')] : [];
    listener.setSuppressedMouseButtons(hotkeys.filter((name): name is string => isMouseButtonHotkey(name)));
  };
  // The event tells of later changes only, so the present hotkey is applied once by hand.
  suppress(hotkeyManager.getCurrentHotkey());
  hotkeyManager.on('hotkey-changed', suppress);
}
