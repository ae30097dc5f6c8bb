// Steps that the application's own agent does by itself: the group hears what came of them.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import type { CollabOptions, CollabResult, DelegateOptions } from '../../workflow/engine/executors.ts';
import { collaborate, delegateWork } from '../../workflow/turns/ownEngineWork.ts';
import { toolsetsFor } from '../../workflow/turns/stepTools.ts';
import type { Attempt } from './attempt.ts';
import { pickedFor } from './employee.ts';

/**
 * Runs a collab step on the application's own engine and puts the final output into the transcript
 * before the step returns.
 */
export const collaborations =
  (attempt: Attempt) =>
  async (options: CollabOptions): Promise<CollabResult> => {
    // Looked up when the step runs, and refused before the work folder is created.
    const work = attempt.needs.ownEngine();
    if (!work) throw new CodedError('ENGINE_UNAVAILABLE', t('collab 节点要求 quorvane-agent 引擎已注册'));
    const result = await collaborate(work, options, await runOf(attempt));
    sayUnlessBlank(attempt, options.nodeId, 'collab', 'Collab', result.finalOutput);
    return result;
  };

/**
 * Like a collab step, but with the resources picked for the node, and spoken by the step's role if
 * it has one.
 */
export const delegations =
  (attempt: Attempt) =>
  async (options: DelegateOptions): Promise<string> => {
    const { nodeId, role } = options;
    const work = attempt.needs.ownEngine();
    if (!work) throw new CodedError('ENGINE_UNAVAILABLE', t('delegate 节点要求 quorvane-agent 引擎已注册'));
    // Resolved once, so that the resources handed over and the toolsets derived from them agree.
    const picked = pickedFor(attempt, nodeId);
    const output = await delegateWork(work, {
      ...options,
      picked,
      toolsets: toolsetsFor(options.toolsets, picked),
      run: await runOf(attempt),
      failed: (p0) => t('delegate 失败: {p0}', { p0 }),
    });
    // Without a role the utterance goes out under a general name.
    const speaker = role ? attempt.options.resolveRoleName(role) : 'Delegate';
    sayUnlessBlank(attempt, nodeId, role ?? 'delegate', speaker, output);
    return output;
  };

/**
 * Goes through workFolder and not the plain path, because the folder must exist before the engine
 * works in it.
 */
const runOf = async (attempt: Attempt) => ({
  runId: attempt.runId,
  conversationId: attempt.options.conversationId,
  workingDirectory: await attempt.workFolder(),
});

/**
 * Blank output makes no utterance, though the step still returns it to the run.
 */
function sayUnlessBlank(attempt: Attempt, nodeId: string, speakerId: string, speakerName: string, content: string) {
  if (content.trim() !== '') attempt.say(nodeId, { speakerId, speakerName, content, kind: 'node' });
}
