/*
 * Registers a single test through `survive`, with 'pasting' as its only argument.
 */
import { survive } from './survive.ts';

survive('pasting');
