/*
 * Kills processes one after another while the recogniser is held up with a sentence.
 */
import { survive } from '../survive.ts';

survive('killed', 'thinking');
