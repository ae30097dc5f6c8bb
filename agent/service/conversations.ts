// Corrections of a session's history from outside its turns, and its end.

import { type Loose, list, number, present, record, text } from '../../src/base/loose.ts';
import { HOLDS_COMPANY_DATA } from '../../src/base/onPremises.ts';
import type { ForgetReply, ForgetRequest, Spent, ToolName, Usage } from '../contract.ts';
import { mayReadConversation } from '../data/heldData.ts';
import { readAgentHome } from '../home/agentHome.ts';
import { copyBefore } from '../memory/copies.ts';
import { forget, forgetAll, forgetHistory, rollBack } from '../memory/forget.ts';
import { changeGoal, readGoal } from '../memory/goal.ts';
import { makeRoom, SUMMARY_INSTRUCTIONS } from '../memory/history.ts';
import { Session } from '../memory/session.ts';
import { endpointFor } from '../model/endpoint.ts';
import { patientReply } from '../turn/patience.ts';
import { Refusal } from './refusal.ts';
import type { Workers } from './workers.ts';

/**
 * The longest that a compaction waits for a turn that it told to stop.
 */
const MAX_STOPPING_MS = 10_000;
const unknownSession = () => new Refusal(404, 'session_not_found', 'The agent has no history of this session');

export async function deleteConversation(home: string, workers: Workers, id: string): Promise<Loose> {
  // It would write its last words into a new history.
  await workers.end(id);
  forgetAll(home, id);
  return { ok: true };
}

/** Forgets what the person took back. */
export function deleteMessages(home: string, id: string, body: Loose): ForgetReply {
  // An unknown part is treated as a whole turn. A missing user_turn becomes -1, because 0 could be
  // taken for a position.
  const reply = forget(home, id, {
    part: parts.find((part) => part === body.part) ?? 'turn',
    turn_id: text(body.turn_id),
    user_turn: number(body.user_turn, -1),
    text: text(body.text),
    expect_text: text(body.expect_text),
  });
  if (!reply) throw unknownSession();
  return reply;
}

const parts: readonly ForgetRequest['part'][] = ['turn', 'assistant', 'text'];

export function takeBackTurns(home: string, workers: Workers, id: string, { turns, turn_id }: Loose): Loose {
  refuseDuringTurn(workers, id);
  // A turn's id goes before a number of turns. A fraction is rounded down, so 2.7 takes back two.
  const taken = rollBack(home, id, text(turn_id) || Math.floor(number(turns)));
  if (!taken) return { ok: false, reason: 'nothing_to_roll_back' };
  return { ok: true, removed_messages: taken.messages, restored_prompt: taken.request };
}

export function forkConversation(home: string, id: string, body: Loose): Loose {
  const { before_turn_id, before_user_turn, new_session_id } = body;
  const newId = text(new_session_id);
  if (!newId) throw new Refusal(400, 'invalid_session', 'The new session has no id');
  try {
    // The id goes before the position here too. A position of -3 becomes 0, and 2.9 becomes 2.
    const before = text(before_turn_id) || Math.max(0, Math.floor(number(before_user_turn)));
    const turns = copyBefore(home, id, before, newId);
    // The test is for undefined because 0 is a valid result: a copy that begins before the first
    // turn inherits none.
    if (turns === undefined) throw unknownSession();
    return { ok: true, inherited_turns: turns };
  } catch (error) {
    // A name that is taken is an ordinary answer and no failure. Other errors go on to the caller,
    // among them the refusal thrown just above, whose code is a different one.
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return { ok: false, reason: 'session_exists' };
    throw error;
  }
}

/** From now on the agent knows these messages and no others. */
export async function replaceHistory(home: string, workers: Workers, id: string, body: Loose): Promise<Loose> {
  refuseDuringTurn(workers, id);
  // The worker has to be gone before the history is emptied and filled again, or it could go on
  // with what it knew of the old one.
  await workers.end(id);
  forgetHistory(home, id);
  const session = new Session(home, id);
  // The position counts skipped messages too, which keeps the made-up call ids apart: two
  // databases on the message at position 3 give told-3-0 and told-3-1.
  for (const [position, { role, content, turn_id, databases }] of list(body.messages).map(record).entries()) {
    if (role === 'user')
      session.add({ role, content: text(content), ...present({ turn: text(turn_id) || undefined }) });
    // System and tool messages from outside are left out. Of an assistant's message, the queries
    // are added first and its text after them, in the order in which a turn would have produced
    // them.
    if (role !== 'assistant') continue;
    for (const [index, source] of list(databases).entries()) addQuery(session, `told-${position}-${index}`, source);
    session.add({ role, content: text(content) });
  }
  return { ok: true };
}

