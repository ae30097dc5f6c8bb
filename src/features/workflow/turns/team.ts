// Several employees work at one step: one after the other, each with what the last one made of it, or all at once.

import { runTeam, type TeamMode } from '../../../core/engines/teamRun.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import type { AgentTeam } from '../engine/executors.ts';

const isTeamMode = (mode: string): mode is TeamMode => ['sequential', 'parallel', 'pipeline'].includes(mode);

export interface TeamWork {
  readonly nameOf: (roleId: string) => string;
  /** Gives the employee's reply. */
  readonly speak: (roleId: string, prompt: string) => Promise<string>;
  /** Another one may still succeed. */
  readonly onFailure: (error: string) => void;
}

/** Gives the last word, or everybody's where all worked at once. */
export async function workAsTeam(team: AgentTeam, { nameOf, onFailure, speak }: TeamWork): Promise<string> {
  const { input, maxConcurrency = 0, mode, roleIds, step } = team;
  const roles = roleIds.length > 0 ? roleIds : [GENERAL_ASSISTANT];
  const members = roles.map((roleId, at) => ({ instanceId: String(at), roleId: nameOf(roleId) }));
  const replies = await runTeam({
    ...{ name: step.nodeName, mode: isTeamMode(mode) ? mode : 'sequential', input, members, maxConcurrency },
    isThere: () => !step.signal.aborted,
    speak: (instanceId, prompt) => speak(roles[Number(instanceId)] ?? GENERAL_ASSISTANT, prompt),
    onHandOver: () => {},
    onFailure,
  });
  const said = members.flatMap(({ instanceId, roleId: name }) => {
    const reply = replies[instanceId];
    return reply ? [{ name, reply }] : [];
  });
  if (mode !== 'parallel') return said.at(-1)?.reply ?? '';
  return said.map(({ name, reply }) => `【${name}】\n${reply}`).join('\n\n');
}
