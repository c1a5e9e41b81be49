import de from '../../../resources/locales/de/prompts.json' with { type: 'json' };
import en from '../../../resources/locales/en/prompts.json' with { type: 'json' };
import es from '../../../resources/locales/es/prompts.json' with { type: 'json' };
import fr from '../../../resources/locales/fr/prompts.json' with { type: 'json' };
import it from '../../../resources/locales/it/prompts.json' with { type: 'json' };
import ja from '../../../resources/locales/ja/prompts.json' with { type: 'json' };
import pt from '../../../resources/locales/pt/prompts.json' with { type: 'json' };
import ru from '../../../resources/locales/ru/prompts.json' with { type: 'json' };
import zhCN from '../../../resources/locales/zh-CN/prompts.json' with { type: 'json' };
import zhTW from '../../../resources/locales/zh-TW/prompts.json' with { type: 'json' };
import type { UiLanguage } from '../../base/common/uiLanguage.ts';
import { i18n } from '../../settings/ui/i18n.ts';

export type PromptBundle = typeof en;

/** What models are told of their task, by the language of the interface. */
export const PROMPTS_BY_LOCALE: Readonly<Record<UiLanguage, PromptBundle>> = {
  en,
  es,
  fr,
  de,
  pt,
  it,
  ru,
  ja,
  'zh-CN': zhCN,
  'zh-TW': zhTW,
};

// Here and not with the other texts, so that windows that ask no model don't load them.
for (const [code, prompts] of Object.entries(PROMPTS_BY_LOCALE)) {
  i18n.addResourceBundle(code, 'prompts', prompts);
}
