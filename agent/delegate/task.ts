// One task for one employee, without a conversation: what it did and said stays nowhere but in the result.

import { randomUUID } from 'node:crypto';
import { type Loose, record } from '../../src/base/loose.ts';
import type { AgentFrame } from '../contract.ts';
import { type AgentHome, readAgentHome } from '../home/agentHome.ts';
import { forgetAll } from '../memory/forget.ts';
import { Session } from '../memory/session.ts';
import type { WantedModel } from '../model/endpoint.ts';
import type { Desk } from '../turn/desk.ts';
import { runTurn } from '../turn/turn.ts';
import { askAtDoor } from './desktopDoor.ts';

export interface Task {
  readonly name: string;
  readonly goal: string;
  /** Who does it. */
  readonly role: string;
  /** As "model" or "provider/model"; empty: the one in the settings. */
  readonly model: string;
  /** Absent: all of them. */
  readonly toolsets?: readonly string[] | undefined;
  readonly maxIterations?: number | undefined;
}

/** As the desktop reads it. */
export interface TaskResult {
  readonly task_index: number;
  readonly step_name: string;
  readonly status: 'ok' | 'error' | 'skipped';
  /** The reply, or why there is none. */
  readonly summary: string;
  readonly api_calls?: number;
  readonly duration_seconds?: number;
  readonly exit_reason?: string;
  readonly model?: string;
  readonly tokens?: { readonly input: number; readonly output: number };
  readonly tool_trace?: readonly string[];
}

export async function carryOutTask(
  home: string,
  task: Task,
  index: number,
  signal = new AbortController().signal,
): Promise<TaskResult> {
  const { name, goal, role, toolsets, maxIterations } = task;
  const sessionId = `task-${randomUUID()}`;
  const model = wantedModel(task.model, readAgentHome(home));
  const tools: string[] = [];
  const desk: Desk = {
    signal,
    askedMs: 0,
    takeSteers: () => [],
    emit: (frame) => void (frame.type === 'toolUse' && tools.push(frame.tool_name)),
    ask: (request) => askAtDoor(home, sessionId, request, signal),
  };
  const session = new Session(home, sessionId);
  const employee = { sessionId, session, knownFiles: new Map(), home, folder: process.cwd(), model, role, toolsets };
  const startedAt = performance.now();
  try {
    const end = await runTurn(
      employee,
      { type: 'turn', message: goal, ...(maxIterations && { max_iterations: maxIterations }) },
      desk,
    );
    return {
      ...{ task_index: index, step_name: name, duration_seconds: Math.round(performance.now() - startedAt) / 1000 },
      ...(model.model && { model: model.model }),
      ...(tools.length > 0 && { tool_trace: tools }),
      ...outcomeOf(end),
    };
  } finally {
    forgetAll(home, sessionId);
  }
}

function outcomeOf(end: AgentFrame): Pick<TaskResult, 'status' | 'summary'> & Partial<TaskResult> {
  if (end.type !== 'complete') return { status: 'error', summary: end.type === 'error' ? end.message : '' };
  const { completed, exit_reason, failure, final_message, stats, usage } = end;
  return {
    status: completed ? 'ok' : 'error',
    summary: completed ? final_message : (failure?.message ?? final_message),
    api_calls: stats.model_calls,
    tokens: { input: usage.input_tokens, output: usage.output_tokens },
    ...(exit_reason && { exit_reason }),
  };
}

/** Names of models may have a slash of their own. */
function wantedModel(named: string, { config }: AgentHome): WantedModel {
  const slash = named.indexOf('/');
  const provider = named.slice(0, Math.max(0, slash));
  const providers: Loose = record(config.providers);
  const isKnown = provider !== '' && (provider in providers || provider === record(config.model).provider);
  return isKnown ? { provider, model: named.slice(slash + 1) } : { model: named };
}
