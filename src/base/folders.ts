import { join } from 'node:path';

/** Where the application itself lies. */
export const appFolder = join(import.meta.dirname, '../..');

/** What ships with it: icons, sounds, models, translations, programs in `bin`. */
export const resourcesFolder = join(appFolder, 'resources');
