/** Lines in which the program talks about itself. */
export const DIAGNOSTIC_PATTERNS = [
  /^llama_/i,
  /^ggml_/i,
  /^log_/i,
  /^main:/i,
  /^sampling:/i,
  /^generate:/i,
  /^system_info:/i,
  /^load time\s*=/i,
  /^sample time\s*=/i,
  /^prompt eval time\s*=/i,
  /^eval time\s*=/i,
  /^total time\s*=/i,
  /^Log start$/i,
  /^build: \d/i,
  /^n_threads/i,
  /^Using .* backend/i,
  /^\d+\s+tokens?\s+/i,
];

/** What models end their text with. */
export const END_TOKEN_PATTERNS = [/<\|im_end\|>$/, /<\|end\|>$/, /<\/s>$/, /\[end of text\]$/i];

/** Of all that the program printed, the text that the model wrote. */
export function parseLlamaCppOutput(output = ''): string {
  const text = output
    .split('\n')
    .filter((line) => !DIAGNOSTIC_PATTERNS.some((pattern) => pattern.test(line.trim())))
    .join('\n')
    .trim();
  return END_TOKEN_PATTERNS.reduce((rest, pattern) => rest.replace(pattern, '').trim(), text);
}
