/*
 * Hands each window request from a page to the dictation panel, the control panel or the drag
 * manager, and keeps no state itself. The control panel may have no window yet, and then
 * minimizing, maximizing and closing do nothing.
 */
import type { Handlers } from '../bridge/channels.ts';
import type { Sender } from '../shell/contract.ts';
import type { windowChannels } from './common/windowChannels.ts';
import type { WindowManager } from './windowManager.ts';

/** What pages may do with the windows: with the two main ones, whichever asks, but each drags its own. */
export const windowRequests = ({
  dictationPanel,
  controlPanel,
  dragManager,
}: WindowManager): Handlers<typeof windowChannels, Sender> => ({
  showDictationPanel: () => dictationPanel.showDictationPanel(),
  hideDictationPanel: () => dictationPanel.hideDictationPanel(),
  hideWindow: () => dictationPanel.hideDictationPanel(),
  resizeMainWindow: (sizeKey) => dictationPanel.resizeMainWindow(sizeKey),
  setMainWindowInteractivity(interactive) {
    // Types don't bind what a page really sends, so a missing value counts as false here and any
    // truthy one as true.
    dictationPanel.setMainWindowInteractivity(Boolean(interactive));
    return { success: true };
  },

  windowMinimize: () => controlPanel.window?.minimize(),
  windowMaximize() {
    // Without a window the condition is undefined, so the other branch runs, and its own `?.`
    // makes it do nothing.
    if (controlPanel.window?.isMaximized()) controlPanel.window.unmaximize();
    else controlPanel.window?.maximize();
  },
  windowClose: () => controlPanel.window?.close(),
  windowIsMaximized: () => controlPanel.window?.isMaximized() ?? false,
  resizeControlPanelToContent: (height, width, isNewView) =>
    controlPanel.resizeControlPanelToContent(height, width, isNewView),

  startWindowDrag: ({ window }) => dragManager.startWindowDrag(window),
  stopWindowDrag: () => dragManager.stopWindowDrag(),
});
