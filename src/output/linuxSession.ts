/**
 * Derives the kind of desktop session from environment variables alone, anew at each call and
 * without keeping state. Wayland is settled first and every desktop flag depends on it, so a
 * caller that sees isKde or isWlroots needn't ask for isWayland as well.
 */
export interface LinuxSessionInfo {
  isWayland: boolean;
  xwaylandAvailable: boolean;
  desktopEnv: string;
  isGnome: boolean;
  isKde: boolean;
  isPlasma6: boolean;
  isWlroots: boolean;
  isHyprland: boolean;
}

const WLROOTS_DESKTOPS = ['sway', 'hyprland', 'wayfire', 'river', 'dwl', 'labwc', 'cage'];

/** The desktop flags say what a Wayland session needs; under X11 all of them are false. */
export function getLinuxSessionInfo(env: NodeJS.ProcessEnv = process.env): LinuxSessionInfo {
  const isWayland = env.XDG_SESSION_TYPE?.toLowerCase() === 'wayland' || Boolean(env.WAYLAND_DISPLAY);
  // "ubuntu:GNOME" and "gnome" become "ubuntu:gnome:gnome", so one search covers all three
  // variables.
  const desktopEnv = [env.XDG_CURRENT_DESKTOP, env.XDG_SESSION_DESKTOP, env.DESKTOP_SESSION]
    .filter(Boolean)
    .join(':')
    .toLowerCase();
  const isGnome = isWayland && desktopEnv.includes('gnome');
  const isKde = isWayland && desktopEnv.includes('kde');
  const isHyprland = isWayland && Boolean(env.HYPRLAND_INSTANCE_SIGNATURE);
  return {
    isWayland,
    xwaylandAvailable: isWayland && Boolean(env.DISPLAY),
    desktopEnv,
    isGnome,
    isKde,
    isPlasma6: isKde && Number(env.KDE_SESSION_VERSION) >= 6,
    isWlroots:
      isHyprland ||
      (isWayland && (Boolean(env.SWAYSOCK) || WLROOTS_DESKTOPS.some((name) => desktopEnv.includes(name)))),
    isHyprland,
  };
}
