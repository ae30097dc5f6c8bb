// What windows are told of the runs of the account's own workflows, and what else happens when a run or a step ends: its files,
// its costs and the chat of its expert team are brought up to date. Events keep their order.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { present, text } from '../../../base/loose.ts';
import { type OneAtATime, workQueue } from '../../../base/workQueue.ts';
import type { StepUsage, WorkflowRunEvent } from '../../../bridge/requests/ownWorkflows.ts';
import { nameOf, type WorkflowNode } from '../document/definition.ts';
import type { WorkflowEvents } from '../engine/events.ts';
import type { WorkflowRun } from '../engine/run.ts';
import { keepArtifacts } from './artifacts.ts';
import { MAIN_INPUT, requestOf } from './attempts.ts';
import { settleRunEstimate } from './estimates.ts';
import type { OwnWorkflows } from './ownWorkflows.ts';
import { unmasked } from './results.ts';
import { isExpertWorkflow } from './taskConversation.ts';

/**
 * Only the kind and the run have to be given; tell fills in the rest that windows need.
 */
type Told = Pick<WorkflowRunEvent, 'kind' | 'runId'> & Partial<WorkflowRunEvent>;

/**
 * The node is missing when an event concerns the run as a whole.
 */
interface Happened {
  readonly run: WorkflowRun;
  readonly node?: WorkflowNode;
}

/** Gives what tells windows of everything else. */
export function forwardEvents(own: OwnWorkflows): (event: Told) => void {
  const { engine, needs } = own;
  const { log, taskRecords } = needs;
  // One queue for all runs together. Unmasking a result takes time, and without the queue a later
  // event could overtake an earlier one.
  const inOrder: OneAtATime = workQueue();
  // Failures end in the log, so the callers can let go of the promise without an unhandled
  // rejection.
  const quietly = (work: () => Promise<unknown>, what: string) =>
    inOrder(work).catch((error) => log.warn('workflow', what, { error: messageOf(error) }));

  const tell = (event: Told): void => {
    // The event is spread last, so its own workflowId and time win over these defaults.
    needs.emit({ workflowId: '', at: Date.now(), ...event });
  };

  function forward(kind: keyof WorkflowEvents, { node, run }: Happened, more: Partial<WorkflowRunEvent> = {}): void {
    // The time and the workflow are taken now and not inside the queued work, which may run much
    // later, when the workflow has been changed or removed.
    const at = Date.now();
    const { id: runId, workflowId } = run;
    const workflow = own.store.get(workflowId);
    // Undefined for events of the whole run; spreading that adds no fields.
    const ofNode = node && { nodeId: node.id, nodeName: nameOf(node) };
    void quietly(async () => {
      const event = { kind, runId, workflowId, at, taskName: workflow?.name, ...ofNode, ...more };
      // Done before windows are told, and the chat of the expert team below gets the same unmasked
      // text.
      if (typeof event.result === 'string') event.result = await unmasked(needs, runId, event.result);
      tell(present(event));
      // From here on only the chat is concerned, and other workflows have none that follows them.
      if (!workflow || !isExpertWorkflow(workflow)) return;
      const question = text(more.question);
      // Only the start carries what the user asked for. A run without a checkpoint counts as one
      // with an empty request.
      const said = kind === 'run:started' ? requestOf(run.checkpoint?.variables ?? { [MAIN_INPUT]: '' }) : '';
      await own.experts.follow(
        { kind, runId, workflowId, at, question, nodeType: node?.type, result: event.result },
        said,
      );
    }, '工作流的动态没有送达');
  }

  // The event is merely queued by forward, while the records, the notice and the estimate are
  // dealt with at once.
  function ended(kind: 'run:completed' | 'run:failed' | 'run:cancelled', run: WorkflowRun, error?: string): void {
    const { id: runId, interrupted } = run;
    forward(kind, { run }, { error, interrupted });
    const status = kind === 'run:completed' ? 'success' : kind === 'run:failed' ? 'failed' : 'cancelled';
    // An interrupted run may go on after the next start, so its record stays open and nobody is
    // told that it ended.
    if (!interrupted) {
      taskRecords?.finishRun(runId, status, error);
      own.notifyEnd(run);
    }
    // Interrupted runs are settled too. The estimate is taken out of its map on the way, so a
    // second end of the same run finds none unless a new one was set.
    settleRunEstimate(own, runId);
    if (status === 'failed') log.warn('workflow', '工作流失败', { runId, error });
    else log.info('workflow', status === 'success' ? '工作流完成' : '工作流已停止', { runId, reason: error });
  }

  engine.on('run:started', (event) => forward('run:started', event));
  engine.on('run:completed', ({ run }) => ended('run:completed', run));
  engine.on('run:failed', ({ error, run }) => ended('run:failed', run, error));
  engine.on('run:cancelled', ({ error, run }) => ended('run:cancelled', run, error));
  engine.on('run:interjection', ({ interjection, run }) => forward('run:interjection', { run }, { interjection }));
  engine.on('node:entered', (event) => forward('node:entered', event));
  engine.on('node:failed', ({ error, ...event }) => forward('node:failed', event, { error }));
  engine.on('node:waiting_human', ({ question, ...event }) => forward('node:waiting_human', event, { question }));
  engine.on('node:side_effect', ({ action, businessKey, effectKey, ...event }) =>
    forward('node:side_effect', event, { action, businessKey, effectKey }),
  );
  // Told as spent, since usage in these events is the StepUsage of a completed step.
  engine.on('node:scale_out', ({ node, run, usage: spent, ...report }) =>
    forward('node:scale_out', { node, run }, { ...report, spent }),
  );
  engine.on('node:rerun', ({ feedback, reason, ...event }) => {
    // Runs outside the queue, so the new attempt is on record before windows hear of it.
    taskRecords?.attemptRun(event.run.id);
    forward('node:rerun', event, { reason, feedback });
  });
  engine.on('node:human_reminder', ({ escalateTo, kind, question, ...event }) => {
    // The kind of reminder moves to its own field, because kind already names the event.
    forward('node:human_reminder', event, { reminder: kind, escalateTo, question });
    own.notifyQuestion(event.run, event.node.id, question, true);
  });
  engine.on('node:completed', ({ durationMs, node, result, run }) => {
    // Without a traced usage the duration is not told either, as both travel in one object.
    const spent = needs.runTraces().usageOf(run.id, node.id);
    const usage: StepUsage | undefined = spent && { ...spent, durationMs };
    if (usage) own.steps.change(run.id, node.id, { usage });
    forward('node:completed', { node, run }, { result, usage });
    // Queued after the event of completion, so windows hear of the step first. The result used
    // here is the one the engine gave, not the unmasked copy.
    void quietly(async () => {
      const workflow = own.store.get(run.workflowId);
      // The end gives once more what the steps before it gave.
      if (node.type !== 'end') await needs.artifacts.recordFromResult(run.id, result);
      await keepArtifacts(needs, run, workflow);
    }, '专家团产出清单保存失败');
  });
  return tell;
}
