/*
 * Guards the translation tables and the look-ups built on them. English is the yardstick: every
 * other language must have its keys and placeholders, with no text left blank.
 */
import { describe, expect, it } from 'vitest';
import { SUPPORTED_UI_LANGUAGES } from '../../base/common/uiLanguage.ts';
import { i18n, normalizeUiLanguage } from './i18n.ts';
import { TRANSLATIONS_BY_LOCALE } from './translations.ts';

type Texts = { [name: string]: string | Texts };

/**
 * Turns nested texts into pairs with dotted keys: `{ menu: { quit: 'Quit' } }` gives
 * `['menu.quit', 'Quit']`.
 */
const flatten = (texts: Texts, path = ''): [key: string, text: string][] =>
  Object.entries(texts).flatMap(([name, text]) =>
    typeof text === 'string' ? [[path + name, text]] : flatten(text, `${path}${name}.`),
  );

/**
 * Sorted, because a translation may need its placeholders in another order. One that occurs twice
 * counts twice.
 */
const placeholders = (text: string) => (text.match(/{{.*?}}/g) ?? []).sort();

/** What a caller must fill in, key by key. */
const shape = (texts: Texts) =>
  Object.fromEntries(flatten(texts).map(([key, text]) => [key, placeholders(text)]));

describe('the translations', () => {
  it('exist for every interface language', () => {
    // Compares lists, so the order of the languages matters too.
    expect(Object.keys(TRANSLATIONS_BY_LOCALE)).toEqual([...SUPPORTED_UI_LANGUAGES]);
  });

  it.each(Object.entries(TRANSLATIONS_BY_LOCALE))('have the same keys and placeholders in %s', (_, texts) => {
    expect(shape(texts)).toEqual(shape(TRANSLATIONS_BY_LOCALE.en));
    expect(flatten(texts).filter(([, text]) => text.trim() === '')).toEqual([]);
  });
});

describe('a look-up', () => {
  const key = 'hooks.permissions.micErrors.unknown';

  // Each look-up is wrapped in a function, so it runs within its own test.
  it.each([
    ['speaks Russian', () => i18n.t('errorBoundary.reload'), 'Перезагрузить'],
    ['puts values in as they are', () => i18n.t(key, { error: '<b>&"$t(menu.quit)' }), '<b>&"$t(menu.quit)'],
    ['leaves a placeholder without a value', () => i18n.t(key), '{{error}}'],
    [
      'takes the plain text when there is no plural',
      () => i18n.t('menu.quit', { count: 2 }),
      'Закрыть Vorlen',
    ],
    // @ts-expect-error the compiler knows better
    ['shows the key of a text that nobody has', () => i18n.t('nobody.has.this'), 'nobody.has.this'],
  ])('%s', (_, lookUp, expected) => {
    expect(lookUp()).toContain(expected);
  });
});

// Spaces, case and underscores don't matter. An unknown region falls back to its language, but
// 'zh' alone names neither Chinese table and ends at Russian, like unknown or absent tags.
it.each([
  [' de ', 'de'],
  ['ZH-cn', 'zh-CN'],
  ['zh_TW', 'zh-TW'],
  ['en-GB', 'en'],
  ['pt_BR', 'pt'],
  ['zh', 'ru'],
  ['xx-YY', 'ru'],
  ['', 'ru'],
  [undefined, 'ru'],
])('the interface language for %j is %s', (tag, language) => {
  expect(normalizeUiLanguage(tag)).toBe(language);
});
