/** How most requests answer: those that fail say why, and don't throw. */
export type Outcome = { success: true } | Failure;
export interface Failure {
  success: false;
  error: string;
}

export const SUCCESS = { success: true } as const;
export const refuse = (error: string): Failure => ({ success: false, error });

/** Runs what may well fail, and answers how it went. */
export async function outcomeOf(work: () => unknown): Promise<Outcome> {
  try {
    await work();
    return SUCCESS;
  } catch (error) {
    return refuse((error as Error).message);
  }
}
