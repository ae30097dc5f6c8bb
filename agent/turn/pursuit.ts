// Goes on towards a session's goal when a turn has ended, in turns of its own: until the goal is reached, the agent can't go
// on alone, its means are used up, or somebody wants something else.

import { messageOf } from '../../src/base/errors/messageOf.ts';
import { jsonIn, list, record, text } from '../../src/base/loose.ts';
import type { AgentFrame, CompleteFrame, TurnFrame, Usage } from '../contract.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { type Goal, readGoal, writeGoal } from '../memory/goal.ts';
import { endpointFor } from '../model/endpoint.ts';
import type { Desk } from './desk.ts';
import { patientReply } from './patience.ts';
import type { Employee } from './runningTurn.ts';
import { runTurn } from './turn.ts';

/**
 * The three states and the field names must match what `judge` reads, and the subgoal numbers are
 * those it writes in front of them, from 1 on.
 */
const JUDGE = `[task:agent-goal]
You judge whether an agent has reached its goal. Answer with JSON only: {"state": "reached" | "open" | "blocked", "reason": "…", "done": [numbers of the subgoals that are reached]}. "blocked" means that it can't go on without the user. "reason" is one short sentence in the language of the goal.`;

export interface PursuitNeeds {
  readonly employee: Employee;
  readonly desk: Desk;
  /** False when somebody waits for the agent. */
  readonly isFree: () => boolean;
}

/** Runs the user's turn first. */
export async function runWithGoal({ employee, desk, isFree }: PursuitNeeds, frame: TurnFrame): Promise<void> {
  const { home, sessionId } = employee;
  // Reads the goal anew at each call, so a goal that was paused, changed or removed during a turn
  // counts at once. It also gives runTurn the means to ask whether more may follow.
  const pursued = () => {
    const goal = readGoal(home, sessionId);
    return goal?.status === 'active' && frame.client_capabilities?.includes('goal_turns') && isFree()
      ? goal
      : undefined;
  };
  let last = await runTurn(employee, frame, desk, 'user', () => pursued() !== undefined);
  // Returns before the `try`, so a turn that nothing follows causes no extra idle state from here.
  if (!goesOn(last)) return;
  try {
    while (goesOn(last) && !desk.signal.aborted) {
      const goal = pursued();
      const next = goal && (await afterTurn({ employee, desk, isFree }, goal, last));
      // Asked a second time because the judgement takes a request of its own, during which
      // somebody may have written or the goal may have changed.
      if (next?.status !== 'active' || !pursued()) return;
      // The id and `so_far` belong to the user's turn and must not pass to the next one;
      // everything else in the frame, such as the capabilities, holds for the goal's turns too.
      const { so_far: _, turn_id: __, ...options } = frame;
      const message = `[Go on towards your goal: ${next.objective}]${openSubgoals(next)}`;
      last = await runTurn(employee, { ...options, message }, desk, 'goal_continue', () => pursued() !== undefined);
      // Read again so that changes made during the turn aren't overwritten. Only turns of the goal
      // are counted, not the user's first one.
      const used = readGoal(home, sessionId);
      if (used) writeGoal(home, sessionId, { ...used, turns_used: used.turns_used + 1 });
    }
  } finally {
    // Stands in `finally` so that the idle state is also sent when a turn throws or the goal is
    // paused.
    desk.emit({ type: 'stateChange', state: 'idle' });
  }
}

const goesOn = (last: AgentFrame): last is CompleteFrame => last.type === 'complete' && last.more === true;

const openSubgoals = ({ subgoals }: Goal) => {
  const open = subgoals.filter(({ done }) => !done).map((subgoal) => `\n- ${subgoal.text}`);
  return open.length > 0 ? `\nStill open:${open.join('')}` : '';
};

