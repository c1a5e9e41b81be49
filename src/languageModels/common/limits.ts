/** A smaller file is no model, but what a broken download left. */
export const MODEL_CONSTRAINTS = { MIN_FILE_SIZE: 1_000_000 };

/** How long an answer may be, by who gives it, and how much a local model keeps in mind; all in tokens. */
export const TOKEN_LIMITS = {
  MIN_TOKENS: 512,
  MAX_TOKENS: 2048,
  MIN_TOKENS_ANTHROPIC: 100,
  MAX_TOKENS_ANTHROPIC: 4096,
  MIN_TOKENS_GEMINI: 100,
  MAX_TOKENS_GEMINI: 8192,
  /** For every character of the question. */
  TOKEN_MULTIPLIER: 2,
  REASONING_CONTEXT_SIZE: 4096,
};
