import { readFileSync } from 'node:fs';
import { createInstance, type Resource } from 'i18next';
import { findUiLanguage, type UiLanguage } from './common/uiLanguage.ts';
import { debugLogger } from './debugLogger.ts';
import { resourcesFolder } from './folders.ts';

/** The supported language nearest to any language tag, or English. */
export const normalizeUiLanguage = (language: string | null | undefined): UiLanguage =>
  findUiLanguage(language) ?? 'en';

function readTexts(language: UiLanguage): Resource[string][string] {
  try {
    return JSON.parse(readFileSync(`${resourcesFolder}/locales/${language}/translation.json`, 'utf8'));
  } catch (error) {
    debugLogger.error('Translations missing', { language, error }, 'startup');
    return {};
  }
}

/** The main process's own texts. A language's file is read when it is first needed. */
export const i18nMain = createInstance();

const initialLanguage = normalizeUiLanguage(process.env.UI_LANGUAGE);
void i18nMain.init({
  lng: initialLanguage,
  fallbackLng: 'en',
  // With the texts at hand the instance is usable as soon as this module is loaded.
  initAsync: false,
  load: 'currentOnly',
  resources: Object.fromEntries(
    [...new Set([initialLanguage, 'en'] as const)].map((code) => [code, { translation: readTexts(code) }]),
  ),
  returnNull: false,
  returnEmptyString: false,
  interpolation: { escapeValue: false },
});

export function changeLanguage(language: string | null | undefined): UiLanguage {
  const next = normalizeUiLanguage(language);
  if (next === i18nMain.language) return next;
  if (!i18nMain.hasResourceBundle(next, 'translation')) {
    i18nMain.addResourceBundle(next, 'translation', readTexts(next));
  }
  void i18nMain.changeLanguage(next);
  return next;
}
