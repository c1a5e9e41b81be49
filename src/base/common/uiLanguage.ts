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
