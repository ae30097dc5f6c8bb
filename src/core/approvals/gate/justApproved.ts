// A call often passes two gates: the agent's own question and the hook that runs before each tool. What a person has
// just allowed at one of them passes the other once, without a second question.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import type { Loose } from '../../../base/loose.ts';

export type Road = 'internal' | 'external';

export interface ApprovedCall {
  readonly sessionKey: string;
  readonly toolName: string;
  /** From `inputTextOf`. */
  readonly inputText: string;
  readonly road: Road;
  /** Elsewhere the same words do something else. */
  readonly cwd?: string | undefined;
}

const JUST_APPROVED_TTL_MS = 15_000;
const JUST_APPROVED_MAX = 50;

export class JustApprovedCalls {
  #calls: readonly (ApprovedCall & { readonly at: number })[] = [];

  add(call: ApprovedCall, now: number): void {
    this.#calls = [...this.#calls, { ...call, at: now }].slice(-JUST_APPROVED_MAX);
  }

  /** Whether the same call was allowed on the other road; that permission is then used up. */
  consume(call: ApprovedCall, now: number): boolean {
    // The clock may have been set back.
    this.#calls = this.#calls.filter(({ at }) => at <= now && now - at <= JUST_APPROVED_TTL_MS);
    const found = this.#calls.find(
      ({ sessionKey, toolName, inputText, road, cwd }) =>
        sessionKey === call.sessionKey &&
        toolName === call.toolName &&
        inputText === call.inputText &&
        cwd === call.cwd &&
        road !== call.road,
    );
    this.#calls = this.#calls.filter((other) => other !== found);
    return found !== undefined;
  }
}

/** One text for one input, whatever the order in which its fields were set; nothing when it is nested beyond reading. */
export function inputTextOf(input: Loose): string | undefined {
  try {
    return canonicalJson(input);
  } catch {
    return undefined;
  }
}
