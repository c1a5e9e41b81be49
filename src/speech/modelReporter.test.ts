/*
 * Feeds each case's statuses in order to a new reporter and compares what reaches a mocked capture
 * with the expected list, so both a repeated event and a wrong order fail the test. Each expected
 * entry is the event's name followed by its source, if it has one.
 */
import { expect, test, vi } from 'vitest';
import type { CorvenaSidecarStatus } from './common/corvenaSidecarStatus.ts';
import { modelReporter } from './modelReporter.ts';

const downloading = { modelStage: 'downloading', modelProgress: 5 } as const;
const ready = { modelStage: 'ready', healthStatus: 'ok', modelCacheComplete: true } as const;
const failed = { modelStage: 'error', healthStatus: 'error', healthDetail: '' } as const;

test.each<[string, Partial<CorvenaSidecarStatus>[], string[]]>([
  ['on disk', [ready, ready], ['model_ready cached']],
  [
    'downloaded',
    [downloading, downloading, ready],
    ['model_download_started', 'model_download_succeeded downloaded', 'model_ready downloaded'],
  ],
  ['loaded from somewhere', [{ healthStatus: 'ok' }], ['model_ready unknown']],
  [
    'not to be had at first',
    [failed, failed, ready],
    ['model_download_failed', 'error_occurred', 'model_ready cached'],
  ],
])('a model that is %s is told of once', (_, statuses, expected) => {
  const capture = vi.fn();
  const report = modelReporter({ capture });
  for (const status of statuses) report(status as CorvenaSidecarStatus);
  // Events such as model_download_started carry no source, and trim takes off the space left
  // behind.
  expect(capture.mock.calls.map(([name, { source = '' }]) => `${name} ${source}`.trim())).toEqual(expected);
});
