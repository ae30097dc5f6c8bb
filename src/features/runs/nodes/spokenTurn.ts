// A turn of an employee in a step, as the group sees it: it grows while the employee writes, and stands in the transcript before
// anything is made of it.

import { isAbsolute, join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { present } from '../../../base/loose.ts';
import { classifyWorkflowNodeTask } from '../../../core/models/settings/thinking.ts';
import { parseWaitHuman } from '../../conversations/replies/waitHuman.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import { changedFilesOfUtterance } from '../../conversations/turns/reply/changedFiles.ts';
import { saveWorkflowFullOutput } from '../../tasks/runFiles/runFolder.ts';
import type { StepContext } from '../../workflow/engine/executors.ts';
import type { RoleTurnRequest, RoleTurnResult, TurnTag } from '../../workflow/turns/turn.ts';
import type { Attempt } from './attempt.ts';
import { guardDataScope } from './dataScope.ts';
import { type Employee, turnScope } from './employee.ts';
import { LiveUtterance } from './liveUtterance.ts';

type TurnStep = Pick<StepContext, 'nodeId' | 'nodeName' | 'signal'>;

/**
 * What the caller gets once the turn already stands in the transcript. A session in `carried` is
 * then the caller's to hand on or to end.
 */
export interface SpokenTurn extends Pick<RoleTurnResult, 'carried' | 'structuredOutput'> {
  /**
   * The text as the group sees it, after the marks of a question were parsed out and the data
   * scope was checked.
   */
  readonly text: string;
  /** The employee can't go on without an answer. */
  readonly asks: boolean;
  readonly options: readonly string[];
  /** Absolute paths of what it wrote. */
  readonly files: readonly string[];
}

/**
 * Ties a turn to its run, step and chat. The callbacks are wrapped so that they are called on
 * `options` itself, and `onUnattended` also gets the step's id, which the turn doesn't pass.
 */
export function turnTag(attempt: Attempt, { nodeId, signal }: Pick<TurnStep, 'nodeId' | 'signal'>): TurnTag {
  // The turn works in the run's own folder, not in `options.workingDirectory`, which contains it.
  // Relative paths in its tool calls are resolved against the same folder below.
  const { options, runFolder: workingDirectory, runId } = attempt;
  const { conversationId, groupSessionId } = options;
  return {
    ...{ runId, nodeId, groupSessionId, conversationId, workingDirectory, signal },
    registerActiveSession: (sessionId, provider) => options.registerActiveSession(sessionId, provider),
    unregisterActiveSession: (sessionId) => options.unregisterActiveSession(sessionId),
    registerRerunAbort: (id, handle) => options.registerRerunAbort(id, handle),
    unregisterRerunAbort: (id, handle) => options.unregisterRerunAbort(id, handle),
    onUnattended: (text) => options.onUnattended(nodeId, text),
  };
}

export async function speakInGroup(
  attempt: Attempt,
  step: TurnStep,
  employee: Employee,
  turn: Pick<RoleTurnRequest, 'inputText' | 'carried' | 'resume' | 'keepsSession' | 'outputSchema' | 'onProgress'>,
): Promise<SpokenTurn> {
  const { needs, options, runId } = attempt;
  const { model, name, roleId, toolsets } = employee;
  const speaker = { speakerId: roleId, speakerName: name, runId };
  // Making it already shows an empty line in the group, so each way out from here on has to
  // replace or withdraw that line.
  const live = new LiveUtterance((news) => options.emitEvent(news), step.nodeId, speaker);
  let result: RoleTurnResult;
  try {
    result = await needs.runRoleTurn({
      ...turn,
      ...{ roleId, model, toolsets },
      thinkingTask: classifyWorkflowNodeTask({
        name: step.nodeName,
        ...present({ goal: attempt.node(step.nodeId)?.config?.goal }),
        isProjectManager: isPmRoleId(roleId),
      }),
      tag: { ...turnTag(attempt, step), onRuntimeEvent: (event) => live.hear(event) },
      hooks: options.turnGovernance(turnScope(attempt, step)),
      onProgress: (progress) => {
        // The caller hears of progress first, so `modelCalls` has noted the tool calls before the
        // group is shown them.
        turn.onProgress?.(progress);
        live.progress(progress);
      },
    });
  } catch (error) {
    // A failed turn leaves nothing in the transcript, and its half-written line goes away.
    live.drop();
    throw error;
  }
  const { carried, review, structuredOutput, toolCalls, verdict } = result;
  // The question marks are taken out before anything is checked, saved or said, so transcript,
  // file and result share one text.
  const { cleanText, options: offered, waitForHuman } = parseWaitHuman(result.text);
  const text = guardDataScope(attempt, cleanText, toolCalls, step.nodeId);
  const fullOutputPath = await saveWhole(attempt, live.id, text);
  // This has to come before the finished line. It cancels the thoughts and text still waiting on a
  // timer, which could otherwise arrive after the line with the same id.
  live.end();
  const meta = present({ review, verdict, fullOutputPath });
  // The live line's id is used again, so the finished utterance takes its place instead of
  // standing beside it. Empty tool calls and empty `meta` are left out.
  attempt.say(step.nodeId, {
    ...{ id: live.id, speakerId: roleId, speakerName: name, kind: 'node', content: text },
    ...(toolCalls.length > 0 && { toolCalls }),
    ...(Object.keys(meta).length > 0 && { meta }),
  });
  // With the run folder `/work/run`, `out/a.md` becomes `/work/run/out/a.md`, while an absolute
  // path stays as it is.
  const written = changedFilesOfUtterance({ toolCalls }).map((path) =>
    isAbsolute(path) ? path : join(attempt.runFolder, path),
  );
  // The file with the whole output is handed on like those the employee wrote, if it could be
  // saved.
  const files = [...written, ...(fullOutputPath ? [fullOutputPath] : [])];
  return { text, asks: waitForHuman, options: offered, files, carried, structuredOutput };
}

/** Later steps see long outputs in part only. Without the file the output still counts. */
async function saveWhole({ needs, options, runId }: Attempt, id: string, text: string): Promise<string | undefined> {
  try {
    // The `await` matters: without it a failed save would pass by the catch below and fail the
    // step.
    return await saveWorkflowFullOutput(options.workingDirectory, runId, id, text);
  } catch (error) {
    needs.log.warn('groupRelay', 'The whole output of a step could not be saved', { runId, error: messageOf(error) });
    return undefined;
  }
}
