import { setTimeout as pause } from 'node:timers/promises';
import type { Desktop } from './desktop.ts';
import { output } from './programs.ts';

/** Lets the desktop's person allow us to paste: GNOME, and KDE from Plasma 6 on, ask them as soon as we want to. */
export async function allowPasting(desktop: Desktop, ask: () => Promise<unknown>): Promise<void> {
  const call = (service: string, method: string, ...args: string[]) => {
    const path = `/${service.replaceAll('.', '/')}`;
    return output(
      'gdbus',
      ['call', '--session', '-d', service, '-o', path, '-m', method, ...args],
      desktop.env,
    );
  };
  if (desktop.env.XDG_CURRENT_DESKTOP === 'KDE') {
    const store = 'org.freedesktop.impl.portal.PermissionStore';
    // Newer portals know us by our desktop entry, older ones by no name.
    for (const program of ['halvora', '']) {
      await call(
        store,
        `${store}.SetPermission`,
        'kde-authorized',
        'true',
        'remote-desktop',
        program,
        "['yes']",
      );
    }
    await ask();
    return;
  }

  const asked = ask();
  const findButton = async () => {
    const script = `(window => {
      const { x, y, width } = window.get_frame_rect();
      return /^remote desktop$/i.test(window.title) ? [x + width - 47, y + 23] : null;
    })(global.display.focus_window)`;
    const answer = await call('org.gnome.Shell', 'org.gnome.Shell.Eval', script);
    return /\[(\d+),(\d+)\]/.exec(answer)?.slice(1).map(Number);
  };
  let button = await findButton();
  for (; !button; button = await findButton()) await pause(100);
  // The switch has the keyboard, or is the next to get it. Until it is on, the button does nothing.
  for (const key of ['space', 'Tab', 'space']) {
    await desktop.keys.tap(key);
    await pause(300);
    await desktop.mouse.move(button[0] as number, button[1] as number);
    await desktop.mouse.click();
    await pause(300);
    if (!(await findButton())) break;
  }
  await asked;
}
