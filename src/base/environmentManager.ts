import { join } from 'node:path';
import type { UiLanguage } from './common/uiLanguage.ts';
import { debugLogger } from './debugLogger.ts';
import { formatEnvFile, loadEnvFile } from './envFile.ts';
import { replaceFile } from './files.ts';
import { appFolder, resourcesFolder } from './folders.ts';
import { normalizeUiLanguage } from './i18nMain.ts';
import type { SecretSettings } from './secretSettings.ts';

/** What the settings file holds, in its order. */
const PERSISTED_KEYS = [
  'CLEANUP_PROVIDER',
  'LOCAL_CLEANUP_MODEL',
  'DICTATION_AGENT_PROVIDER',
  'LOCAL_DICTATION_AGENT_MODEL',
  'LLAMA_GPU_BACKEND',
  'LLAMA_VULKAN_ENABLED',
  'DICTATION_KEY',
  'OWN_SHORTCUT',
  'CHAT_AGENT_KEY',
  'MEETING_KEY',
  'ACTIVATION_MODE',
  'START_MINIMIZED',
  'SHOW_DOCK_ICON',
  'UI_LANGUAGE',
  'TRANSCRIPTION_GPU_INDEX',
  'INTELLIGENCE_GPU_INDEX',
  'BEDROCK_REGION',
  'BEDROCK_PROFILE',
  'AZURE_OPENAI_ENDPOINT',
  'AZURE_OPENAI_DEPLOYMENT',
  'AZURE_OPENAI_API_VERSION',
  'VERTEX_PROJECT',
  'VERTEX_LOCATION',
  'HALVORA_LOG_LEVEL',
] as const;
type PersistedKey = (typeof PERSISTED_KEYS)[number];

/** Those of them that are encrypted, in files of their own. There are none so far. */
export const SECRET_KEYS: readonly PersistedKey[] = [];

export type ActivationMode = 'push' | 'tap';

interface Saved {
  success: true;
}

/**
 * The settings of the main process. They live in the process environment, where every part reads them, and in
 * the file `.env` of the user-data folder. There is one manager in the process. It writes at once, so that the
 * file never holds less than what was last saved and no two writes can overtake each other.
 */
export class EnvironmentManager {
  readonly #file: string;
  readonly #env: NodeJS.ProcessEnv;
  readonly #secrets: SecretSettings | undefined;

  constructor(userDataFolder: string, env = process.env, secrets?: SecretSettings) {
    this.#file = join(userDataFolder, '.env');
    this.#env = env;
    this.#secrets = secrets;
    this.loadEnvironmentVariables();
  }

