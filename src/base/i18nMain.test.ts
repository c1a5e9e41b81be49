/*
 * Checks which language a tag leads to, and that the shared `i18nMain` switches without waiting.
 */
import { expect, test } from 'vitest';
import { changeLanguage, i18nMain, normalizeUiLanguage } from './i18nMain.ts';

test.each([
  ['pt-BR', 'pt'],
  ['EN_us', 'en'],
  [' zh_cn ', 'zh-CN'],
  ['zh-tw', 'zh-TW'],
  ['zh', 'en'],
  ['zh-HK', 'en'],
  ['xx', 'en'],
  ['', 'en'],
  [undefined, 'en'],
])('the language %j is served in %s', (tag, code) => {
  expect(normalizeUiLanguage(tag)).toBe(code);
});

test('texts follow the language at once, and English fills the gaps', () => {
  // Needs an instance that starts in English, so `UI_LANGUAGE` must not name another supported
  // language.
  const english = i18nMain.t('startup.error.title');
  expect(changeLanguage('fr_CA')).toBe('fr');
  const french = i18nMain.t('startup.error.title');
  expect(french).not.toBe(english);
  expect(i18nMain.t('startup.error.message', { error: '<b>&</b>' })).toContain('<b>&</b>');

  // An empty translation counts as a gap, so the English title comes back.
  i18nMain.addResource('fr', 'translation', 'startup.error.title', '');
  expect(i18nMain.t('startup.error.title')).toBe(english);
  expect(changeLanguage('fr')).toBe('fr');
});
