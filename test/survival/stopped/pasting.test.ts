/*
 * Freezes processes one after another with SIGSTOP while the editor is held up.
 */
import { survive } from '../survive.ts';

survive('stopped', 'pasting');