  /** Secrets come later than the rest, since the keyring has to be asked. */
  async init(): Promise<void> {
    if (await this.#secrets?.takeOver()) this.#tryToWriteFile();
    await this.#secrets?.load();
  }

  /** The user's settings file wins over the environment, and that over the files of the installation. */
  loadEnvironmentVariables(): void {
    loadEnvFile(this.#file, this.#env, { override: true });
    for (const folder of [appFolder, resourcesFolder, join(resourcesFolder, 'app')]) {
      loadEnvFile(join(folder, '.env'), this.#env, { override: false });
    }
  }

  /** Rewrites the settings file; fails with the file system's error and then leaves the old one as it was. */
  async saveRuntimeConfigToEnvFile(): Promise<Saved & { path: string }> {
    this.#writeFile();
    return { success: true, path: this.#file };
  }

  /** Sets and clears variables, and keeps them for the next start when that changed anything. */
  syncStartupEnv(setVars: Record<string, string>, clearVars: string[] = []): void {
    const changed = Object.entries(setVars).filter(([name, value]) => this.#env[name] !== value);
    const cleared = clearVars.filter((name) => this.#env[name]);
    if (changed.length + cleared.length === 0) return;
    for (const [name, value] of changed) this.#env[name] = value;
    for (const name of cleared) delete this.#env[name];
    debugLogger.debug('Synced startup env vars', { set: Object.keys(setVars), cleared });
    this.#tryToWriteFile();
  }

  getDictationKey(): string {
    return this.#get('DICTATION_KEY');
  }
  saveDictationKey(hotkey: string): Saved {
    return this.#save('DICTATION_KEY', hotkey);
  }

  /** Whether a shortcut of the desktop, which knows none of our keys, has called us. */
  hasOwnShortcut(): boolean {
    return this.#get('OWN_SHORTCUT') === 'true';
  }
  saveOwnShortcut(): void {
    if (!this.hasOwnShortcut()) this.#save('OWN_SHORTCUT', 'true');
  }

  /** `AGENT_KEY` is its name in older files. */
  getAgentKey(): string {
    return this.#get('CHAT_AGENT_KEY') || (this.#env.AGENT_KEY ?? '');
  }
  saveAgentKey(hotkey: string): Saved {
    delete this.#env.AGENT_KEY;
    return this.#save('CHAT_AGENT_KEY', hotkey);
  }

  getMeetingKey(): string {
    return this.#get('MEETING_KEY');
  }
  saveMeetingKey(hotkey: string): Saved {
    return this.#save('MEETING_KEY', hotkey);
  }

  getActivationMode(): ActivationMode {
    return this.#get('ACTIVATION_MODE') === 'tap' ? 'tap' : 'push';
  }
  saveActivationMode(mode: string): Saved {
    return this.#save('ACTIVATION_MODE', mode === 'tap' ? 'tap' : 'push');
  }

  /** Both windows open at every start, whatever is asked. */
  getStartMinimized(): boolean {
    return false;
  }
  saveStartMinimized(): Saved {
    return this.#save('START_MINIMIZED', 'false');
  }

  getShowDockIcon(): boolean {
    return this.#get('SHOW_DOCK_ICON') !== 'false';
  }
  saveShowDockIcon(shown: boolean): Saved {
    return this.#save('SHOW_DOCK_ICON', shown ? 'true' : 'false');
  }

  getUiLanguage(): UiLanguage {
    return normalizeUiLanguage(this.#get('UI_LANGUAGE'));
  }
  saveUiLanguage(code: string): Saved & { language: UiLanguage } {
    const language = normalizeUiLanguage(code);
    return { ...this.#save('UI_LANGUAGE', language), language };
  }

  // The settings page changes these letter by letter and asks for the file to be written when it has settled.
  getBedrockRegion = () => this.#get('BEDROCK_REGION');
  saveBedrockRegion = (value: string) => this.#set('BEDROCK_REGION', value);
  getBedrockProfile = () => this.#get('BEDROCK_PROFILE');
  saveBedrockProfile = (value: string) => this.#set('BEDROCK_PROFILE', value);
  getAzureEndpoint = () => this.#get('AZURE_OPENAI_ENDPOINT');
  saveAzureEndpoint = (value: string) => this.#set('AZURE_OPENAI_ENDPOINT', value);
  getAzureDeployment = () => this.#get('AZURE_OPENAI_DEPLOYMENT');
  saveAzureDeployment = (value: string) => this.#set('AZURE_OPENAI_DEPLOYMENT', value);
  getAzureApiVersion = () => this.#get('AZURE_OPENAI_API_VERSION');
  saveAzureApiVersion = (value: string) => this.#set('AZURE_OPENAI_API_VERSION', value);
  getVertexProject = () => this.#get('VERTEX_PROJECT');
  saveVertexProject = (value: string) => this.#set('VERTEX_PROJECT', value);
  getVertexLocation = () => this.#get('VERTEX_LOCATION');
  saveVertexLocation = (value: string) => this.#set('VERTEX_LOCATION', value);

  #get(key: PersistedKey): string {
    return this.#env[key] ?? '';
  }

  /** An empty value and none are the same. */
  #set(key: PersistedKey, value: string): Saved {
    if (value) this.#env[key] = value;
    else delete this.#env[key];
    if (this.#secrets?.keeps(key)) void this.#secrets.save(key);
    return { success: true };
  }

  /** The setting holds for this run even where the file can't be written. */
  #save(key: PersistedKey, value: string): Saved {
    const saved = this.#set(key, value);
    this.#tryToWriteFile();
    return saved;
  }

  #tryToWriteFile(): void {
    try {
      this.#writeFile();
    } catch (error) {
      debugLogger.warn('Settings file could not be written', { error }, 'environment');
    }
  }

  #writeFile(): void {
    const inPlain = PERSISTED_KEYS.filter((key) => !this.#secrets?.keeps(key));
    const settings = Object.fromEntries(inPlain.map((key) => [key, this.#env[key]]));
    replaceFile(this.#file, formatEnvFile('Vorlen Environment Variables', settings));
  }
}
