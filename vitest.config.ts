import { defineConfig } from 'vitest/config';
import type { Reporter } from 'vitest/node';

/** Why a test needed another try: the next time it may need one too many. */
const tellOfRetries: Reporter = {
  onTestCaseResult(test) {
    if (!test.diagnostic()?.flaky) return;
    for (const { stack } of test.result().errors ?? [])
      console.log(`Tried again: ${test.fullName}\n${stack}`);
  },
};

// Rules and managers run many at a time; what starts a whole virtual desktop runs a few at a time.
export default defineConfig({
  test: {
    silent: 'passed-only',
    reporters: ['default', tellOfRetries],
    globalSetup: 'test/temporaryFolder.ts',
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: ['src/**/*.desktop.test.ts'],
          testTimeout: 60_000,
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          name: 'desktop',
          include: ['src/**/*.desktop.test.ts', 'test/**/*.test.ts'],
          // They only end what hangs: a busy machine takes its time. A test that is given up runs on beside the next.
          testTimeout: 600_000,
          hookTimeout: 180_000,
          expect: { poll: { timeout: 60_000 } },
          maxWorkers: '60%',
          // Keys, sound and windows happen in real time, which a busy machine can hold up.
          retry: 2,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
