// The code that a message may begin with: "[AUTH_REQUIRED] …" or, with a finer reason, "[AUTH_REQUIRED:expired] …".
// Callers read the code; people are never shown the reason.

/** The shape of a reason. */
export const ERROR_CODE_SHAPE = /^[a-z][a-z0-9_]{0,63}$/;

const leadingCode = /^\s*\[([A-Z][A-Z0-9_]+)(?::[a-z][a-z0-9_]{0,63})?\]/;
const codeWithReason = /\[([A-Z][A-Z0-9_]+):[a-z][a-z0-9_]{0,63}\]/g;

export function formatErrorCodePrefix(code: string, reason?: string): string {
  return reason ? `[${code}:${reason}]` : `[${code}]`;
}

export function parseErrorCodePrefix(message: string): string | undefined {
  return leadingCode.exec(message)?.[1];
}

/** The message with every reason taken out of its bracketed codes. */
export function dropErrorCodeSuffix(message: string): string {
  return message.replace(codeWithReason, '[$1]');
}

export function normalizeErrorCode(value: unknown): string | undefined {
  return typeof value === 'string' && ERROR_CODE_SHAPE.test(value) ? value : undefined;
}
