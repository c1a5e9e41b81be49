/*
 * Registers a single test through `survive`, with 'speaking' as its only argument.
 */
import { survive } from './survive.ts';

survive('speaking');
