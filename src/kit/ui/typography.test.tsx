// @vitest-environment happy-dom
import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { AppleTextProps } from './AppleText.tsx';
import { KitButton } from './KitButton.tsx';
import { MotionProvider } from './MotionProvider.tsx';
import { mergeClassNames } from './mergeClassNames.ts';
import { Typography } from './Typography.tsx';

afterEach(cleanup);

function renderIn(skin: 'apple' | 'material', view: React.ReactNode): HTMLElement {
  // `useSkin` reads the body's class, so it is set before rendering. Assigning `className` also
  // drops the skin of the test before.
  document.body.className = skin;
  return render(<MotionProvider>{view}</MotionProvider>).container.firstElementChild as HTMLElement;
}

/**
 * In document order, so the expected lists also fix that the arrow comes before the chevron.
 */
const icons = (element: Element) => [...element.querySelectorAll('span')].map((icon) => icon.className);

it.each<[name: string, skin: 'apple' | 'material', text: AppleTextProps, icons: string[]]>([
  [
    'both',
    'apple',
    { variant: 'body', chevron: true, arrow: { direction: 'up' } },
    ['arrow-icon', 'chevron-icon'],
  ],
  ['no chevron without a size', 'apple', { chevron: true }, []],
  ['no chevron in bold', 'apple', { variant: 'body', weight: 'bold', chevron: true }, []],
  ['none in the material skin', 'material', { variant: 'body', chevron: true }, []],
])('a text shows its glyphs: %s', async (_, skin, apple, expected) => {
  const text = renderIn(skin, <Typography apple={apple}>Text</Typography>);
  expect(text.textContent).toBe('Text');
  // The text is there at once, while the glyphs may come later and are waited for.
  await vi.waitFor(() => expect(icons(text)).toEqual(expected), { timeout: 15_000 });
  if (skin === 'apple') expect(text.dataset.hasChevron).toBe(String(expected.includes('chevron-icon')));
});

it('a text follows the skin of the page', async () => {
  const text = <Typography apple={{ as: 'h1' }} material={{ as: 'h2' }} />;
  expect(renderIn('apple', text).tagName).toBe('H1');
  // The class changes outside React and a `MutationObserver` reports it afterwards; the async
  // `act` lets that update land.
  await act(async () => {
    document.body.className = 'material';
  });
  // Looked up anew, because React replaces the element when its tag changes.
  expect(document.querySelector('h1, h2')?.tagName).toBe('H2');
});

it('a badge takes its colours from its style, else from the theme', () => {
  // An unset property reads as '', which is how the first case shows that no text colour was
  // given.
  const colors = (badge: HTMLElement) =>
    ['--badge-background', '--badge-text-color'].map((name) => badge.style.getPropertyValue(name));
  const { Badge } = Typography;
  expect(colors(renderIn('apple', <Badge />))).toEqual(['var(--tg-theme-button-color)', '']);
  const style = { color: 'red', background: 'blue' };
  expect(colors(renderIn('apple', <Badge style={style} />))).toEqual(['blue', 'red']);
  // A tinted badge takes its background from the text colour too, so blue is not used.
  expect(colors(renderIn('apple', <Badge variant="tinted" style={style} />))).toEqual(['red', 'red']);
});

it('only a filled button shines', () => {
  const shines = (variant: 'filled' | 'plain') =>
    'shine' in renderIn('apple', <KitButton variant={variant} label="Go" isShine />).dataset;
  expect([shines('filled'), shines('plain')]).toEqual([true, false]);
});

// A later class removes the earlier ones it fully covers: `p-4` drops `px-2`, but `px-2` after
// `p-4` changes one axis and both stay. Classes under `hover:` compete only with each other.
it.each([
  [['p-2', 'p-4'], 'p-4'],
  [['px-2 text-sm', false, 'p-4 text-red-500'], 'text-sm p-4 text-red-500'],
  [['p-4', 'px-2'], 'p-4 px-2'],
  [['hover:p-2 p-1', 'hover:p-3'], 'p-1 hover:p-3'],
  [['w-4 h-4', 'size-6', 'h-8'], 'size-6 h-8'],
  [['badge', ['badge-filled', { shown: 1, gone: 0 }], null, 7], 'badge badge-filled shown 7'],
])('%j becomes %j', (inputs, merged) => {
  expect(mergeClassNames(...inputs)).toBe(merged);
});
