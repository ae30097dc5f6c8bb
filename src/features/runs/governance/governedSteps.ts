// Puts a run's governance around the work of its employees: a step waits while the run is held, begins with a look at its folder,
// and ends with a note of what it changed. What fails for a passing reason is tried again.

import { setTimeout as wait } from 'node:timers/promises';
import { NO_TOOLS } from '../../../../agent/contract.ts';
import { i18nMsg } from '../../../base/texts/messages.ts';
import { t } from '../../../base/texts/translate.ts';
import { GOVERNANCE_CONFIRM_OPTIONS } from '../../../bridge/vocabulary/longTaskCards.ts';
import { isTransientChannelError } from '../../../core/models/calls/channelError.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import { marksOf, type WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { isStopped, stoppedError } from '../../workflow/stopped.ts';
import { IncompleteTurnError } from '../../workflow/turns/completion.ts';
import { askCard } from '../cards/ask.ts';
import { lackingText } from './accept.ts';
import { isGovernedNode } from './governed.ts';
import { TRANSIENT_BACKOFF_MS, TRANSIENT_RETRY_MAX } from './limits.ts';
import type { RunGovernance } from './runGovernance.ts';
import { type DoubtfulStep, needsUpstream, upstreamNotes, upstreamOf } from './upstream.ts';

/**
 * The type admits `undefined` so that an error without a kind can be looked up as it is; it isn't
 * in the set and therefore isn't tried again.
 */
const PASSING_FAILURES: ReadonlySet<string | undefined> = new Set(['server_overloaded', 'network']);

/**
 * Returns a copy of the executors in which `llmCall`, and `dynamicRun` if there is one, are
 * wrapped; the others are passed on as they are. The order within `llmCall` matters: wait, settle
 * whether the step is skipped, begin the attempt, do the work, finish.
 */
export function withNodeGovernance(executors: WorkflowExecutors, governance: RunGovernance): WorkflowExecutors {
  const { needs } = governance;
  const { dynamicRun } = executors;
  return {
    ...executors,
    ...(dynamicRun && { dynamicRun: sharedWork(governance, dynamicRun) }),
    async llmCall(prompt, roleId, step, model) {
      const { nodeId, signal } = step;
      // Comes before everything else, so that a held run neither puts up a card nor begins an
      // attempt. Steps that aren't governed wait here, too.
      await governance.waitIfPaused(signal);
      const node = needs.workflow.nodes.find(({ id }) => id === nodeId);
      if (!node || !isGovernedNode(node)) return executors.llmCall(prompt, roleId, step, model);

      const doubtful = upstreamOf(governance, node);
      // One skipped step that this one needs is enough to ask, and only the first is asked about.
      // The other doubtful ones still reach the employee through the anchor.
      const skipped = doubtful.find(({ node: before, status }) => status === 'skipped' && needsUpstream(node, before));
      if (skipped && (await isSkippedToo(governance, node, skipped, signal))) {
        const note = t('「{p0}」没有结果', { p0: nameOf(skipped.node) });
        // Marked like the step before it, so that steps which build on this one find it skipped in
        // their turn. The employee isn't called, and the text returned stands as the step's
        // result.
        governance.markSkipped(nodeId, note);
        return t('（这一步已跳过：{note}）', { note });
      }
      // Stands outside the `try`: if beginning fails, there is no attempt to finish. Retries all
      // happen within this one attempt.
      const attempt = await governance.begin(node, signal, anchorOf(governance, node, doubtful));
      try {
        return await patiently(governance, node, signal, () => executors.llmCall(prompt, roleId, step, model));
      } finally {
        // Runs after a failure as well, so that an attempt is closed whether the work returned or
        // threw.
        await governance.finish(attempt);
      }
    },
  };
}

/**
 * Wraps work that is shared among helpers. The step has to be begun before they start, or files
 * they write would look as if they had been there before.
 */
