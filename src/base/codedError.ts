// An error with a code for callers and a translated sentence for people.

export class CodedError extends Error {
  readonly code: string;
  /** Facts for the caller, plain data only: they cross to pages. */
  readonly detail?: unknown;

  constructor(code: string, message: string, options: { detail?: unknown; cause?: unknown } = {}) {
    super(message, 'cause' in options ? { cause: options.cause } : undefined);
    this.name = 'CodedError';
    this.code = code;
    if (options.detail !== undefined) this.detail = options.detail;
  }
}
