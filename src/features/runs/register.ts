// What pages ask of the runs of tasks.

import { type Loose, list, record, text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import { type RunStartNeeds, rerunTaskFromNode } from '../tasks/commands/start.ts';
import type { RunOrchestrator } from './orchestrator.ts';
import { filesOf, rollBack, transcriptOf, verdictOf } from './reads.ts';

/**
 * Connects what pages send about runs with the code that answers. Payloads arrive loose, so
 * handlers first turn their fields into text, lists, records or one of a few allowed words.
 * Answers to cards and set-up forms go to parts of the orchestrator; rollback, transcript, files
 * and verdict go to the functions of `reads.ts`, with `runs.reading()` called anew for each
 * request.
 */
export interface RunHandlerNeeds extends RunStartNeeds {
  readonly runs: RunOrchestrator;
}

export function registerTaskRunHandlers({ handle }: Registrar, needs: RunHandlerNeeds): void {
  const { runs } = needs;
  // Picks the two ids and drops the rest, so whatever else a page put into its payload goes no
  // further.
  const cardOf = ({ runId, nodeId }: Loose) => ({
    runId: text(runId),
    nodeId: text(nodeId),
  });

  handle('WORKSPACE_TASK_RUN_RERUN', ({ workspaceId, departmentId, taskId, message, ...from }) =>
    rerunTaskFromNode(needs, {
      ...{ workspaceId: text(workspaceId), departmentId: text(departmentId), taskId: text(taskId) },
      ...cardOf(from),
      ...(message !== undefined && { message: text(message) }),
    }),
  );
  // Only a literal `true` approves: the string 'true' or 1 counts as a refusal. `targetNodeIds` is
  // left out when absent, which keeps "none given" apart from an empty list.
  handle('WORKSPACE_TASK_RUN_CONFIRM', ({ approved, reply, selectedOption, targetNodeIds, ...card }) =>
    runs.cards.respondHumanConfirm(cardOf(card), {
      approved: approved === true,
      reply: text(reply),
      selectedOption: text(selectedOption),
      ...(targetNodeIds !== undefined && { targetNodeIds: list(targetNodeIds) }),
    }),
  );
  // Whatever is not 'dependency', a missing `kind` included, holds the automatic release of an
  // ordinary card.
  handle('WORKSPACE_TASK_RUN_HOLD', ({ kind, ...card }) =>
    kind === 'dependency' ? runs.dependencyCards.hold(cardOf(card)) : runs.cards.holdAutoRelease(cardOf(card)),
  );
  handle('WORKSPACE_TASK_RUN_SET_UP', ({ action, values, ...card }) =>
    runs.depGate.submit({ ...cardOf(card), action: oneOf(['apply', 'skip'], action), values: record(values) }),
  );
  handle('WORKSPACE_TASK_RUN_ROLLBACK', ({ mode, dryRun, ...step }) =>
    rollBack(runs.reading(), {
      ...cardOf(step),
      mode: oneOf(['retry_node', 'rerun_from'], mode),
      dryRun: dryRun === true,
    }),
  );
  handle('WORKSPACE_TASK_RUN_TRANSCRIPT', ({ runId, nodeId }) =>
    transcriptOf(runs.reading(), text(runId), text(nodeId)),
  );
  handle('WORKSPACE_TASK_RUN_FILES', ({ runId }) => filesOf(runs.reading(), text(runId)));
  handle('WORKSPACE_TASK_RUN_VERDICT_GET', ({ runId }) => verdictOf(runs.reading(), text(runId)));
}