/** Counts what the turn took, and decides whether there is another one. What the person changed meanwhile holds. */
async function afterTurn(needs: PursuitNeeds, goal: Goal, last: CompleteFrame): Promise<Goal | undefined> {
  const { home, sessionId } = needs.employee;
  const { input_tokens, cache_write_tokens = 0, output_tokens } = last.usage;
  // A turn with 10 tokens in, 5 out and no cache writes adds 15. The judge's own use is announced
  // as 'spent' and isn't part of this sum.
  const tokens_used = goal.tokens_used + input_tokens + cache_write_tokens + output_tokens;
  // With `max_turns` 1 the check passes at 0 turns used and stops at 1. A missing limit is
  // infinite and so never reached. Because this comes first, a used-up goal costs no judgement.
  const isUsedUp =
    goal.turns_used >= (goal.max_turns ?? Number.POSITIVE_INFINITY) ||
    tokens_used >= (goal.token_budget ?? Number.POSITIVE_INFINITY);
  const verdict: Verdict = isUsedUp ? { status: 'budget_limited' } : await judge(needs, goal, last.final_message);
  // The goal may have been paused or removed while the judge was thinking. Then nothing is
  // written, and undefined ends the pursuit.
  const current = readGoal(home, sessionId);
  if (current?.status !== 'active' || needs.desk.signal.aborted) return undefined;
  const { status, reason, reached = [] } = verdict;
  // Spreads the goal as it is now, so a new objective or limit stays. A subgoal that is done stays
  // done, whatever the judge says; `includes` compares strictly, so 1 marks the first subgoal and
  // "1" marks none.
  return writeGoal(home, sessionId, {
    ...current,
    status,
    subgoals: current.subgoals.map(({ text, done }, index) => ({ text, done: done || reached.includes(index + 1) })),
    tokens_used,
    time_used_seconds: goal.time_used_seconds + Math.round(last.stats.duration_ms / 1000),
    ...(reason && status === 'blocked' && { paused_reason: reason }),
  });
}

/**
 * A used-up budget brings neither a reason nor numbers, and a failed judgement brings no numbers.
 */
interface Verdict {
  readonly status: Goal['status'];
  readonly reason?: string;
  /** Numbers of subgoals, from 1 on. */
  readonly reached?: readonly unknown[];
}

/**
 * 'blocked' is missing here because whatever isn't in the table becomes 'blocked' in `judge`,
 * unknown words included.
 */
const statuses: Readonly<Record<string, Goal['status']>> = { open: 'active', reached: 'complete' };

/** An agent that nobody can judge doesn't go on for ever. */
async function judge({ employee, desk }: PursuitNeeds, goal: Goal, report: string): Promise<Verdict> {
  const home = readAgentHome(employee.home, employee.model);
  const endpoint = endpointFor(employee.model, home);
  if (!endpoint) return { status: 'blocked' };
  const subgoals = goal.subgoals.map(({ text: wanted }, index) => `${index + 1}. ${wanted}`).join('\n');
  const content = `Goal: ${goal.objective}\n${subgoals}\n\nWhat the agent reported last:\n${report}`;
  const request = { system: JUDGE, messages: [{ role: 'user', content } as const], json: true };
  const onSpent = (usage: Usage) => desk.emit({ type: 'spent', model: endpoint.model, ...usage });
  try {
    // patientReply announces its retries and network waits through `emit`; these concern the judge
    // and not a turn that the user sees, so they are dropped. The signal still ends the request.
    const silent = { ...desk, emit() {} };
    // patientReply passes to `onSpent` the usage of replies that it goes on from or gives up, but
    // not that of the one it returns, which is therefore reported on the next line.
    const { content: answer, usage } = await patientReply(endpoint, request, silent, '', { onText() {}, onSpent });
    onSpent(usage);
    // Cuts from the first brace to the last, so words or a code fence around the JSON do no harm.
    // An answer without braces becomes an empty string.
    const { state, reason, done } = record(jsonIn(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1)));
    return { status: statuses[text(state)] ?? 'blocked', reason: text(reason), reached: list(done) };
  } catch (error) {
    // The message ends up in the goal as `paused_reason`, so it goes through the home's mask
    // first.
    return { status: 'blocked', reason: home.mask(messageOf(error)) };
  }
}
