import { availableParallelism } from 'node:os';

export interface InferenceConfig {
  temperature: number;
  maxTokens: number;
  topK: number;
  topP: number;
  repeatPenalty: number;
  threads: number;
  /** In tokens. */
  contextSize: number;
  /** Of one run, in milliseconds. */
  timeout: number;
}

const USE_CASES = {
  reasoning: { temperature: 0.3, topK: 40, topP: 0.9, repeatPenalty: 1.1 },
  creative: { temperature: 0.8, topK: 100, topP: 0.95, repeatPenalty: 1.0 },
  factual: { temperature: 0.1, topK: 20, topP: 0.85, repeatPenalty: 1.2 },
};
export type UseCase = keyof typeof USE_CASES;

/** Leaves a quarter of the processors to everything else. */
export const getOptimalThreadCount = (processors = availableParallelism()): number =>
  Math.max(1, Math.floor(processors * 0.75));

/** How models are asked that run once for each question. */
export class InferenceConfigManager {
  #config: InferenceConfig = {
    ...USE_CASES.reasoning,
    maxTokens: 512,
    threads: getOptimalThreadCount(),
    contextSize: 2048,
    timeout: 30_000,
  };

  getConfig(): InferenceConfig {
    return { ...this.#config };
  }

  updateConfig(changes: Partial<InferenceConfig>): void {
    this.#config = { ...this.#config, ...changes };
  }

  getConfigForUseCase(useCase: UseCase): Partial<InferenceConfig> {
    return { ...USE_CASES[useCase] };
  }
}
