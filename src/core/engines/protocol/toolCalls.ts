// The agent's tool calls and their results, and how the same call is recognised when it comes again.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { isRecord, jsonIn, type Loose, present, record, text } from '../../../base/loose.ts';
import { type ConsequenceClass, isConsequenceClass } from '../../approvals/call/consequence.ts';
import { cut, turnIdOf } from './fields.ts';
import { TOOLSET_NAME } from './frames.ts';

export interface ToolUse {
  readonly toolUseId: string;
  readonly toolName: string;
  /** As the agent sent it; a record as a rule. */
  readonly toolInput: unknown;
  /** The call that started the subagent which makes this one. */
  readonly parentToolUseId?: string;
  readonly turnId?: string;
  readonly dataAccess?: Loose & { readonly access: 'read' | 'write' };
  readonly consequence?: ConsequenceClass;
  readonly toolset?: string;
}

export interface ToolResult {
  readonly toolUseId: string;
  /** Always text: other output is serialised. */
  readonly output: string;
  readonly isError: boolean;
  readonly parentToolUseId?: string;
}

export function mapToolUsePayload(frame: Loose): ToolUse {
  const { consequence, toolset, data_access: dataAccess } = frame;
  return present({
    toolUseId: text(frame.tool_use_id) || `tu_${Date.now()}`,
    toolName: text(frame.tool_name) || 'unknown',
    toolInput: frame.tool_input ?? {},
    parentToolUseId: cut(frame.parent_tool_use_id, 256) || undefined,
    ...turnIdOf(frame),
    dataAccess: isDataAccess(dataAccess) ? dataAccess : undefined,
    consequence: isConsequenceClass(consequence) ? consequence : undefined,
    toolset: TOOLSET_NAME.test(text(toolset)) ? text(toolset) : undefined,
  });
}

const isDataAccess = (value: unknown): value is NonNullable<ToolUse['dataAccess']> =>
  isRecord(value) && (value.access === 'read' || value.access === 'write');

export function mapToolResultPayload(frame: Loose): ToolResult {
  return present({
    toolUseId: text(frame.tool_use_id),
    output: outputText(frame.output),
    isError: frame.is_error === true || tellsOfError(frame.output),
    parentToolUseId: cut(frame.parent_tool_use_id, 256) || undefined,
  });
}

const outputText = (output: unknown): string =>
  typeof output === 'string'
    ? output
    : output === undefined || output === null
      ? ''
      : serialised(output, JSON.stringify);

/** Tools often report a failure inside a result that counts as successful. */
function tellsOfError(output: unknown): boolean {
  const said = typeof output === 'string' && /^\s*\{/.test(output) ? jsonIn(output) : output;
  const { is_error, success, error } = record(said);
  return is_error === true || success === false || Boolean(error);
}

/** Values nested thousands deep overflow the serialiser; they still need a text. */
function serialised(value: unknown, write: (value: unknown) => string): string {
  try {
    return write(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}

/** The same for inputs that differ only in the order of their fields. */
export const toolInputDigest = (input: unknown): string =>
  sha(typeof input === 'string' ? input : input === undefined ? '' : serialised(input, canonicalJson));

/** A fast digest of 16 hex digits. It guards nothing: only equality within one session matters. */
export function sha(given: string): string {
  let a = 2_166_136_261;
  let b = 16_777_619 ^ given.length;
  for (let index = 0; index < given.length; index++) {
    const unit = given.charCodeAt(index);
    a = Math.imul(a ^ unit, 16_777_619);
    b = Math.imul(b ^ (unit + index), 2_246_822_507);
  }
  return [a, b].map((lane) => (lane >>> 0).toString(16).padStart(8, '0')).join('');
}

/** Equal for results that bring a tool no further: a failure repeats whatever the input was. */
export const toolLoopFingerprint = (inputDigest: string, { output, isError }: ToolResult): string =>
  isError ? `failed:${sha(output)}` : `${inputDigest}:${sha(output)}`;

const APPROVAL_REQUIRED_RE =
  /\bapproval_required"?\s*[:=]\s*true|\bstatus"?\s*[:=]\s*"?approval[_ ]required|^[^\S\r\n\u2028\u2029]*approval[_ ]required\b|asking the user for approval/im;
const APPROVAL_NOT_REQUIRED_RE = /\bapproval_required"?\s*[:=]\s*(false|0|null)\b/i;

/** A tool's output says that a person must approve first. */
export const detectApprovalRequiredText = (output: unknown): boolean => {
  const said = outputText(output);
  return APPROVAL_REQUIRED_RE.test(said) && !APPROVAL_NOT_REQUIRED_RE.test(said);
};
