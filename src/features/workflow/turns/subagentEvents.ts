// Names the helpers to which an agent hands subtasks, so that whoever watches can tell them apart.

import { number, record, text } from '../../../base/loose.ts';
import type { SubagentPhase } from '../../conversations/turns/reply/reply.ts';

export class SubagentEvents {
  readonly #sessionId: string;
  /** By what the agent tells of a helper: an id, or the place of its task. */
  readonly #ids = new Map<string | number, string>();
  #count = 0;

  constructor(sessionId: string) {
    this.#sessionId = sessionId;
  }

  eventOf(phase: SubagentPhase, payload: object): { readonly kind: string; readonly [field: string]: unknown } {
    const { kind: progressKind, ...told } = record(payload);
    const subagentId = this.#idOf(phase, text(told.subagentId), number(told.taskIndex));
    return { ...told, kind: `subagent-${phase}`, subagentId, ...(progressKind !== undefined && { progressKind }) };
  }

  /** Agents that name no helpers number their tasks, each time from 0. */
  #idOf(phase: SubagentPhase, named: string, taskIndex: number): string {
    const key = named || taskIndex;
    const known = phase === 'start' ? undefined : this.#ids.get(key);
    if (known) return known;
    const id = named || `${this.#sessionId}:child:${++this.#count}`;
    this.#ids.set(key, id);
    return id;
  }
}
