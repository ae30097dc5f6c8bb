// What a person says to a run that goes on. Employees at work hear it at once, later steps read it in their task.

import { t } from '../../base/texts/translate.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import type { TaskRun } from './taskRun.ts';

export type Interjected =
  | { readonly ok: false; readonly code: 'NOT_RUNNING'; readonly message: string }
  | {
      readonly ok: true;
      /** "steer": it is with whoever is at work. "append": nobody is, the next step begins with it. */
      readonly mode: 'rerun' | 'steer' | 'queued' | 'append';
    };

export interface Interjection {
  readonly message: string;
  /** Those at work begin anew, and follow it. */
  readonly rerun?: boolean;
}

export async function interject(
  engine: Pick<WorkflowEngine, 'interjectScaleOut' | 'noteInterjection'>,
  run: TaskRun | undefined,
  { message, rerun = false }: Interjection,
): Promise<Interjected> {
  if (!run?.isActive()) return { ok: false, code: 'NOT_RUNNING', message: t('这次运行已经结束，不能再补充') };
  const { currentNodeId: nodeId, runId } = run;
  const words = message.trim();
  const speaker = { speakerId: 'user', speakerName: t('我'), kind: 'interjection' } as const;
  run.say({ ...speaker, runId, ...(nodeId && { nodeId }), content: words });
  const mode = await deliver(engine, run, words, rerun);
  // That a step is to be done again is no business of those after it.
  if (!rerun || mode !== 'rerun') engine.noteInterjection(runId, words);
  return { ok: true, mode };
}

async function deliver(
  engine: Pick<WorkflowEngine, 'interjectScaleOut'>,
  run: TaskRun,
  words: string,
  rerun: boolean,
): Promise<Extract<Interjected, { ok: true }>['mode']> {
  const turns = [...run.turns];
  const helpers = engine.interjectScaleOut(run.runId, words, rerun).catch(() => undefined);
  const abortAll = () => turns.filter((turn) => turn.abort(words, rerun ? 'redo' : 'interject')).length > 0;
  if (rerun && abortAll()) return 'rerun';
  const answers = rerun ? [] : await Promise.all(turns.map((turn) => turn.steer(words).catch(() => 'unavailable')));
  if (answers.includes('queued')) return 'queued';
  const { rerun: begunAnew, steered } = (await helpers) ?? {};
  if (begunAnew) return 'rerun';
  if (answers.includes('steered') || steered) return 'steer';
  return abortAll() ? 'rerun' : 'append';
}
