// One turn: the model speaks, its tool calls are carried out, and so on until it has nothing more to do. Whatever
// happens, the turn ends in exactly one "complete" or "error" frame, and the history on disk holds what was shown.

import { number, record } from '../../src/base/loose.ts';
import { i18nKey } from '../../src/base/texts/translate.ts';
import { type AgentFrame, CODES, type CompleteFrame, MAX_TURN_ID, type TurnFrame, type TurnKind } from '../contract.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { forgetCutOff } from '../memory/forget.ts';
import { ModelError } from '../model/failure.ts';
import { failureCode } from './damage.ts';
import type { Desk } from './desk.ts';
import { outputLimits } from './outputLimits.ts';
import { Repetition } from './repetition.ts';
import type { Employee, RunningTurn } from './runningTurn.ts';
import { Speaker } from './speaker.ts';
import { takeUp } from './takeUp.ts';
import { carryOut } from './toolCalls.ts';

/**
 * Holds when neither the frame nor the settings give a number of rounds other than zero.
 */
const DEFAULT_MAX_ROUNDS = 500;
const EMPTY_REPLY = i18nKey('模型没有给出完整的回复，这一轮没有内容可用，请重试');
const OUT_OF_TIME = i18nKey('这一轮的时间已用完，事情还没做完。发送“继续”可以接着做');

/**
 * How a turn ended; complete adds the text, the usage and the times.
 */
type Ending = Pick<CompleteFrame, 'completed' | 'partial' | 'exit_reason' | 'failure'>;

/** Gives the last frame. `goesOn` is asked when the turn is complete: whether another one follows by itself. */
export async function runTurn(
  employee: Employee,
  frame: TurnFrame,
  desk: Desk,
  kind: TurnKind = 'user',
  goesOn = () => false,
): Promise<AgentFrame> {
  // An empty id is replaced as well. A long one is cut before anything uses it, so a process that
  // takes up the turn looks for the same cut id in the history.
  const id = frame.turn_id?.slice(0, MAX_TURN_ID) || crypto.randomUUID();
  desk.emit({ type: 'turnStarted', turn_id: id, turn_kind: kind });
  desk.emit({ type: 'stateChange', turn_id: id, state: 'thinking' });
  const home = readAgentHome(employee.home, employee.model);
  const end = await lastFrame({ id, frame, employee, desk, home }, kind);
  // goesOn isn't asked after an error, an interruption or an unfinished turn.
  const last: AgentFrame = end.type === 'complete' && end.completed && goesOn() ? { ...end, more: true } : end;
  // Words that came after the last round can't reach the model any more. They go back with their
  // text, ahead of the last frame.
  for (const text of desk.takeSteers()) {
    desk.emit({ type: 'warning', turn_id: id, code: CODES.steerNotApplied, message: 'The turn has ended', text });
  }
  desk.emit(last);
  return last;
}

/**
 * Failures of the model and interruptions still give a "complete" frame, with the text and usage
 * so far. "error" is for a damaged history and for errors that nobody expected.
 */
