/*
 * Supplies the looks of a model picker: class names for its parts in two colour schemes, and the
 * providers' marks by id. Both are prepared once on import, so the functions here are plain
 * lookups.
 */
import './modelPicker.css';

export type ColorScheme = 'purple' | 'blue';

/** The classes of each part of a model picker. */
export interface ModelPickerStyles {
  container: string;
  header: string;
  modelCard: { selected: string; default: string };
  badges: { selected: string; downloaded: string; recommended: string };
  buttons: { download: string; select: string; delete: string; refresh: string };
}

/**
 * The scheme colours the header, the downloaded badge and two of the buttons; the other parts look
 * the same in both.
 */
const inScheme = (scheme: ColorScheme): ModelPickerStyles => ({
  container: 'model-picker',
  header: `model-picker-header ${scheme}`,
  modelCard: { selected: 'model-card selected', default: 'model-card' },
  badges: {
    selected: 'model-badge selected',
    downloaded: `model-badge downloaded ${scheme}`,
    recommended: 'model-badge',
  },
  buttons: {
    download: '',
    select: `model-button ${scheme}`,
    delete: 'model-button destructive',
    refresh: `model-button ${scheme}`,
  },
});

export const MODEL_PICKER_COLORS = { purple: inScheme('purple'), blue: inScheme('blue') };

export const getModelPickerStyles = (scheme: ColorScheme): ModelPickerStyles => MODEL_PICKER_COLORS[scheme];

/**
 * Vite resolves the pattern at build time, so it must be a literal. `eager` makes the values
 * strings at once instead of functions that load them.
 */
const pictures = import.meta.glob<string>('../../../../resources/providers/*.svg', {
  eager: true,
  import: 'default',
});

/** By the provider's id, which is its file's name. */
export const PROVIDER_ICONS: ReadonlyMap<string, string> = new Map(
  Object.entries(pictures).map(([path, picture]) => [path.replace(/^.*\/|\.svg$/g, ''), picture]),
);

/**
 * Undefined for a provider without a file in that folder.
 */
export const getProviderIcon = (provider: string): string | undefined => PROVIDER_ICONS.get(provider);

/** Black marks, to be drawn in the colour of the text. */
export const MONOCHROME_PROVIDERS: readonly string[] = ['openai', 'anthropic', 'openai-oss'];

export const isMonochromeProvider = (provider: string): boolean => MONOCHROME_PROVIDERS.includes(provider);
