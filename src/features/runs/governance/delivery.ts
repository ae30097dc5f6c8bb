// Decides what becomes of a step's result when its employee's turn is over: it is handed on, made better, or a person decides.

import { i18nMsg } from '../../../base/texts/messages.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import { connectorRequest, skillRequest } from '../../../bridge/vocabulary/replyMarks.ts';
import { parseWaitHuman } from '../../conversations/replies/waitHuman.ts';
import { unresolvedMissing } from '../../set-up/requirements/missing.ts';
import { nameOf } from '../../workflow/document/definition.ts';
import { stoppedError } from '../../workflow/stopped.ts';
import { isIncomplete } from '../../workflow/turns/completion.ts';
import type { DeliveredTurn, DeliveryDecision } from '../../workflow/turns/turnHooks.ts';
import { makeVerdict } from '../acceptance/acceptance.ts';
import { breakerKindOf } from '../cards/breakerKind.ts';
import { accept, handOn, lackingBefore } from './accept.ts';
import type { NodeAttempt } from './attempt.ts';
import { askAtLimit } from './breaker.ts';
import { ABNORMAL_OUTPUT_MIN_CHARS } from './limits.ts';
import { limitsOf } from './meter.ts';
import type { RunGovernance } from './runGovernance.ts';
import { usageText } from './usage.ts';

/** Nothing: the turn's own end counts. */
export async function decideDelivery(
  governance: RunGovernance,
  attempt: NodeAttempt,
  end: DeliveredTurn,
): Promise<DeliveryDecision | undefined> {
  attempt.toolCalls = joinedCalls(attempt.toolCalls, end.toolCalls);
  attempt.declared = end.declaredDeliverables ?? attempt.declared;
  const isCut = end.outcome !== undefined && isIncomplete(end.outcome);
  const now = isCut ? (end.deliverText ?? end.text) : end.text;
  if (!isCut && isUnfinished(now, end.toolCalls)) return { action: 'deliver' };
  const said = [attempt.priorText, now].filter((part) => part.trim() !== '').join('\n\n');
  const decision = isCut
    ? await decideCutTurn(governance, attempt, end, now, said)
    : await accept(governance, attempt, said);
  if (attempt.signal.aborted) return { action: 'fail', error: stoppedError() };
  if (decision?.action !== 'continue') return decision;
  // A whole reply takes the place of the one before, a piece is continued.
  if (isCut && !hasResult(now)) return { ...decision, dropsText: true };
  attempt.priorText = isCut ? said : '';
  return decision;
}

/** The employee asks for an answer, a connector or a skill, and begins anew once it has that. */
const isUnfinished = (reply: string, calls: readonly ToolCallRecord[]): boolean =>
  parseWaitHuman(reply).waitForHuman ||
  reply.search(connectorRequest) >= 0 ||
  reply.search(skillRequest) >= 0 ||
  unresolvedMissing(calls, { failed: false, reply }).length > 0;

async function decideCutTurn(
  governance: RunGovernance,
  attempt: NodeAttempt,
  { outcome }: DeliveredTurn,
  now: string,
  said: string,
): Promise<DeliveryDecision | undefined> {
  const kind = breakerKindOf(outcome, attempt.meter, limitsOf(attempt.meter));
  if (!kind) return undefined;
  if (kind === 'steps' && hasResult(now) && isRework(governance, attempt)) {
    return handOnUnfinished(governance, attempt, said);
  }
  return askAtLimit(governance, attempt, kind, said);
}

const hasResult = (said: string): boolean => said.trim().length >= ABNORMAL_OUTPUT_MIN_CHARS;

const isRework = ({ state }: RunGovernance, { node: { id } }: NodeAttempt): boolean =>
  (state.acceptanceReruns[id] ?? 0) > 0 || state.priorAcceptance?.[id] !== undefined;

/** A result was there before: it is handed on with what it still lacks, and people decide whether it is revised once more. */
async function handOnUnfinished(
  governance: RunGovernance,
  attempt: NodeAttempt,
  said: string,
): Promise<DeliveryDecision> {
  const { meter, node } = attempt;
  const missing = lackingBefore(governance, node.id);
  governance.flag(node.id, 'breaker_steps', usageText('steps', meter));
  governance.say(node.id, i18nMsg('「{p0}」用完步数时还没改完，先按现有内容交付。', { p0: nameOf(node) }));
  const rounds = governance.state.acceptanceReruns[node.id] ?? 0;
  const humanAction = t('看一看这一步的结果。要再改的话，写下意见，从这一步继续。');
  const verdict = makeVerdict(node.id, 'failed_advisory', rounds + 1, Date.now(), undefined, { missing, humanAction });
  return handOn(governance, attempt, verdict, said);
}

/** A turn that goes on tells of its earlier calls, too. */
function joinedCalls(earlier: readonly ToolCallRecord[], calls: readonly ToolCallRecord[]): readonly ToolCallRecord[] {
  const byId = new Map([...earlier, ...calls].map((call) => [call.toolUseId, call]));
  return [...byId.values()];
}
