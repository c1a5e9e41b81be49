import { defineConfig } from 'vitest/config';
import { BaseSequencer, type Reporter, type TestSpecification } from 'vitest/node';

/** Why a test needed another try: the next time it may need one too many. */
const tellOfRetries: Reporter = {
  onTestCaseResult(test) {
    if (!test.diagnostic()?.flaky) return;
    for (const { stack } of test.result().errors ?? [])
      console.log(`Tried again: ${test.fullName}\n${stack}`);
  },
};

/** As usual, but a fresh clone doesn't know yet that short files can take longest: left to the end, they would run alone. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const isLong = ({ moduleId }: TestSpecification) =>
      /\/survival\/|everydayDesktops|desktops\.desktop/.test(moduleId);
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    silent: 'passed-only',
    reporters: ['default', tellOfRetries],
    globalSetup: 'test/temporaryFolder.ts',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: ['src/**/*.desktop.test.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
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
          maxWorkers: '75%', // more only hold each other up, until sound is lost
          // Keys, sound and windows happen in real time, which a busy machine can hold up.
          retry: 2,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
