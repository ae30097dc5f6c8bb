// The model gets a moment to say who should take something up. Whoever waits for it never waits longer: then the words alone
// decide, and a model that is slow twice isn't asked for a while.

import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import type { IntentRoute } from '../../../bridge/requests/intentRoutes.ts';
import type { LoadedRole } from '../roles/catalogue.ts';
import { ensureComplementaryMembers } from './members.ts';
import { intentModel, type ModelRouteNeeds, modelRoute } from './modelRoute.ts';
import type { TierOutcome } from './outcome.ts';

export const SMART_BUDGET_MS = 1500;
const SMART_BREAKER_FAILS = 2;
const SMART_BREAKER_COOLDOWN_MS = 3 * 60_000;
const MAX_ROLES = 24;

export class ModelTier {
  readonly #needs: ModelRouteNeeds;
  readonly #now: () => number;
  #failures = 0;
  #restsUntil = 0;

  constructor(needs: ModelRouteNeeds, now: () => number = Date.now) {
    this.#needs = needs;
    this.#now = now;
  }

  /** Never fails. `byScore` is what the words alone say. */
  async decide(input: string, roles: readonly LoadedRole[], byScore: IntentRoute): Promise<TierOutcome> {
    const fallback = (reason: string): TierOutcome => ({
      route: { ...byScore, reason },
      tier: 'fallback',
      evidence: reason,
    });
    if (!this.#needs.yelvoApiBridge.isReady()) return fallback(t('AI 服务还在启动，先按规则判断'));
    if (this.#now() < this.#restsUntil) return fallback(t('模型最近响应慢，先按规则判断'));
    const startedAt = this.#now();
    try {
      const answer = await this.#ask(input, roles);
      if (!answer) throw new Error('invalid-route');
      this.#failures = 0;
      return { route: completed(answer, byScore, roles), tier: 'model', evidence: answer.reason };
    } catch (error) {
      this.#noteFailure();
      const message = messageOf(error);
      const ms = this.#now() - startedAt;
      this.#needs.log.warn('intent-router', '[intentRouter] smart 判定降级为规则', { ms, error: message });
      return fallback(
        message === 'invalid-route'
          ? t('AI 没给出合规的推荐结果，已按规则判断')
          : t('模型没在 {s} 秒内给出判断，已按规则判断', { s: Math.round(SMART_BUDGET_MS / 1000) }),
      );
    }
  }

  /** Nothing of it runs any more once this has settled. */
  async #ask(input: string, roles: readonly LoadedRole[]): Promise<IntentRoute | undefined> {
    const call = new AbortController();
    const { promise: tooLate, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new Error('deadline')), SMART_BUDGET_MS);
    const ask = async () => {
      const model = await intentModel(this.#needs);
      call.signal.throwIfAborted();
      const limits = { timeoutMs: SMART_BUDGET_MS, maxRoles: MAX_ROLES, signal: call.signal, model };
      return modelRoute(this.#needs, input, roles, limits);
    };
    try {
      return await Promise.race([ask(), tooLate]);
    } finally {
      clearTimeout(timer);
      call.abort();
    }
  }

  #noteFailure(): void {
    this.#failures += 1;
    if (this.#failures < SMART_BREAKER_FAILS) return;
    this.#failures = 0;
    this.#restsUntil = this.#now() + SMART_BREAKER_COOLDOWN_MS;
  }
}

/** Whoever doesn't know leaves the choice between one and several to the words. A route without anybody leads nowhere. */
function completed(answer: IntentRoute, byScore: IntentRoute, roles: readonly LoadedRole[]): IntentRoute {
  const kind = answer.kind === 'ambiguous' ? byScore.kind : answer.kind;
  const members = answer.members.length > 0 ? answer.members : byScore.members;
  return {
    ...answer,
    kind,
    members: kind === 'task' ? ensureComplementaryMembers(members, roles) : members.slice(0, 1),
  };
}
