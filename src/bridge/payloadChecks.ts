// The first check of a handler: the page's payload is an object and has the fields that the handler needs. The label in
// the messages is the name of the channel's constant.

import { CodedError } from '../base/codedError.ts';
import { text } from '../base/loose.ts';
import { clipMiddle } from '../base/texts/clip.ts';
import { t } from '../base/texts/translate.ts';

interface FieldTypes {
  readonly string: string;
  readonly number: number;
  readonly boolean: boolean;
  readonly object: object;
}
type Required = Readonly<Record<string, keyof FieldTypes>>;

/** What a payload is known to hold after its check. */
export type Checked<R extends Required> = { readonly [field in keyof R]: FieldTypes[R[field]] } & {
  readonly [field: string]: unknown;
};

export function validatePayload<const R extends Required>(
  payload: unknown,
  label: string,
  required: R,
): asserts payload is Checked<R> {
  requireFields(payload, label);
  for (const [key, expectedType] of Object.entries(required)) {
    requireFields(payload, label, key);
    const actualType = typeof payload[key];
    if (actualType !== expectedType) {
      const values = { channel: label, key, expectedType, p0: actualType };
      fail(t('{channel}: 字段 "{key}" 应为 {expectedType}，实际为 {p0}', values));
    }
  }
}

export function requireFields(
  payload: unknown,
  label: string,
  ...fields: readonly string[]
): asserts payload is Readonly<Record<string, unknown>> {
  if (typeof payload !== 'object' || payload === null) fail(t('{channel}: payload 必须为对象', { channel: label }));
  const missing = fields.find((key) => ((payload as Record<string, unknown>)[key] ?? null) === null);
  if (missing !== undefined) fail(t('{channel}: 缺少必填字段 "{key}"', { channel: label, key: missing }));
}

/**
 * Reads a choice: `oneOf(ALL_CONVERSATION_MODES, payload.mode)`. Anything that isn't in the list is refused, always with
 * the same sentence; `code` is for callers that tell the refusals apart.
 */
export function oneOf<const Choice>(choices: readonly Choice[], value: unknown, code = 'UNKNOWN_CHOICE'): Choice {
  const found = choices.find((choice) => choice === value);
  if (found !== undefined) return found;
  throw new CodedError(code, t('没有“{p0}”这个选项，请重新选择', { p0: clipMiddle(text(value), 40) }));
}

function fail(message: string): never {
  throw new CodedError('INVALID_PAYLOAD', message);
}
