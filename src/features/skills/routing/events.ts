// Which skills were found for which request, and which the employees then looked up: by this people see later how well the
// search works. Nobody waits for it, and nothing fails by it.

import { appendFile, mkdir, rename, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { record, text } from '../../../base/loose.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { JudgeAnswer } from './skillChoice.ts';

const FILE = 'skill-routing-events.jsonl';
const MAX_BYTES = 5 * 1024 * 1024;
const QUERY_LENGTH = 200;
const NAME_LENGTH = 128;
const CATEGORY_LENGTH = 40;
const lookUps = new Set(['skills_search', 'skill_view', 'skills_list']);

export type RoutingSource = 'chat' | 'node';

export interface RouteEvent {
  readonly kind: 'route';
  readonly source: RoutingSource;
  readonly query: string;
  readonly top: readonly { readonly key: string; readonly score: number; readonly penalized?: true }[];
  /** The chosen skill's key. */
  readonly pick: string | null;
  readonly via: 'recall' | 'judge' | null;
  readonly judge: JudgeAnswer | { readonly error: string } | null;
  readonly ms: number;
}

export interface SkillToolUse {
  readonly toolName: string;
  readonly input: unknown;
  readonly source?: RoutingSource;
  readonly runId?: string;
  readonly nodeId?: string;
}

export interface SkillToolEvent {
  readonly kind: 'skill_tool';
  readonly tool: string;
  readonly source: RoutingSource;
  readonly runId?: string;
  readonly nodeId?: string;
  readonly query: string;
  readonly name: string;
  readonly category: string;
}

export class RoutingEvents {
  readonly #scope: Pick<AccountScope, 'accountPath'>;
  #written = Promise.resolve();

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#scope = scope;
  }

  /** Settles when it is on disk. */
  appendRoutingEvent(event: RouteEvent | SkillToolEvent): Promise<void> {
    const path = this.#scope.accountPath(FILE);
    const kept = event.source === 'chat' ? withoutWords(event) : event;
    const query = redactSecrets(kept.query).slice(0, QUERY_LENGTH);
    const line = `${JSON.stringify({ at: Date.now(), ...kept, query })}\n`;
    // It is only counted.
    this.#written = this.#written.then(() => append(path, line)).catch(() => {});
    return this.#written;
  }

  /** Other tools than those for skills don't count. */
  recordSkillToolUse({ toolName, input, source = 'chat', runId, nodeId }: SkillToolUse): void {
    if (!lookUps.has(toolName)) return;
    const { query, name, category } = record(input);
    void this.appendRoutingEvent({
      kind: 'skill_tool',
      tool: toolName,
      source,
      ...(runId && { runId }),
      ...(nodeId && { nodeId }),
      query: text(query),
      name: text(name).slice(0, NAME_LENGTH),
      category: text(category).slice(0, CATEGORY_LENGTH),
    });
  }
}

/** A message that people delete must be gone from the disk, and so must what others made of it. */
function withoutWords<Event extends RouteEvent | SkillToolEvent>(event: Event): Event {
  const { judge } = event as Partial<RouteEvent>;
  return { ...event, query: '', ...(judge && 'reason' in judge && { judge: { ...judge, reason: '' } }) };
}

async function append(path: string, line: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const size = await stat(path).then(
    (file) => file.size,
    () => 0,
  );
  if (size > MAX_BYTES) await rename(path, `${path}.1`);
  await appendFile(path, line, { mode: 0o600 });
}