const sharedWork =
  (governance: RunGovernance, dynamicRun: NonNullable<WorkflowExecutors['dynamicRun']>): typeof dynamicRun =>
  async (request) => {
    const { approvalContext, ast, signal } = request;
    await governance.waitIfPaused(signal);
    const node = governance.needs.workflow.nodes.find(({ id }) => id === approvalContext.nodeId);
    // Whoever plans has no tools.
    const mayWrite = ast.stages.some(({ toolsets }) => !toolsets.includes(NO_TOOLS));
    // One stage without NO_TOOLS is enough; a request whose stages all carry it goes through
    // without beginning anything.
    if (node && mayWrite && isGovernedNode(node)) await governance.beginSharing(node);
    return dynamicRun(request);
  };

async function isSkippedToo(
  { needs }: RunGovernance,
  node: WorkflowNode,
  { node: before, note }: DoubtfulStep,
  signal: AbortSignal,
): Promise<boolean> {
  // Approving means skipping, which is also what happens if nobody answers.
  const { choice } = await askCard(needs, {
    ...{ cardId: node.id, nodeName: nameOf(node), source: 'upstream_skipped', signal },
    question: t('「{node}」要用「{before}」的结果，但那一步被跳过了。这一步也跳过吗？', {
      node: nameOf(node),
      before: nameOf(before),
    }),
    detail: note,
    options: GOVERNANCE_CONFIRM_OPTIONS.upstream_skipped,
    ...{ approveChoice: 'skip', rejectChoice: 'run' },
    unattended: { choice: 'skip', label: t('这一步也跳过，不多花费'), action: t('这一步也跳过') },
  });
  // A stop while the card is open mustn't be taken for a choice, so the signal is checked before
  // the answer is used.
  if (signal.aborted) throw stoppedError();
  return choice === 'skip';
}

/** Also what the judge of an earlier run missed. */
function anchorOf(
  { needs, state }: RunGovernance,
  node: WorkflowNode,
  doubtful: readonly DoubtfulStep[],
): string | undefined {
  // Set when the state of an earlier run was adopted; in a run without one there is nothing to
  // add.
  const before = state.priorAcceptance?.[node.id];
  const parts = [
    needs.anchor(node, upstreamNotes(doubtful)),
    before && t('上一次运行里，这一步没有通过验收。{lacking}', { lacking: lackingText(before) }),
  ];
  // Empty parts fall out, and if none is left the result is `undefined`, not an empty text.
  return parts.filter(Boolean).join('\n\n') || undefined;
}

/** Nothing is done twice: a step whose tools changed something says that it mustn't be tried again. */
async function patiently<Result>(
  governance: RunGovernance,
  node: WorkflowNode,
  signal: AbortSignal,
  work: () => Promise<Result>,
): Promise<Result> {
  // `retries` is the number of the retry that would come next. With a maximum of 3 the work is
  // called at most four times, with three waits of 15 seconds between: the fourth failure finds
  // `retries` at 4 and is thrown.
  for (let retries = 1; ; retries++) {
    try {
      return await work();
    } catch (error) {
      const { __workflowNoRetry, __workflowRerun } = marksOf(error);
      // Stops, errors that forbid a retry and requests for a rerun are decisions, not failures.
      // Trying again would override them.
      const isOver = signal.aborted || isStopped(error) || __workflowNoRetry || __workflowRerun;
      if (isOver || retries > TRANSIENT_RETRY_MAX || !passesByItself(error)) throw error;
      const values = { p0: nameOf(node), s: TRANSIENT_BACKOFF_MS / 1000, n: retries, max: TRANSIENT_RETRY_MAX };
      governance.say(node.id, i18nMsg('「{p0}」暂时连不上模型，{s} 秒后再试（{n}/{max}）', values));
      await backoff(governance, signal);
    }
  }
}

/**
 * For an incomplete turn only its kind of failure counts; other errors are left to the check for
 * channel errors.
 */
const passesByItself = (error: unknown): boolean =>
  error instanceof IncompleteTurnError ? PASSING_FAILURES.has(error.failureKind) : isTransientChannelError(error);

/** Ends at once when the run is stopped. */
async function backoff({ needs }: RunGovernance, signal: AbortSignal): Promise<void> {
  const { retrySleep = (ms: number) => wait(ms, undefined, { signal }) } = needs;
  await retrySleep(TRANSIENT_BACKOFF_MS).catch(() => {}); // only a stop ends it early
  // The catch above swallows the broken-off wait, so without this check a stopped run would call
  // the model once more.
  if (signal.aborted) throw stoppedError();
}
