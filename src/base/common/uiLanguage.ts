import type prompts from '../../../resources/locales/en/prompts.json';
import type texts from '../../../resources/locales/en/translation.json';

/** The compiler knows every text by its key; that all languages have the same ones is tested. */
declare module 'i18next' {
  interface CustomTypeOptions {
    resources: { translation: typeof texts; prompts: typeof prompts };
  }
}

export const SUPPORTED_UI_LANGUAGES = [
  'en',
  'es',
  'fr',
  'de',
  'pt',
  'it',
  'ru',
  'ja',
  'zh-CN',
  'zh-TW',
] as const;
export type UiLanguage = (typeof SUPPORTED_UI_LANGUAGES)[number];

const findLanguage = (code: string) =>
  SUPPORTED_UI_LANGUAGES.find((supported) => supported.toLowerCase() === code.toLowerCase());

/** The supported language nearest to any language tag: its region when we have it, else its base. */
export function findUiLanguage(language: string | null | undefined): UiLanguage | undefined {
  const tag = (language ?? '').trim();
  return findLanguage(tag.replace('_', '-')) ?? findLanguage(tag.split(/[-_]/, 1)[0] ?? '');
}
