import type { FindHelper, MediaControl, Run } from './mediaControl.ts';

/** Our helper knows whether something plays. The key, which does without it, starts as well as it stops. */
export function macMedia(run: Run, findHelper: FindHelper): MediaControl {
  const pressKey = async () =>
    (await run('osascript', '-e', 'tell application "System Events" to key code 100')).succeeded;

  return {
    async pause() {
      const helper = findHelper('macos-media-remote');
      if (helper) {
        const { succeeded, printed } = await run(helper, '--pause');
        if (succeeded) return async () => (await run(helper, '--play')).succeeded || pressKey();
        if (printed === 'NOT_PLAYING') return undefined;
      }
      return (await pressKey()) ? pressKey : undefined;
    },
    toggle: pressKey,
  };
}
