/*
 * Holds the engine's latest status in React state, fed from two sides: answers to the hook's own
 * questions and statuses that the bridge pushes. Whichever comes last wins. Mounting asks once and
 * subscribes; a question that fails is logged and gives null, and the state stays as it was.
 */
import { useCallback, useEffect, useState } from 'react';
import { logger } from '../../base/ui/logger.ts';
import type { CorvenaSidecarStatus } from '../common/corvenaSidecarStatus.ts';

export type CorvenaSidecar = ReturnType<typeof useCorvenaSidecarStatus>;

/** The speech engine's state as a view follows it, and a way to start the engine anew. */
export function useCorvenaSidecarStatus(initial: CorvenaSidecarStatus | null = null) {
  const [status, setStatus] = useState(initial);
  const [isRestarting, setIsRestarting] = useState(false);

  const ask = useCallback(
    async (question: () => Promise<CorvenaSidecarStatus> | undefined, failure: string) => {
      try {
        // Asked inside the try, so a bridge that throws at once is handled like one that rejects.
        const answer = await question();
        if (answer) setStatus(answer);
        return answer ?? null;
      } catch (error) {
        logger.warn(failure, { error }, 'settings');
        return null;
      }
    },
    [],
  );

  const refresh = useCallback(
    () => ask(() => globalThis.bridge?.getCorvenaSidecarStatus(), 'Failed to fetch Corvena sidecar status'),
    [ask],
  );

  const restart = useCallback(async () => {
    setIsRestarting(true);
    const answer = await ask(
      () => globalThis.bridge?.restartCorvenaSidecar(),
      'Failed to restart Corvena sidecar',
    );
    // A failed restart gets here too, since ask turns the rejection into null.
    setIsRestarting(false);
    return answer;
  }, [ask]);

  useEffect(() => {
    void refresh();
    // What the subscription returns becomes the effect's cleanup; without a bridge it is
    // undefined, which React accepts.
    return globalThis.bridge?.onCorvenaSidecarStatus(setStatus);
  }, [refresh]);

  return { status, refresh, restart, isRestarting };
}
