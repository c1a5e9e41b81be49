import { clamp } from '../base/common/clamp.ts';
import type { Display, Rectangle, Size } from '../shell/contract.ts';
import {
  DICTATION_PILL_WINDOW,
  NOTIFICATION_SIZE,
  TRANSCRIPTION_PREVIEW_SIZE_LIMITS,
} from './windowConfig.ts';

const MAIN_WINDOW_BOTTOM_OFFSET = 115;
const NOTIFICATION_MARGIN = 16;
const PREVIEW_GAP = 8;
const CONTROL_PANEL_MARGIN = 48;
const CONTROL_PANEL_MIN_SIZE: Size = { width: 320, height: 360 };
/** About as much as all its settings need. */
const CONTROL_PANEL_FULL_HEIGHT = 690;

/** Moves a rectangle into the area; one that is larger keeps to the area's left and top edges. */
export const moveInto = (area: Rectangle, { x, y, width, height }: Rectangle): Rectangle => ({
  x: clamp(x, area.x, area.x + area.width - width),
  y: clamp(y, area.y, area.y + area.height - height),
  width,
  height,
});

export const centreOf = ({ x, y, width, height }: Rectangle) => ({ x: x + width / 2, y: y + height / 2 });

/** Against the edge of the whole screen, docks and panels included. */
export function getMainWindowPosition(
  { bounds }: Pick<Display, 'bounds'>,
  { width, height }: Size = DICTATION_PILL_WINDOW,
  placement: 'top' | 'bottom' = 'bottom',
): Rectangle {
  const x = Math.round(bounds.x + (bounds.width - width) / 2);
  const lowest = bounds.y + bounds.height - height;
  return {
    x: clamp(x, bounds.x, bounds.x + bounds.width - width),
    y:
      placement === 'top'
        ? bounds.y + MAIN_WINDOW_BOTTOM_OFFSET
        : Math.max(bounds.y, lowest - MAIN_WINDOW_BOTTOM_OFFSET),
    width,
    height,
  };
}

/** In the upper right corner. */
export function getNotificationPosition({ workArea }: Pick<Display, 'workArea'>): Rectangle {
  const { width, height } = NOTIFICATION_SIZE;
  return {
    x: Math.max(0, workArea.x + workArea.width - width - NOTIFICATION_MARGIN),
    y: Math.max(0, workArea.y + NOTIFICATION_MARGIN),
    width,
    height,
  };
}

/** Above the dictation panel. */
export function getTranscriptionPreviewPosition(
  { workArea }: Pick<Display, 'workArea'>,
  panel: Rectangle,
  size: Partial<Size> = {},
): Rectangle {
  const width = size.width || TRANSCRIPTION_PREVIEW_SIZE_LIMITS.defaultWidth;
  const height = size.height || TRANSCRIPTION_PREVIEW_SIZE_LIMITS.defaultHeight;
  const x = Math.round(panel.x + (panel.width - width) / 2);
  return moveInto(workArea, { x, y: panel.y - height - PREVIEW_GAP, width, height });
}

/** Where the control panel's upper edge stays, whatever it shows: at its highest, it is in the middle. */
export const getControlPanelTop = ({ workArea }: Pick<Display, 'workArea'>): number =>
  Math.round(workArea.y + Math.max(CONTROL_PANEL_MARGIN, workArea.height - CONTROL_PANEL_FULL_HEIGHT) / 2);

/**
 * The control panel's bounds for content of this size; undefined when the height is none. It grows downwards, and no
 * further than the screen: what the pointer is on stays there. Only for another view it may move. A page that gives no
 * width wants only the height to follow, down to a decent minimum.
 */
export function fitControlPanel(
  current: Rectangle,
  workArea: Rectangle,
  contentHeight: number,
  contentWidth?: number,
  isNewView = false,
): { bounds: Rectangle; minimum: Size } | undefined {
  const wanted = Math.ceil(contentHeight);
  if (!Number.isFinite(wanted) || wanted <= 0) return undefined;

  const minimum = {
    width: CONTROL_PANEL_MIN_SIZE.width,
    height: contentWidth === undefined ? CONTROL_PANEL_MIN_SIZE.height : 1,
  };
  const within = (value: number, least: number, available: number) =>
    clamp(value, least, Math.max(least, available - CONTROL_PANEL_MARGIN));
  const room = isNewView ? Infinity : workArea.y + workArea.height - current.y;
  const height = Math.min(within(wanted, minimum.height, workArea.height), Math.max(room, current.height));
  const wantedWidth = Math.ceil(contentWidth ?? current.width);
  const width =
    Number.isFinite(wantedWidth) && wantedWidth > 0
      ? within(wantedWidth, minimum.width, workArea.width)
      : current.width;

  // A page measures again after each resize: a pixel of rounding must not set the window creeping. One that lacks
  // gives the page a scroll bar.
  if ([current.height - height, current.width - width].every((spare) => spare === 0 || spare === 1)) {
    return { bounds: current, minimum };
  }
  const x = Math.round(centreOf(current).x - width / 2);
  const moved = moveInto(workArea, { x, y: current.y, width, height });
  return { bounds: isNewView ? moved : { ...moved, y: current.y }, minimum };
}
