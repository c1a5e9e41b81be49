import { createInstance } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { findUiLanguage, type UiLanguage } from '../../base/common/uiLanguage.ts';
import { TRANSLATIONS_BY_LOCALE } from './translations.ts';

/** The supported language nearest to any language tag, or Russian: in windows, not English, is the last resort. */
export const normalizeUiLanguage = (language: string | null | undefined): UiLanguage =>
  findUiLanguage(language) ?? 'ru';

/** The texts of this window. All languages are at hand, so the first view already speaks the right one. */
export const i18n = createInstance();

void i18n.use(initReactI18next).init({
  lng: normalizeUiLanguage('ru'),
  fallbackLng: ['ru', 'en'],
  load: 'currentOnly',
  initAsync: false,
  resources: Object.fromEntries(
    Object.entries(TRANSLATIONS_BY_LOCALE).map(([code, translation]) => [code, { translation }]),
  ),
  returnNull: false,
  interpolation: { escapeValue: false },
  react: { useSuspense: false },
});
