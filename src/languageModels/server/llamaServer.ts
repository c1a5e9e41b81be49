import type { LlamaServerStatus } from '../common/llamaServerStatus.ts';

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

export interface CompletionOptions {
  /** 0.7 where it is left out. */
  temperature?: number;
  /** 512 where it is left out. */
  max_tokens?: number;
  /** Only `false` lets a model think aloud. */
  disableThinking?: boolean;
}

/** One model, served by a program of its own. */
export interface LlamaServer {
  /** It answers, and `inference` may be called. */
  readonly ready: boolean;
  readonly port: number | null;
  isAvailable(): boolean;
  /** Done when the server answers on that file. */
  start(modelPath: string, options?: { threads?: number }): Promise<void>;
  /** Done when the program has ended; never fails. */
  stop(): Promise<void>;
  /** The reply, trimmed. */
  inference(messages: ChatMessage[], options?: CompletionOptions): Promise<string>;
  getStatus(): LlamaServerStatus;
  /** The next start looks for the programs again. */
  resetGpuDetection(): void;
}
