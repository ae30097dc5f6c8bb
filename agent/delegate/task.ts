// One task for one employee, without a conversation: what it did and said stays nowhere but in the result.

import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { type Loose, record } from '../../src/base/loose.ts';
import { Connectors } from '../connectors/connectors.ts';
import type { AgentFrame, TurnFrame, Usage, WorksFor } from '../contract.ts';
import { type AgentHome, readAgentHome } from '../home/agentHome.ts';
import { askHooks } from '../hooks/hooks.ts';
import { forgetAll } from '../memory/forget.ts';
import { Session } from '../memory/session.ts';
import type { WantedModel } from '../model/endpoint.ts';
import type { Desk } from '../turn/desk.ts';
import type { Employee } from '../turn/runningTurn.ts';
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

/** Of a task that is part of something larger. */
export interface Surroundings {
  readonly signal?: AbortSignal;
  /** Whoever names it goes on with what is there, and forgets it in the end. */
  readonly history?: string;
  /** Under this name the desktop knows for whom the task is done. */
  readonly asksAs?: string;
  /** Goes before the task's own. */
  readonly model?: WantedModel | undefined;
  /** What the employee may do. */
  readonly turn?: Partial<TurnFrame>;
  readonly board?: string | undefined;
  takeSteers?(): readonly string[];
  onFrame?(frame: AgentFrame): void;
  onSpent?(usage: Usage): void;
}

/** `file`: what `--for` names, if anything. Fails when it can't be read: it says what the employee may do. */
export function surroundingsIn(file: unknown): Surroundings {
  if (typeof file !== 'string') return {};
  const { asks_as: asksAs, turn }: WorksFor = JSON.parse(readFileSync(file, 'utf8'));
  return { asksAs, turn };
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
  /** `cached` are those of `input` that the provider still had. */
  readonly tokens?: { readonly input: number; readonly output: number; readonly cached: number };
  readonly tool_trace?: readonly string[];
}

export async function carryOutTask(
  home: string,
  task: Task,
  index: number,
  surroundings: Surroundings = {},
): Promise<TaskResult> {
  const { name, goal, role, toolsets, maxIterations } = task;
  const { signal = new AbortController().signal, history, board, turn } = surroundings;
  const sessionId = history ?? `task-${randomUUID()}`;
  const asker = surroundings.asksAs ?? sessionId;
  const agentHome = readAgentHome(home);
  const model = surroundings.model ?? wantedModel(task.model, agentHome);
  const tools: string[] = [];
  const desk: Desk = {
    signal,
    askedMs: 0,
    takeSteers: () => surroundings.takeSteers?.() ?? [],
    emit(frame) {
      if (frame.type === 'toolUse') tools.push(frame.tool_name);
      surroundings.onFrame?.(frame);
    },
    ask: (request) => askAtDoor(home, asker, request, signal),
    onSpent: (usage) => surroundings.onSpent?.(usage),
  };
  const session = new Session(home, sessionId);
  const connectors = new Connectors();
  const known = { sessionId, session, knownFiles: new Map(), connectors };
  const employee: Employee = { ...known, home, folder: process.cwd(), model, role, toolsets, board };
  const startedAt = performance.now();
  const about = { task: goal, sessionId, cwd: process.cwd() };
  try {
    const { decision, reason = '' } = await askHooks(agentHome, 'subagent_start', about, signal);
    if (decision === 'deny') return { task_index: index, step_name: name, status: 'error', summary: reason };
    const end = await runTurn(
      employee,
      {
        ...{ ...turn, type: 'turn', message: goal },
        ...(maxIterations && { max_iterations: maxIterations }),
      },
      desk,
    );
    const outcome = outcomeOf(end);
    await askHooks(agentHome, 'subagent_stop', { ...about, result: outcome.summary }, signal);
    return {
      ...{ task_index: index, step_name: name, duration_seconds: Math.round(performance.now() - startedAt) / 1000 },
      ...(model.model && { model: model.model }),
      ...(tools.length > 0 && { tool_trace: tools }),
      ...outcome,
    };
  } finally {
    await connectors.stop();
    if (history === undefined) forgetAll(home, sessionId);
  }
}

function outcomeOf(end: AgentFrame): Pick<TaskResult, 'status' | 'summary'> & Partial<TaskResult> {
  if (end.type !== 'complete') return { status: 'error', summary: end.type === 'error' ? end.message : '' };
  const { completed, exit_reason, failure, final_message, stats, usage } = end;
  return {
    status: completed ? 'ok' : 'error',
    summary: completed ? final_message : (failure?.message ?? final_message),
    api_calls: stats.model_calls,
    tokens: {
      input: usage.input_tokens + (usage.cache_write_tokens ?? 0),
      output: usage.output_tokens,
      cached: usage.cache_read_tokens ?? 0,
    },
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