async function lastFrame(turn: RunningTurn, kind: TurnKind): Promise<AgentFrame> {
  const { id, frame, employee, desk, home } = turn;
  const { session } = employee;
  const startedAt = performance.now();
  const failed = (code: string, message: string): AgentFrame => {
    return { type: 'error', turn_id: id, code, message: home.mask(message), recoverable: true };
  };
  // Stays undefined when the turn fails before or in the constructor; complete then reports no
  // text and zero tokens.
  let speaker: Speaker | undefined;
  const complete = (ending: Ending): AgentFrame => {
    const usage = speaker?.usage ?? { input_tokens: 0, output_tokens: 0 };
    const stats = { duration_ms: Math.round(performance.now() - startedAt), model_calls: usage.model_calls ?? 0 };
    const needed = speaker?.neededOutputTokens;
    const limits = needed ? { needed_output_tokens: needed } : {};
    return { type: 'complete', turn_id: id, ...ending, ...limits, final_message: speaker?.said ?? '', stats, usage };
  };

  try {
    // Has to come before refresh: it gets only the folder and the session's id, so the session in
    // memory learns of the change by refreshing.
    if (frame.so_far) forgetCutOff(employee.home, employee.sessionId);
    if (!session.refresh()) return failed(CODES.historyRestoreRequired, "The session's history is damaged");
    if (session.isEmpty) {
      desk.emit({
        type: 'warning',
        turn_id: id,
        code: CODES.historyRestoreEmpty,
        message: 'There is no earlier history',
      });
    }
    // An empty list still counts as found: the message is in the history with nothing behind it,
    // and mustn't be added again. Without so_far, or when the history doesn't know the turn, the
    // message is added below.
    const done = frame.so_far && session.after(id);
    // A turn of the agent's own belongs to the person's last one.
    const beginning = kind === 'user' ? { turn: id } : { steer: true as const };
    if (!done) session.add({ role: 'user', content: frame.message, ...beginning });
    speaker = new Speaker(turn);
    // Has to come before takeUp, which may add missing tool results to the session. The estimate
    // starts from the whole history and takes off the messages in done, so results outside done
    // would make it too high.
    if (done) speaker.countEarlier(done);
    const isOver = frame.so_far && done && takeUp(turn, speaker, done, frame.so_far);
    return complete(isOver ? { completed: true } : await converse(turn, speaker));
  } catch (error) {
    // Asked first, since an abort can surface as all kinds of errors.
    if (desk.signal.aborted) return complete({ completed: false, partial: true, exit_reason: 'interrupted' });
    if (error instanceof ModelError) {
      const failure = { ...error.failure, message: home.mask(error.failure.message) };
      return complete({ completed: false, ...(speaker?.said && { partial: true }), failure });
    }
    console.error(home.mask(error instanceof Error ? `${error.stack}` : `${error}`));
    return failed(failureCode(error), `${error}`);
  }
}

async function converse(turn: RunningTurn, speaker: Speaker): Promise<Ending> {
  const { id, frame, employee, desk, home } = turn;
  const settings = record(home.config.agent);
  const maxRounds = frame.max_iterations || number(settings.max_turns) || DEFAULT_MAX_ROUNDS;
  // A missing or zero budget gives Infinity, so the time never runs out; 90 seconds give 90000 ms
  // from now.
  const endsAt = performance.now() + (number(settings.run_budget_seconds) || Number.POSITIVE_INFINITY) * 1000;
  // One for the whole turn, so that it sees calls repeated across rounds.
  const repetition = new Repetition();

  for (let round = 0; round < maxRounds; round++) {
    // At this point each call of the round before has its result, so the person's words don't come
    // between a call and its result.
    takeSteers(turn);
    const { content, calls, ending } = await speaker.reply();
    if (calls.length === 0 && !content.trim()) {
      throw new ModelError({ kind: 'incomplete', message: EMPTY_REPLY });
    }
    if (calls.length === 0) {
      // Words that arrived during the last answer keep the turn going: the next round answers
      // them, and its text joins this one after a blank line. With no calls to carry out, the rest
      // of this round only checks the limits.
      if (!takeSteers(turn)) {
        return ending === 'length' ? { completed: false, partial: true, exit_reason: 'partial' } : { completed: true };
      }
      speaker.sayMore();
    }
    const shorten = outputLimits(home.config);
    for (const call of calls) {
      // The result is added before the abort is checked, so an interrupted call has one in the
      // history too. The tools are read after the reply, which may have emptied them.
      employee.session.add(repetition.note(call, await carryOut(call, turn, speaker.tools, shorten)));
      desk.signal.throwIfAborted();
    }
    if (repetition.isHopeless) return { completed: false, exit_reason: 'tool_loop_halt' };
    // Time spent waiting for the desktop's answers is taken off. With a budget of 60 s, 75 s
    // passed and 20 s of waiting, 55 s count and the turn goes on. A running call isn't stopped by
    // this, as it is checked between rounds.
    if (performance.now() - desk.askedMs > endsAt) {
      throw new ModelError({ kind: 'budget_exceeded', message: OUT_OF_TIME });
    }
    desk.emit({ type: 'stateChange', turn_id: id, state: 'thinking' });
  }
  return { completed: false, exit_reason: 'max_iterations_reached' };
}

/** Adds what the person said meanwhile. */
function takeSteers({ id, employee, desk }: RunningTurn): boolean {
  // Each text enters the history before it is confirmed. If the process dies in between, takeUp
  // finds it there and confirms it later.
  const steers = desk.takeSteers();
  for (const text of steers) {
    employee.session.add({ role: 'user', content: text, steer: true });
    desk.emit({ type: 'steerApplied', turn_id: id, text });
  }
  return steers.length > 0;
}
