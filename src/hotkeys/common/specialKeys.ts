export type Hotkey = string | null | undefined;

/** The Globe key of a Mac keyboard, alone. */
export const isGlobeLikeHotkey = (hotkey: Hotkey) => hotkey === 'GLOBE' || hotkey === 'Fn';

export const isMouseButtonHotkey = (hotkey: Hotkey) => /^MouseButton[45]$/i.test(hotkey ?? '');
