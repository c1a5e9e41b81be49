/** A failure that says by its code what went wrong. */
export class ModelError extends Error {
  override readonly name = 'ModelError';
  readonly code: string;
  readonly details: Record<string, unknown>;

  constructor(message: string, code: string, details: Record<string, unknown> = {}) {
    super(message);
    this.code = code;
    this.details = details;
  }
}

export class ModelNotFoundError extends ModelError {
  constructor(modelId: string) {
    super(`Model ${modelId} not found`, 'MODEL_NOT_FOUND', { modelId });
  }
}
