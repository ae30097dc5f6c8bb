// Turns of sessions that the service carries: what the desktop says to their agents, and what it hears.

import type { ServerResponse } from 'node:http';
import { type Loose, number, record, text } from '../../src/base/loose.ts';
import { type DesktopFrame, MAX_STEER_CHARS, type TurnFrame, type WorkerStart } from '../contract.ts';
import { Refusal } from './refusal.ts';
import type { Workers } from './workers.ts';

/** Writes the answer itself, for as long as it takes. */
export type Streaming = (response: ServerResponse) => void;

/** Gives what the agent declares. */
export const startAgent = (workers: Workers, id: string, body: Loose): Promise<Loose> =>
  workers.start(id, body as unknown as WorkerStart);

export function beginTurn(workers: Workers, body: Loose): Streaming {
  const worker = workers.of(text(body.session_id));
  return (response) => worker.begin({ ...(body as unknown as TurnFrame), type: 'turn' }).follow(response, 0);
}

/** Behind a broken connection: the frames after the last one that arrived. */
export function resumeTurn(workers: Workers, id: string, { turn_id, run_id, after_seq }: Loose): Streaming {
  const { turn } = workers.of(id);
  if (!turn || (turn_id && turn.turnId !== turn_id) || (run_id && turn.runId !== run_id)) {
    throw new Refusal(404, 'turn_not_found', 'This turn is not known');
  }
  return (response) => turn.follow(response, number(after_seq));
}

export function cancelTurn(workers: Workers, id: string, { turnId, runId }: Loose): Loose {
  const worker = workers.find(id);
  const turn = worker?.isAtWork ? worker.turn : undefined;
  const isMeant = turn && (!turnId || !turn.turnId || turn.turnId === turnId) && (!runId || turn.runId === runId);
  if (!isMeant) return { cancelled: false, reason: 'not_running' };
  worker?.tell({ type: 'cancel' });
  return { cancelled: true };
}

export function steerTurn(workers: Workers, id: string, body: Loose): Loose {
  const worker = workers.find(id);
  if (!worker?.isAtWork) return { accepted: false, mode: 'no_active_turn', reason: 'no_active_turn' };
  worker.tell({ type: 'steer', text: text(body.text).slice(0, MAX_STEER_CHARS) });
  return { accepted: true, mode: 'merged' };
}

/** Frames that have no path of their own. */
export function tellAgent(workers: Workers, id: string, frame: Loose): Loose {
  workers.of(id).tell(frame as unknown as DesktopFrame);
  return { ok: true };
}

export function resolveApproval(workers: Workers, body: Loose): Loose {
  const { session_key, session_id, choice, ...decision } = body;
  const behavior = choice === 'allow' ? 'allow' : 'deny';
  const frame = { type: 'control_response', ...decision, request_id: text(decision.request_id), behavior } as const;
  workers.of(text(session_id) || text(session_key)).tell(frame);
  return { ok: true };
}

export const answerElicitation = (workers: Workers, id: string, { request_id, action, content }: Loose): Loose =>
  receipt(
    workers.of(id).answer(text(request_id), {
      type: 'elicitation_response',
      request_id: text(request_id),
      action: action === 'accept' || action === 'cancel' ? action : 'decline',
      ...(action === 'accept' && { content: record(content) }),
    }),
  );

export const answerClarify = (workers: Workers, id: string, { request_id, action, answer }: Loose): Loose =>
  receipt(
    workers.of(id).answer(text(request_id), {
      type: 'clarify_response',
      request_id: text(request_id),
      ...(action === 'accept' && { answer: text(answer) }),
    }),
  );

const receipt = (isExpected: boolean): Loose => (isExpected ? { ok: true } : { ok: false, reason: 'not_pending' });

/** This agent works alone. */
export const controlSubagents = ({ action }: Loose): Loose =>
  action === 'list' ? { ok: true, subagents: [] } : { ok: false, reason: 'not_found' };

/** The next turn gets an agent that reads settings and memory anew. `now`: a running turn isn't worth waiting for. */
export async function dropAgent(workers: Workers, id: string, { now }: Loose): Promise<Loose> {
  if (now === true) await workers.find(id)?.kill();
  await workers.end(id);
  return { ok: true };
}
