import { homedir } from 'node:os';
import { join } from 'node:path';

/** Shared by every channel of the application, on every platform. */
export const getCacheRoot = (): string => join(homedir(), '.cache', 'halvora');

export const getModelsDirForService = (service: string): string => join(getCacheRoot(), `${service}-models`);
