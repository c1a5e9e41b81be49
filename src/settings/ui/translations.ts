/*
 * Gathers the texts of all interface languages in one table, bundled at build time or loaded with
 * the module, so a look-up never waits for a file.
 */
import de from '../../../resources/locales/de/translation.json' with { type: 'json' };
import en from '../../../resources/locales/en/translation.json' with { type: 'json' };
import es from '../../../resources/locales/es/translation.json' with { type: 'json' };
import fr from '../../../resources/locales/fr/translation.json' with { type: 'json' };
import it from '../../../resources/locales/it/translation.json' with { type: 'json' };
import ja from '../../../resources/locales/ja/translation.json' with { type: 'json' };
import pt from '../../../resources/locales/pt/translation.json' with { type: 'json' };
import ru from '../../../resources/locales/ru/translation.json' with { type: 'json' };
import zhCN from '../../../resources/locales/zh-CN/translation.json' with { type: 'json' };
import zhTW from '../../../resources/locales/zh-TW/translation.json' with { type: 'json' };

/**
 * The keys are the language tags, in the order of `SUPPORTED_UI_LANGUAGES`; a test compares both
 * lists.
 */
export const TRANSLATIONS_BY_LOCALE = { en, es, fr, de, pt, it, ru, ja, 'zh-CN': zhCN, 'zh-TW': zhTW };
