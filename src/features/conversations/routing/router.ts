// Decides where something leads that somebody writes before any chat is chosen: to an employee, a group, or a place of the
// window. It opens nothing itself. Plain words decide at once; only what they leave open costs a model's moment. It never
// fails: whoever can't be matched gets the general assistant.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { DestinationClass, IntentRoute, SmartRoute } from '../../../bridge/requests/intentRoutes.ts';
import { humanizeLlmError } from '../../../core/models/calls/replyErrors.ts';
import type { LoadedRole } from '../roles/catalogue.ts';
import type { DecisionLog } from './decisionLog.ts';
import { targetOf } from './destinations.ts';
import { openGate, parseSmartRouteOptions, type RouteGate, routeGate, type SmartRouteOptions } from './gate.ts';
import {
  groupRoute,
  heuristicRoute,
  scoreTaskLikelihood,
  singleRoute,
  TASK_SCORE_THRESHOLD,
} from './heuristicRoute.ts';
import { pickTaskMembers, singleTarget } from './members.ts';
import { type ModelRouteNeeds, modelRoute } from './modelRoute.ts';
import { ModelTier } from './modelTier.ts';
import type { TierOutcome } from './outcome.ts';
import { isPlainQuestion, ruleTier, SIMPLE } from './rules/ruleTier.ts';
import { SemanticMatcher } from './semanticMatcher.ts';

const LONG_TIMEOUT_MS = 45_000;
const MAX_WAIT_FOR_SERVICE_MS = 15_000;
const MAX_DECISION_ID = 64;
/** Where something leads is said at its beginning. */
const MAX_READ = 2000;
const JUMPS: readonly DestinationClass[] = ['page', 'solution'];

export interface IntentRouterNeeds {
  readonly modelCalls: ModelRouteNeeds;
  readonly decisions: DecisionLog;
  /** The same list for as long as the application runs; whoever is on it at the moment counts. */
  readonly roles: readonly LoadedRole[];
}

export class IntentRouter {
  readonly #needs: IntentRouterNeeds;
  readonly #matcher: SemanticMatcher;
  readonly #modelTier: ModelTier;
  #hasLogFailed = false;

  constructor(needs: IntentRouterNeeds) {
    this.#needs = needs;
    this.#matcher = new SemanticMatcher({ log: needs.modelCalls.log });
    this.#modelTier = new ModelTier(needs.modelCalls);
  }

