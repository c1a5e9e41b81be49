/** A frameless window is moved by its background, which its page marks as the drag layer. */
addEventListener('pointerdown', ({ target, button, pointerId }) => {
  const isLayer = target instanceof HTMLElement && target.matches('.zovudude-window-drag-layer');
  if (!isLayer || button !== 0) return;
  void globalThis.bridge?.startWindowDrag();
  // The release counts wherever the pointer is by then, and also when the view is gone.
  target.setPointerCapture(pointerId);
  addEventListener('lostpointercapture', () => void globalThis.bridge?.stopWindowDrag(), { once: true });
});
