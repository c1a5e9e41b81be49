/*
 * Clips an element to its smooth outline and keeps the overlays with its borders and shadows in
 * step. Both `update` and a new measurement end in `#sync`, which lays the given effects over
 * those taken from CSS, creates overlays once they are needed and redraws when its inputs have
 * changed. Observation starts in the constructor, so `detach` has to be called to stop it, remove
 * the overlays and put back the inline styles.
 */
import type { RefObject } from 'react';
import type { SmoothCornersConfig } from './corners.ts';
import { type ExtractedEffects, extractCssEffects } from './cssEffects.ts';
import type { SmoothCornersEffects, SmoothShadow } from './effects.ts';
import { type Measurement, observeElementSize, requestElementMeasure } from './elementSize.ts';
import { createStyleHold, measureBorderBox } from './overlayPosition.ts';
import { createEffectsOverlay, createShadowOverlay } from './overlays.ts';
import { smoothCornersClipPath } from './smoothPath.ts';

export interface SmoothCornersOptions {
  /** Where borders and shadows are drawn; else in the element's parent. */
  wrapperRef?: RefObject<HTMLElement | null>;
  /** Drawn besides the element's own, and in place of the same there. */
  effects?: SmoothCornersEffects;
  /** Whether the element's own border and shadow are drawn along the smooth outline; by default they are. */
  autoEffects?: boolean;
  /** Somebody else draws the drop shadow. */
  skipShadowHandle?: boolean;
  onExtractedShadow?: (shadow: SmoothCornersEffects['shadow']) => void;
  /** The ordinary corners that the element has until it gets these. */
  fallbackBorderRadius?: string;
}

/**
 * Stands in when the effects no longer hold a shadow: its zero opacity makes an existing overlay
 * hide what it showed before.
 */
const NO_SHADOW: SmoothShadow = { offsetX: 0, offsetY: 0, blur: 0, spread: 0, color: '#000', opacity: 0 };

/** So that overlays are placed by it. */
const makeRelative = createStyleHold('position', 'relative', (anchor) =>
  ['static', ''].includes(getComputedStyle(anchor).position),
);

/** An element from the moment that it is clipped until it is as it was. */
export class SmoothElement {
  readonly #element: HTMLElement;
  readonly #clipPathBefore: string;
  /** What ends with it, first things first. */
  readonly #ends: (() => void)[];
  #corners: SmoothCornersConfig = { radius: 0 };
  #options: SmoothCornersOptions = {};
  #readsCss?: boolean;
  #extracted?: ExtractedEffects;
  #anchor?: HTMLElement | null;
  #effectsOverlay?: ReturnType<typeof createEffectsOverlay>;
  #shadowOverlay?: ReturnType<typeof createShadowOverlay>;
  #lostRadius = '';
  /** What is drawn, as text. */
  #drawn = '';

  constructor(element: HTMLElement) {
    this.#element = element;
    this.#clipPathBefore = element.style.clipPath;
    Object.assign(element.dataset, { slot: 'smooth-corners', state: 'pending' });
    this.#ends = [observeElementSize(element, (measurement) => this.#sync(measurement))];
  }

  update(corners: SmoothCornersConfig, options: SmoothCornersOptions): void {
    this.#corners = corners;
    this.#options = options;
    this.#readCss(options.autoEffects ?? true);
    this.#sync();
  }

  #readCss(reads: boolean): void {
    // Undefined at first, so the first update gets past this; later ones do so when the switch
    // changes.
    if (this.#readsCss === reads) return;
    this.#readsCss = reads;
    this.#extracted?.restore();
    this.#extracted = reads ? extractCssEffects(this.#element) : undefined;
    this.#options.onExtractedShadow?.(this.#extracted?.effects.shadow);
  }

  #sync(measurement?: Measurement): void {
    const element = this.#element;
    const { effects: given = {}, fallbackBorderRadius, skipShadowHandle } = this.#options;
    // Empty entries are dropped, since an undefined `shadow` spread over the extracted one would
    // wipe it out.
    const wanted = Object.entries(given).filter(([, effect]) => effect);
    const effects: SmoothCornersEffects = { ...this.#extracted?.effects, ...Object.fromEntries(wanted) };
    // Comes before the measuring, because a relative anchor can become the element's offset parent
    // and so change `offsetLeft` and `offsetTop`.
    if (Object.keys(effects).length > 0) this.#ensureEffectOverlays(effects);
    if (skipShadowHandle) {
      this.#shadowOverlay?.destroy();
      this.#shadowOverlay = undefined;
    }
    const { width, height } = measurement ?? measureBorderBox(element);
    if (width <= 0 || height <= 0) return;
    const { x, y } = measurement ?? { x: element.offsetLeft, y: element.offsetTop };
    // Without an overlay the position plays no part, and a mere move causes no redraw.
    const offset = this.#effectsOverlay && { x, y };
    // Compared by content, so new but equal objects draw nothing. `skipShadowHandle` is included
    // because a shadow overlay that was destroyed and made anew needs drawing even if all else is
    // equal.
    const drawn = JSON.stringify([width, height, offset, this.#corners, effects, skipShadowHandle]);
    if (drawn === this.#drawn) return;
    this.#drawn = drawn;

    element.style.clipPath = smoothCornersClipPath(width, height, this.#corners);
    element.dataset.state = 'ready';
    // The ordinary corners go once the clip path is in place; their value is kept for `detach`.
    if (fallbackBorderRadius && !this.#lostRadius) {
      this.#lostRadius = fallbackBorderRadius;
      element.style.borderRadius = '';
    }
    this.#effectsOverlay?.update(this.#corners, effects, width, height, offset);
    this.#shadowOverlay?.update(this.#corners, effects.shadow ?? NO_SHADOW, width, height, offset);
  }

  #ensureEffectOverlays({ shadow }: SmoothCornersEffects): void {
    const element = this.#element;
    const { wrapperRef, skipShadowHandle } = this.#options;
    if (!this.#anchor) {
      const wrapper = wrapperRef?.current;
      // The element itself cannot be the anchor, as its clip path would cut the overlays too. Once
      // found, the anchor is kept; without a parent the next sync tries again.
      this.#anchor = wrapper && wrapper !== element ? wrapper : element.parentElement;
      if (!this.#anchor) return;
      // A resize of the anchor can move the element without resizing it, which the element's own
      // observation would miss.
      this.#ends.push(
        makeRelative(this.#anchor),
        observeElementSize(this.#anchor, () => requestElementMeasure(element)),
      );
    }
    this.#effectsOverlay ??= createEffectsOverlay(this.#anchor, element);
    if (shadow && !skipShadowHandle) this.#shadowOverlay ??= createShadowOverlay(this.#anchor, element);
  }

  detach(): void {
    // The element's observation ends first, so no later measurement reaches `#sync` and draws on
    // destroyed overlays.
    for (const end of this.#ends) end();
    this.#effectsOverlay?.destroy();
    this.#shadowOverlay?.destroy();
    this.#extracted?.restore();
    this.#options.onExtractedShadow?.(undefined);
    const { style, dataset } = this.#element;
    if (this.#lostRadius) style.borderRadius = this.#lostRadius;
    style.clipPath = this.#clipPathBefore;
    delete dataset.slot;
    delete dataset.state;
  }
}
