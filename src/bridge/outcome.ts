/** How most requests answer: those that fail say why, and don't throw. */
export type Outcome = { success: true } | Failure;
export interface Failure {
  success: false;
  error: string;
}

/** Runs what may well fail, and answers how it went. */
export async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    await work();
    return { success: true };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}
