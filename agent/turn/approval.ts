// Whether a tool call runs at once or waits for a person. The desktop knows the rules and the earlier answers and may
// reply in the person's place; here stands only what must never run unasked.

import { randomUUID } from 'node:crypto';
import type { Loose } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { MAX_FILE_CHANGE_DIFF } from '../contract.ts';
import { isWithin, pathIn, type Tool, type ToolContext } from '../tools/tool.ts';
import type { Answer } from './desk.ts';
import type { RunningTurn } from './runningTurn.ts';

const consequences = { read: 'read', write: 'local_write', exec: undefined } as const;

export const consequenceOf = ({ access }: Tool): { readonly consequence?: 'read' | 'local_write' } => {
  const consequence = consequences[access];
  return consequence ? { consequence } : {};
};

export class Approvals {
  /** Calls that need no further question in this session. */
  readonly #remembered = new Set<string>();

  async decide(
    tool: Tool,
    input: Loose,
    context: ToolContext,
    { id, frame, desk, home }: RunningTurn,
  ): Promise<Answer> {
    const isOutside = !isWithin([context.folder, ...(frame.writable_roots ?? [])], pathIn(input, context));
    const key = JSON.stringify([tool.name, input]);
    const runsUnasked =
      frame.approval_policy?.mode === 'full_auto' ||
      (tool.access === 'read' && !isOutside) ||
      this.#remembered.has(key);
    if (runsUnasked) return { allowed: true };

    const changes = tool
      .preview?.(input, context)
      .map(({ path, diff }) => ({ path, diff: home.mask(diff).slice(0, MAX_FILE_CHANGE_DIFF) }));
    const answer = await desk.ask({
      type: 'permissionRequest',
      turn_id: id,
      request_id: randomUUID(),
      tool_name: tool.name,
      tool_input: input,
      reason: isOutside ? i18nKey('这一步会用到工作文件夹以外的文件') : '',
      cwd: context.folder,
      ...consequenceOf(tool),
      ...(changes && { file_changes: changes }),
    });
    if (answer.allowed && answer.remember) this.#remembered.add(key);
    return answer;
  }
}
