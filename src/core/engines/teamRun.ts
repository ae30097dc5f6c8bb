// How several agents work through one input: one after the other, all at once, or hand in hand.

import { messageOf } from '../../base/errors/messageOf.ts';
import { mapLimit } from '../../base/mapLimit.ts';
import { t } from '../../base/texts/translate.ts';

export type TeamMode = 'sequential' | 'parallel' | 'pipeline';

export interface Team {
  readonly name: string;
  readonly mode: TeamMode;
  readonly input: unknown;
  /** In the order in which they work. */
  readonly members: readonly { readonly instanceId: string; readonly roleId: string }[];
  /** In parallel, no more than so many think at once; absent or 0: all do. */
  readonly maxConcurrency?: number;
  /** Somebody may have stopped it meanwhile: the others go on without it. */
  isThere(instanceId: string): boolean;
  /** Gives the reply. */
  speak(instanceId: string, prompt: string): Promise<string>;
  /** In a pipeline, before the next one gets the input. */
  onHandOver(from: string, to: string, payload: { readonly input: unknown; readonly step: number }): void;
  /** In parallel, when another one may still succeed. */
  onFailure(error: string): void;
}

/** By member. */
export type Replies = Readonly<Record<string, string>>;

export const runTeam = (team: Team): Promise<Replies> => (team.mode === 'parallel' ? sideBySide(team) : oneByOne(team));

/** The first failure ends it. */
async function oneByOne(team: Team): Promise<Replies> {
  const { name, members, mode, isThere, speak, onHandOver } = team;
  const replies: Record<string, string> = {};
  let input = asText(team.input);
  for (const [step, { instanceId, roleId }] of members.entries()) {
    if (!isThere(instanceId)) continue;
    const before = members[step - 1];
    if (mode === 'pipeline' && before) onHandOver(before.instanceId, instanceId, { input, step });
    const place = { p0: name, p1: step + 1, p2: members.length };
    const title = mode === 'pipeline' ? t('协作任务 [{p0}] 步骤 {p1}/{p2}', place) : t('协作任务 [{p0}]', place);
    input = await speak(instanceId, promptOf(title, roleId, input));
    replies[instanceId] = input;
  }
  return replies;
}

/** Fails only when nobody has a reply. */
async function sideBySide(team: Team): Promise<Replies> {
  const { name, members, isThere, speak, onFailure } = team;
  const limit = Math.floor(Number(team.maxConcurrency)) || 0;
  const input = asText(team.input);
  const failures: unknown[] = [];
  const answers = await mapLimit(members, limit >= 1 ? limit : members.length, async ({ instanceId, roleId }) => {
    const prompt = promptOf(t('协作任务 [{p0}]', { p0: name }), roleId, input);
    try {
      return [[instanceId, isThere(instanceId) ? await speak(instanceId, prompt) : ''] as const];
    } catch (error) {
      failures.push(error);
      onFailure(messageOf(error));
      return [];
    }
  });
  const replies = answers.flat();
  if (replies.length === 0 && failures.length > 0) throw failures[0];
  return Object.fromEntries(replies);
}

const asText = (input: unknown): string => JSON.stringify(input) ?? '';

const promptOf = (title: string, roleId: string, input: string): string =>
  [title, t('角色: {p1}', { p1: roleId }), t('输入:'), input].join('\n');
