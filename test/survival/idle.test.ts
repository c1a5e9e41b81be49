/*
 * Registers a single test through `survive`, with 'idle' as its only argument.
 */
import { survive } from './survive.ts';

survive('idle');