  /** Ahead of the first question: names, words and examples of all languages are gathered once. */
  warm(): void {
    const { roles } = this.#needs;
    this.#matcher.warm();
    routeWithoutModel('?', roles, openGate({ accepts: JUMPS }), singleRoute(), this.#matcher);
  }

  async routeSmart(userInput: string, payload?: unknown): Promise<SmartRoute> {
    const startedAt = performance.now();
    const { roles } = this.#needs;
    const options = parseSmartRouteOptions(payload);
    const gate = routeGate(options);
    const said = userInput.slice(0, MAX_READ);
    const byScore = heuristicRoute(said, roles);
    const decide = (open: RouteGate) => routeWithoutModel(said, roles, open, byScore, this.#matcher);
    const found = decide(gate) ?? (await this.#modelTier.decide(userInput, roles, byScore));
    const outcome = withinAllowed(found, gate);
    const gatedFrom = blockedDestination(options, gate, outcome, decide);
    const ms = Math.round(performance.now() - startedAt);
    const { route, tier } = outcome;
    const decisionId = this.#log(userInput, { ...outcome, ...(gatedFrom && { gatedFrom }) }, gate, options, ms);
    return {
      ...route,
      kind: route.kind === 'ambiguous' ? 'single' : route.kind,
      decidedBy: tier,
      ...(isNearTask(said, outcome, gate) && { nearTask: true }),
      ...(decisionId && { decisionId }),
    };
  }

  /** One employee or a group, for whoever can wait for the model. */
  async route(userInput: string): Promise<IntentRoute> {
    const { modelCalls, roles } = this.#needs;
    const byWords = (reason: string) => heuristicRoute(userInput, roles, reason);
    if (!modelCalls.yelvoApiBridge.isReady() && !(await modelCalls.yelvoApiBridge.waitReady(MAX_WAIT_FOR_SERVICE_MS))) {
      return byWords(t('AI 服务还在启动中，已先用启发式兜底；稍后重试可得更准的推荐'));
    }
    try {
      const answer = await modelRoute(modelCalls, userInput, roles, { timeoutMs: LONG_TIMEOUT_MS });
      return answer ?? byWords(t('AI 没给出合规的推荐结果，已用启发式兜底'));
    } catch (error) {
      modelCalls.log.warn('intent-router', '[intentRouter] LLM 调用失败', { error: messageOf(error) });
      return byWords(humanizeLlmError(error));
    }
  }

  /** False when the decision isn't known. */
  override(decisionId: string, changedTo: string): boolean {
    const [id, wanted] = [decisionId.trim(), changedTo.trim()];
    if (id === '' || id.length > MAX_DECISION_ID || wanted === '') return false;
    try {
      return this.#needs.decisions.markOverride(id, wanted);
    } catch {
      // The log only serves to learn from.
      return false;
    }
  }

  /** The decision's id; nothing when it could not be kept. */
  #log(
    input: string,
    { route, tier, evidence, confidence, gatedFrom }: TierOutcome,
    { classes }: RouteGate,
    { rollbacks }: SmartRouteOptions,
    ms: number,
  ): string | undefined {
    const { kind, members, target } = route;
    const targetId = kind === 'single' ? members[0] : kind === 'task' ? undefined : target?.path;
    try {
      return this.#needs.decisions.record({
        tier,
        classId: kind,
        ...(targetId && { targetId }),
        confidence: confidence ?? null,
        evidence,
        ms,
        allowed: [...classes],
        ...(gatedFrom && { gatedFrom }),
        ...(rollbacks && { rollbacks }),
        input,
      });
    } catch (error) {
      const { log } = this.#needs.modelCalls;
      if (!this.#hasLogFailed) log.warn('intent-router', '[intentRouter] 判定留痕不可用', { error: messageOf(error) });
      this.#hasLogFailed = true;
      return undefined;
    }
  }
}

/** Where it would have led if the window could go everywhere that it asked for. */
function blockedDestination(
  { accepts = [] }: SmartRouteOptions,
  gate: RouteGate,
  { route }: TierOutcome,
  decide: (gate: RouteGate) => TierOutcome | undefined,
): DestinationClass | undefined {
  const jumps = JUMPS.filter((jump) => accepts.includes(jump));
  const open = openGate({ accepts: jumps }, gate);
  if (jumps.length === 0 || open.places.length === gate.places.length) return undefined;
  const wanted = decide(open)?.route;
  const isElsewhere = wanted?.kind !== route.kind || wanted.target?.path !== route.target?.path;
  return isElsewhere ? jumps.find((jump) => jump === wanted?.kind) : undefined;
}

/** Rules first, then examples. Nothing when both leave it open. */
export function routeWithoutModel(
  input: string,
  roles: readonly LoadedRole[],
  gate: RouteGate,
  byScore: IntentRoute,
  matcher: SemanticMatcher,
): TierOutcome | undefined {
  const hit = ruleTier(input, roles, byScore, gate);
  const ruled: TierOutcome | undefined = hit && { ...hit, tier: 'rule', confidence: 1 };
  if (ruled && (ruled.evidence !== SIMPLE || !JUMPS.some((jump) => gate.classes.has(jump)))) return ruled;
  const alike = semanticTier(input, roles, gate, matcher);
  if (ruled) return alike && JUMPS.some((jump) => jump === alike.route.kind) ? alike : ruled;
  if (alike || byScore.kind !== 'single' || !isPlainQuestion(input)) return alike;
  return { route: byScore, tier: 'rule', evidence: 'question', confidence: 1 };
}

function semanticTier(
  input: string,
  roles: readonly LoadedRole[],
  gate: RouteGate,
  matcher: SemanticMatcher,
): TierOutcome | undefined {
  const match = matcher.match(input, gate);
  if (!match) return undefined;
  const { classId, targetId, evidence, confidence } = match;
  const found = (route: IntentRoute): TierOutcome => ({ route, tier: 'semantic', evidence, confidence });
  if (classId === 'single') return found(singleRoute(singleTarget(targetId, input, roles)));
  if (classId === 'task') return found(groupRoute(input, pickTaskMembers(input, roles)));
  const place = gate.places.find(({ path }) => path === targetId);
  return place && found({ kind: classId, members: [], reason: '', target: targetOf(place) });
}

/** Where the window has no groups, their first member takes it up. */
function withinAllowed(outcome: TierOutcome, { classes }: RouteGate): TierOutcome {
  const { route } = outcome;
  if (route.kind !== 'task' || classes.has('task')) return outcome;
  const { taskName: _, target: __, ...rest } = route;
  return { ...outcome, route: { ...rest, kind: 'single', members: route.members.slice(0, 1) } };
}

/** One employee got it, though it is almost as much as several would do. */
const isNearTask = (input: string, { route, tier }: TierOutcome, { classes }: RouteGate): boolean =>
  route.kind === 'single' &&
  tier !== 'rule' &&
  classes.has('task') &&
  scoreTaskLikelihood(input) >= TASK_SCORE_THRESHOLD - 1;
