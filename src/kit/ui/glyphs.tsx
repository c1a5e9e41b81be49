import { type ComponentType, lazy } from 'react';

/** Drawn for the sizes of the apple skin; each is fetched when it is first shown. */
const files = import.meta.glob<string>('../../../resources/glyphs/*.svg', {
  query: '?raw',
  import: 'default',
});

type Glyph = ComponentType<{ className: string }>;

const chevrons = new Map<string, Glyph>();
const arrows = new Map<string, Glyph>();
const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

export const getChevronIcon = (variant?: string, weight = 'regular') =>
  getGlyph(chevrons, 'ChevronRight', [variant, weight]);

export const getArrowIcon = (direction?: string, variant?: string, weight = 'regular') =>
  getGlyph(arrows, 'Arrow', [direction, variant, weight]);

/** None for a size or weight that isn't drawn. */
function getGlyph(
  cache: Map<string, Glyph>,
  shape: string,
  parts: (string | undefined)[],
): Glyph | undefined {
  if (!parts.every((part) => part)) return;
  const key = parts.join('_');
  const known = cache.get(key);
  if (known) return known;
  const load =
    files[
      `../../../resources/glyphs/${[shape, ...parts.map((part) => capitalize(part ?? ''))].join('_')}.svg`
    ];
  if (!load) return;
  const glyph = lazy(async () => {
    const drawing = { __html: await load() };
    return {
      default: ({ className }: { className: string }) => (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: a file of our own
        <span className={className} aria-hidden="true" dangerouslySetInnerHTML={drawing} />
      ),
    };
  });
  cache.set(key, glyph);
  return glyph;
}
