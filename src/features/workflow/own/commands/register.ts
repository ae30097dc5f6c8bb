// What pages ask of the account's own workflows.

import { CodedError } from '../../../../base/codedError.ts';
import { list, present, record, text } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { Registrar } from '../../../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../../../bridge/payloadChecks.ts';
import { rateLimit } from '../../../../bridge/rateLimit.ts';
import type { OwnRun, OwnWorkflow, OwnWorkflowSummary } from '../../../../bridge/requests/ownWorkflows.ts';
import type { LlmNeeds } from '../../../../core/models/calls/llmOnce.ts';
import type { WorkflowDefinition } from '../../document/definition.ts';
import { interjectWorkflowRun } from '../../turns/runningTurns.ts';
import { resolveSideEffect } from '../../turns/sideEffectStore.ts';
import { respondWorkflowConfirm } from '../answers.ts';
import type { OwnWorkflows } from '../ownWorkflows.ts';
import { viewOf } from '../runView.ts';
import { saveWorkflow } from '../saving.ts';
import { reviewResults } from './review.ts';

/**
 * `own` is a function because the signed-in person can change while the handlers stay registered;
 * a kept result could belong to the previous account.
 */
export interface OwnWorkflowCommandNeeds {
  /** Of whoever is signed in. */
  readonly own: () => OwnWorkflows;
  readonly isSignedIn: () => boolean;
  readonly llm: LlmNeeds;
}

const MAX_REMARK_CHARS = 100_000;

export function registerOwnWorkflows({ handle }: Registrar, needs: OwnWorkflowCommandNeeds): void {
  const { llm } = needs;
  // Each handler that touches workflows goes through this, so the sign-in is checked per request
  // and before `needs.own` is called.
  const own = () => {
    if (needs.isSignedIn()) return needs.own();
    throw new CodedError('NOT_SIGNED_IN', t('请先登录后再使用'));
  };

  handle('WORKFLOW_LIST', async () => {
    const { store } = own();
    // One read serves all workflows. One whose runs all lie outside these 500 is listed without a
    // run.
    const runs = await own().runs({ limit: 500 });
    // `createdAt` must be taken before `updatedAt`, whose default uses it; a workflow with neither
    // date gets 0 and sorts last. `map` makes a new array, so sorting leaves the store's list as
    // it was.
    return store
      .all()
      .map(({ createdAt = 0, description, id, name, updatedAt = createdAt }): OwnWorkflowSummary => {
        const run = runs.find(({ workflowId }) => workflowId === id);
        return present({ id, name, description, updatedAt, run });
      })
      .sort((one, other) => other.updatedAt - one.updatedAt);
  });
  // An unknown id is answered with null, not undefined.
  handle('WORKFLOW_GET', ({ workflowId }) => shown(own().store.get(text(workflowId))) ?? null);
  // Only `id` and `name` are checked here; the rest goes to `saveWorkflow` as sent. Pages get back
  // what was saved, not what they sent.
  handle('WORKFLOW_SAVE', async (workflow) => {
    validatePayload(workflow, 'WORKFLOW_SAVE', { id: 'string', name: 'string' });
    const saved = await saveWorkflow(own(), workflow);
    llm.log.info('workflow', '工作流已保存', { workflowId: saved.id, steps: saved.nodes.length });
    return shown(saved) as OwnWorkflow;
  });
  handle('WORKFLOW_REMOVE', async ({ workflowId }) => {
    await own().remove(text(workflowId));
    return { ok: true };
  });

  // Values are turned into text one by one. Only an exact `true` makes a dry run, so a missing or
  // odd flag starts a real one.
  handle('WORKFLOW_START', async ({ dryRun, estimateId, input, workflowId }) => {
    const given = Object.entries(record(input)).map(([key, value]) => [key, text(value)] as const);
    const { id } = await own().start({
      workflowId: text(workflowId),
      input: Object.fromEntries(given),
      dryRun: dryRun === true,
      estimateId: text(estimateId),
    });
    return (await viewOf(own(), id)) as OwnRun;
  });
  // The limit comes first, so a refused request starts nothing.
  handle('WORKFLOW_RETRY', async ({ runId }) => {
    rateLimit('WORKFLOW_RETRY', 10);
    const { id } = await own().retry(text(runId));
    return (await viewOf(own(), id)) as OwnRun;
  });
  // `ok` is the engine's own answer, asked for once the workflows are ready.
  handle('WORKFLOW_CANCEL', async ({ runId }) => {
    await own().ready();
    return { ok: own().engine.cancelRun(text(runId)) };
  });
  // Length is measured after trimming: 100,000 characters pass, one more is refused.
  handle('WORKFLOW_INTERJECT', ({ message, runId }) => {
    const words = text(message).trim();
    if (words === '' || words.length > MAX_REMARK_CHARS) {
      throw new CodedError('INVALID_REMARK', t('发言不能为空或超过长度限制'));
    }
    return interjectWorkflowRun(own().engine, text(runId), words);
  });
  // Anything but an exact `true` counts as not approved; for a question that requires a reply,
  // that is refused and the question stays open. `targetNodeIds` is left out unless it is an
  // array, so an empty choice remains distinct from none given.
  handle('WORKFLOW_CONFIRM', ({ approved, nodeId, reply, runId, selectedOption, targetNodeIds }) =>
    respondWorkflowConfirm(own(), {
      ...{ runId: text(runId), nodeId: text(nodeId), approved: approved === true },
      ...{ reply: text(reply), selectedOption: text(selectedOption) },
      ...(Array.isArray(targetNodeIds) && { targetNodeIds: list(targetNodeIds).map((id) => text(id)) }),
    }),
  );
  // The outcome is checked against the two words before the store is asked to settle anything.
  handle('WORKFLOW_SIDE_EFFECT_SETTLE', async ({ effectKey, note, outcome }) => {
    const settled = oneOf(['succeeded', 'failed'], outcome);
    await resolveSideEffect(own().needs.sideEffects, text(effectKey), settled, text(note));
    return { ok: true };
  });
  handle('WORKFLOW_RUN_GET', ({ runId }) => viewOf(own(), text(runId)));
  // A limit that isn't a number is left out, so `runs` decides for itself.
  handle('WORKFLOW_RUN_LIST', ({ limit, workflowId }) =>
    own().runs({ workflowId: text(workflowId), ...(typeof limit === 'number' && { limit }) }),
  );
  // Limited before the model is called. It works on the results the page sends, so it asks neither
  // for a run nor for `own`.
  handle('WORKFLOW_PM_REVIEW', (asked) => {
    rateLimit('WORKFLOW_PM_REVIEW', 12);
    return reviewResults(llm, asked);
  });
}

/** Pages give it back as it is. */
const shown = (workflow: WorkflowDefinition | undefined) => workflow as OwnWorkflow | undefined;
