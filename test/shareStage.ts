import { afterAll, afterEach, beforeAll } from 'vitest';

interface Stage {
  reset(): Promise<void>;
  close(): Promise<void>;
}

/**
 * Gives the tests of a file one stage to share. After each test it is reset, and after a failed one, which may have
 * left anything behind, it makes room for a new one. `renew` does so in any case.
 */
export function shareStage<S extends Stage>(open: () => Promise<S>, use: (stage: S) => void) {
  let stage: S | undefined;
  const close = async () => {
    const old = stage;
    stage = undefined;
    await old?.close();
  };
  const renew = async () => {
    await close();
    stage = await open();
    use(stage);
  };
  beforeAll(renew);
  afterEach(({ task }) => (task.result?.state === 'fail' ? renew() : stage?.reset()));
  afterAll(close);
  return { renew };
}
