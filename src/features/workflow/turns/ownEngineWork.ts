// Steps that the application's own agent does by itself: a collaboration that is written down, and one goal handed over whole.

import { CodedError } from '../../../base/codedError.ts';
import { number, record, text } from '../../../base/loose.ts';
import { buildAgentResponseLanguageDirective } from '../../../base/texts/replyLanguage.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { QuorvaneAgentEngine } from '../../../core/engines/own/ownEngine.ts';
import type { CollabOptions, CollabResult, DelegateOptions } from '../engine/executors.ts';
import { stoppedError } from '../stopped.ts';
import { nodePickedResourcesNote, type PickedResources } from './pickedResources.ts';

export type OwnEngineWork = Pick<QuorvaneAgentEngine, 'runCollab' | 'delegate'>;

export async function collaborate(
  engine: OwnEngineWork,
  options: CollabOptions,
  workingDirectory: string | undefined,
): Promise<CollabResult> {
  const { signal, yaml } = options;
  const { maxWorkers, reducer, stopOnError } = options as Partial<Parameters<typeof engine.runCollab>[0]>;
  const raw = await engine.runCollab({
    ...{ yaml: text(yaml), reducer, stopOnError, maxWorkers },
    ...{ signal, workingDirectory },
  });
  if (signal.aborted) throw stoppedError();
  const { error_count, final_output, success_count } = record(raw);
  return {
    finalOutput: text(final_output),
    successCount: number(success_count),
    errorCount: number(error_count),
    raw,
  };
}

export interface Delegation extends Pick<DelegateOptions, 'goal' | 'role' | 'model' | 'signal' | 'toolsets'> {
  readonly picked: PickedResources;
  readonly workingDirectory: string | undefined;
  /** Says to people that it went wrong, and why. */
  readonly failed: (why: string) => string;
}

/** Gives what came of it. */
export async function delegateWork(engine: OwnEngineWork, delegation: Delegation): Promise<string> {
  const { failed, goal, model, picked, role, signal, toolsets, workingDirectory } = delegation;
  const answer = record(
    await engine.delegate({
      goal: [buildAgentResponseLanguageDirective(getLocale()), '', goal].join('\n') + nodePickedResourcesNote(picked),
      ...{ role, model, toolsets, signal, workingDirectory },
    }),
  );
  if (signal.aborted) throw stoppedError();
  const errors = number(answer.error_count);
  if (answer.status === 'error' || errors > 0) {
    throw new CodedError('DELEGATION_FAILED', failed(text(answer.error) || t('{p0} 步出错', { p0: errors })));
  }
  return text(answer.final_output) || text(answer.summary);
}
