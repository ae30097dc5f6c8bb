// What the agent asks the user during a turn, a question or a connector's form, and the answers on their way back.

import type { DesktopFrame } from '../../../../agent/contract.ts';
import { isRecord, type Loose, list, record, text } from '../../../base/loose.ts';
import type { ElicitationAction } from '../session.ts';
import { cut, id, turnIdOf } from './fields.ts';
import { MAX_CHOICES, MAX_PROMPT_TEXT, MAX_SCHEMA_JSON } from './frames.ts';

export interface ClarifyRequest {
  readonly requestId: string;
  readonly turnId?: string;
  readonly question: string;
  readonly choices: readonly string[];
  readonly allowFreeText: boolean;
}

/** Nothing without an id and a question. */
export function mapClarifyRequest(frame: Loose): ClarifyRequest | undefined {
  const requestId = id(frame.request_id, 256);
  const question = text(frame.question, text(frame.message));
  if (frame.type !== 'clarifyRequest' || !requestId || !question.trim()) return undefined;
  const offered = Array.isArray(frame.choices) ? frame.choices : list(frame.options);
  const choices = offered.map((choice) =>
    text(choice, text(record(choice).label))
      .trim()
      .slice(0, 200),
  );
  return {
    requestId,
    ...turnIdOf(frame),
    question: question.slice(0, MAX_PROMPT_TEXT),
    choices: choices.filter(Boolean).slice(0, MAX_CHOICES),
    allowFreeText: frame.allow_free_text !== false,
  };
}

export interface ElicitationRequest {
  readonly requestId: string;
  readonly turnId?: string;
  /** The connector that asks. */
  readonly server: string;
  readonly message: string;
  /** The form as a JSON schema; empty when it is too large to show. */
  readonly schema: Loose;
}

/** Nothing without an id. */
export function mapElicitationRequest(frame: Loose): ElicitationRequest | undefined {
  const requestId = id(frame.request_id, 256);
  if (frame.type !== 'elicitationRequest' || !requestId) return undefined;
  return {
    requestId,
    ...turnIdOf(frame),
    server: cut(frame.server, 200),
    message: cut(frame.message, MAX_PROMPT_TEXT),
    schema: formSchema(frame.schema),
  };
}

/** Our own additions to schemas; a connector has no say in them. */
const OWN_EXTENSION = /^x-(?:quorvane|qv-)/i;

function formSchema(schema: unknown): Loose {
  if (!isRecord(schema)) return {};
  try {
    const json = JSON.stringify(schema, (name, value) => (OWN_EXTENSION.test(name) ? undefined : value));
    return json.length <= MAX_SCHEMA_JSON ? record(JSON.parse(json)) : {};
  } catch {
    return {}; // Nested too deep for the serialiser.
  }
}

const ELICITATION_ACTIONS: readonly unknown[] = ['accept', 'decline', 'cancel'] satisfies readonly ElicitationAction[];

export const isElicitationAction = (value: unknown): value is ElicitationAction => ELICITATION_ACTIONS.includes(value);

export const buildElicitationResponseFrame = (
  requestId: string,
  action: ElicitationAction,
  content?: Loose,
): Extract<DesktopFrame, { readonly type: 'elicitation_response' }> => ({
  type: 'elicitation_response',
  request_id: requestId,
  action,
  ...(action === 'accept' && content && { content }),
});

/** Without an answer the person declined. */
export const buildClarifyResponseFrame = (
  requestId: string,
  answer?: string,
): Extract<DesktopFrame, { readonly type: 'clarify_response' }> => ({
  type: 'clarify_response',
  request_id: requestId,
  ...(answer !== undefined && { answer }),
});
