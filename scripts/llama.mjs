/*
 * Has llama.cpp's programs built and puts them among the application's own.
 */
import { cpSync } from 'node:fs';
import { join } from 'node:path';
import { setUp } from './setup.mjs';

await setUp({ virtualDesktop: false, llama: true });
const root = join(import.meta.dirname, '..');
// `dist/llama` is a link into a shared cache, so the files themselves are copied.
cpSync(join(root, 'dist/llama/'), join(root, 'resources/bin'), { recursive: true, dereference: true });
console.log('The application can run language models now.');