/** By it one knows that data of the company stand in the replies. */
function addQuery(session: Session, id: string, source: unknown): void {
  // The satisfies makes the type check fail if the contract no longer has a tool of this name.
  session.add({
    role: 'assistant',
    content: '',
    calls: [{ id, name: 'db_query' satisfies ToolName, input: JSON.stringify({ source }) }],
  });
  // It carries the id of the call above, so that no call is left without a result. The rows
  // themselves were not handed over, and the text says so.
  session.add({ role: 'tool', callId: id, content: '[The result is no longer at hand.]' });
}

/** Puts a summary in the place of all but the newest messages. */
export async function compactConversation(
  folder: string,
  workers: Workers,
  id: string,
  { provider, model, focus, when_busy }: Loose,
  signal: AbortSignal,
): Promise<Loose> {
  // Noted before anything is stopped, because afterwards the worker is no longer at work and the
  // reply could not tell that a turn was ended.
  const wasBusy = workers.find(id)?.isAtWork === true;
  // A busy session is left alone unless the caller asked for stop_first. If the turn outlasts the
  // wait, the answer is still "busy", but stop_requested tells that the cancel has been sent.
  if (wasBusy && (when_busy !== 'stop_first' || !(await stopTurn(workers, id)))) {
    return { ok: false, reason: 'busy', ...(when_busy === 'stop_first' && { stop_requested: true }) };
  }
  // Opened only now, so that what a stopped turn wrote at its end is read as well.
  const session = new Session(folder, id);
  if (!session.refresh() || session.isEmpty) throw unknownSession();
  const home = readAgentHome(folder);
  // A requested model that isn't set up gives way to the agent's own one.
  const endpoint = endpointFor({ provider: text(provider), model: text(model) }, home) ?? endpointFor({}, home);
  if (!endpoint) throw new Refusal(404, 'model_not_configured', 'No model is set up');
  // Summarising sends the conversation to the model, so this is asked before the first request,
  // and of the endpoint that was really chosen, after the fallback.
  if (!mayReadConversation(session, { home: folder, variables: home.variables }, endpoint)) {
    throw new Refusal(403, 'data_residency_blocked', HOLDS_COMPANY_DATA);
  }
  session.reader = endpoint.model;
  const wish = text(focus) && `\n\nKeep in full detail what concerns this: ${text(focus)}`;
  const spent: Spent[] = [];
  const onSpent = (usage: Usage) => void spent.push({ model: endpoint.model, ...usage });
  const silent = { emit() {}, signal };
  const summarise = async (told: string): Promise<string> => {
    const request = { system: SUMMARY_INSTRUCTIONS + wish, messages: [{ role: 'user', content: told } as const] };
    const { content, ending, usage } = await patientReply(endpoint, request, silent, '', { onText() {}, onSpent });
    // Counted before the ending is looked at, since a summary that was cut off has cost tokens
    // too.
    onSpent(usage);
    // Half a summary would take the place of what was said.
    return ending === 'whole' ? content.trim() : '';
  };
  const window = { tokens: endpoint.contextTokens, overhead: 0, threshold: 1 };
  const compaction = await makeRoom(session, window, true, summarise);
  const facts = { spent, ...(wasBusy && { stopped_turn: true }) };
  // What was spent is reported here as well: summaries may have been paid for and then not used.
  if (!compaction) return { ok: false, reason: 'nothing_to_compact', ...facts };
  const { before_tokens, after_tokens } = compaction;
  return { ok: true, before_tokens, after_tokens, ...facts };
}

async function stopTurn(workers: Workers, id: string): Promise<boolean> {
  const worker = workers.of(id);
  worker.tell({ type: 'cancel' });
  const { promise: late, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, MAX_STOPPING_MS);
  // Without a turn the first entry is undefined and wins at once, so an idle worker costs no
  // waiting.
  await Promise.race([worker.turn?.over, late]);
  clearTimeout(timer);
  // The worker's state decides, not which of the two came first: a turn that ends just as the time
  // runs out counts as stopped.
  return !worker.isAtWork;
}

function refuseDuringTurn(workers: Workers, id: string): void {
  if (workers.find(id)?.isAtWork) throw new Refusal(409, 'busy', 'A turn is running');
}

/**
 * JSON drops an undefined field, so null is what tells the caller that there is no goal.
 */
export const goalOf = (home: string, id: string): Loose => ({ goal: readGoal(home, id) ?? null });

export function setGoal(home: string, id: string, change: Loose): Loose {
  if (change.action === 'set' && !text(change.objective).trim()) throw new Refusal(400, 'invalid_goal', 'No objective');
  const goal = changeGoal(home, id, change);
  if (goal === undefined) throw new Refusal(409, 'no_goal', 'There is no active goal');
  return { goal };
}
