/*
 * Registers a single test through `survive`, with 'thinking' as its only argument.
 */
import { survive } from './survive.ts';

survive('thinking');
