// Tells an employee which connectors a request needs, before the work begins. Nothing here ever fails a turn: whatever goes
// wrong, there is just no hint.

import { t } from '../../../base/texts/translate.ts';
import { type Judge, judgeWithinBudget } from '../../skills/routing/judge.ts';
import { isRoutableQuery } from '../../skills/routing/recall.ts';
import { RecentAnswers } from '../../skills/routing/recentAnswers.ts';
import { listConnectorCatalog } from '../catalog/catalog.ts';
import type { ConnectorsService } from '../connectorsService.ts';
import type { McpRegistry } from '../registry/registry.ts';
import { isUsableConnector } from '../standing.ts';
import { buildMcpFunnelHint } from './hint.ts';
import { buildMcpJudgePrompt, parseMcpJudgeReply, shouldJudgeMcp } from './judge.ts';
import { buildMcpPool, type McpPoolItem } from './pool.ts';
import { DETERMINISTIC_FLOOR, type McpRecallHit, type RecallOptions, recallMcps } from './recall.ts';
import type { McpRoutingSettingsFile } from './settings.ts';

/**
 * The default for `maxPick`.
 */
const MAX_PICK = 3;
/**
 * Requests that agree in their first 400 characters, once trimmed and in lower case, share a
 * cached answer if the rest of the key agrees too.
 */
const QUERY_KEY_LENGTH = 400;
const EXACT_CONFIDENCE = 0.92;
/**
 * The score that would count as full confidence, before MOST_CONFIDENCE caps it.
 */
const WHOLE_SCORE = 12;
const MOST_CONFIDENCE = 0.8;

export interface McpFunnelResult {
  /** False for small talk and the like. */
  readonly routable: boolean;
  /**
   * Kept in full even when nothing is picked, so a caller can see what was considered.
   */
  readonly recalled: readonly McpRecallHit[];
  readonly picks: readonly McpRecallHit[];
  /**
   * 'skipped' goes with `routable: false`; 'exact_fast_path' means a connector was named, 'judged'
   * and 'judge_rejected' that the judge's verdict stood, and the other two that scores alone
   * decided.
   */
  readonly stage: 'skipped' | 'no_hit' | 'exact_fast_path' | 'judged' | 'judge_rejected' | 'deterministic';
  /** From 0 to 1. */
  readonly confidence: number;
  readonly reason?: string;
}

export interface McpFunnelSyncOptions extends RecallOptions {
  /** Without it, all that there is now. */
  readonly pool?: readonly McpPoolItem[];
  /** Of the chat or the step; without them, all that can be used. */
  readonly enabledIds?: readonly string[] | undefined;
  /**
   * Values below 1 count as 1.
   */
  readonly maxPick?: number;
}

export interface McpFunnelOptions extends McpFunnelSyncOptions {
  readonly judge?: Judge | undefined;
  /**
   * Zero counts as not given, and judgeWithinBudget then gets no budget from here.
   */
  readonly judgeBudgetMs?: number;
  readonly signal?: AbortSignal | undefined;
  /** As if nobody had chosen anything. */
  readonly ignoreSettings?: boolean;
  /**
   * The cache is neither read nor written.
   */
  readonly noCache?: boolean;
}

export interface McpFunnelNeeds {
  readonly connectors: Pick<ConnectorsService, 'list'>;
  readonly registry: Pick<McpRegistry, 'cachedItems'>;
  readonly settings: Pick<McpRoutingSettingsFile, 'readMcpRoutingSettingsState'>;
}

const skipped: McpFunnelResult = { routable: false, recalled: [], picks: [], stage: 'skipped', confidence: 0 };

/**
 * Both ways through the funnel recall candidates from a pool and then choose among them. The async
 * one may put the choice to a judge and remembers its answers; the sync one does neither. Both can
 * throw, for instance when recall does; only routeMcpHintForTurn turns a failure into an empty
 * hint.
 */
export class McpFunnel {
  readonly #needs: McpFunnelNeeds;
  readonly #answers = new RecentAnswers<McpFunnelResult>();

  constructor(needs: McpFunnelNeeds) {
    this.#needs = needs;
  }

  /** A block for the turn's message; empty when no connector is called for. */
  async routeMcpHintForTurn(
    text: string,
    options: Pick<McpFunnelOptions, 'declinedIds' | 'enabledIds' | 'judge' | 'signal'> = {},
  ): Promise<{ readonly hint: string }> {
    // The await has to stay inside the try: a bare promise would reject after the catch had lost
    // its chance. Failures while the hint is built are covered as well.
    try {
      return { hint: buildMcpFunnelHint(await this.runMcpFunnel(text, options)) };
    } catch {
      return { hint: '' };
    }
  }

  async runMcpFunnel(query: string, options: McpFunnelOptions = {}): Promise<McpFunnelResult> {
    // Checked before the pool is loaded, so that small talk costs no reading of connectors,
    // catalog or registry.
    if (!isRoutableQuery(query)) return skipped;
    const { ignoreSettings, judge, noCache } = options;
    // Needed before the cache is asked, since ids and statuses are part of the key. A cached
    // answer therefore saves recall and judging, not the building of the pool.
    const pool = options.pool ?? this.loadLiveMcpPool(options.enabledIds);
    // With `ignoreSettings` this is false, yet a given judge can still run: the flag is just one
    // input of shouldJudgeMcp.
    const isOn = !ignoreSettings && this.#needs.settings.readMcpRoutingSettingsState().judge;
    // Holds what can alter the answer: the request, the pool with the recall options, the judging
    // mode and the limit. 'ja' is a judge with the setting on, 'j' a judge with it off, 'd' no
    // judge. The NUL separator keeps neighbouring parts from running into each other.
    const key = [
      query.trim().toLowerCase().slice(0, QUERY_KEY_LENGTH),
      poolFingerprint(pool, options),
      judge ? (isOn ? 'ja' : 'j') : 'd',
      options.maxPick ?? MAX_PICK,
    ].join('\0');
    const known = noCache ? undefined : this.#answers.get(key);
    if (known) return known.answer;
    // Stored only once it is done, so two equal requests at the same time both do the work.
    const result = await route(query, pool, options, isOn);
    return noCache ? result : this.#answers.set(key, result);
  }

  /** By names and words alone. */
  runMcpFunnelSync(query: string, options: McpFunnelSyncOptions = {}): McpFunnelResult {
    if (!isRoutableQuery(query)) return skipped;
    const recalled = recallMcps(query, options.pool ?? this.loadLiveMcpPool(options.enabledIds), options);
    return withoutJudge(recalled, pickLimit(options));
  }

  /** After a chat has got a connector or declined one. */
  clearMcpFunnelCache(): void {
    this.#answers.clear();
  }

  /** A source that fails counts as empty. */
  loadLiveMcpPool(enabledIds?: readonly string[]): readonly McpPoolItem[] {
    const { registry } = this.#needs;
    // Read once for two uses: the pool itself and, when no ids are given, the default of all
    // usable connectors. An empty `enabledIds` is kept as it is and means that none is enabled.
    const connectors = orNone(() => this.#needs.connectors.list());
    return buildMcpPool({
      enabledIds: enabledIds ?? connectors.filter(isUsableConnector).map(({ def }) => def.id),
      connectors,
      catalog: orNone(() => listConnectorCatalog(t)),
      registryItems: orNone(() => registry.cachedItems()),
    });
  }
}

/**
 * Takes a function rather than a list, so that the read happens inside the try. It catches what is
 * thrown synchronously, not a rejected promise.
 */
function orNone<Item>(read: () => readonly Item[]): readonly Item[] {
  try {
    return read();
  } catch {
    return [];
  }
}

const pickLimit = ({ maxPick = MAX_PICK }: McpFunnelSyncOptions) => Math.max(1, maxPick);

async function route(
  query: string,
  pool: readonly McpPoolItem[],
  options: McpFunnelOptions,
  isOn: boolean,
): Promise<McpFunnelResult> {
  const { judge, judgeBudgetMs: budgetMs, signal } = options;
  const limit = pickLimit(options);
  const recalled = recallMcps(query, pool, options);
  // A connector that the request names needs no judge, so the model call and its wait are spared.
  const isNamed = recalled.some(({ exactMatch }) => exactMatch);
  if (judge && !isNamed && shouldJudgeMcp(query, recalled, isOn)) {
    const prompt = buildMcpJudgePrompt(query, recalled);
    // A rejected call becomes an empty reply, so it goes through the same parsing as any other
    // answer instead of failing the route.
    const reply = await judgeWithinBudget(judge, prompt, { ...(budgetMs && { budgetMs }), signal }).catch(() => '');
    const verdict = parseMcpJudgeReply(reply, recalled, limit);
    if (verdict) {
      // `needMcp` only selects the stage; the rest of the verdict goes into the result. A
      // rejection is returned too and doesn't fall through to the scores, which could otherwise
      // bring back what the judge turned down.
      const { needMcp, ...judged } = verdict;
      return { routable: true, recalled, ...judged, stage: needMcp ? 'judged' : 'judge_rejected' };
    }
  }
  // Reached when the judge is absent, not wanted or gives no usable verdict.
  return withoutJudge(recalled, limit);
}

function withoutJudge(recalled: readonly McpRecallHit[], limit: number): McpFunnelResult {
  // Named connectors displace all others, whatever their scores: with one named and two high
  // scorers, just the named one is picked.
  const named = recalled.filter(({ exactMatch }) => exactMatch).slice(0, limit);
  if (named.length > 0) {
    const reason = `exact:${named.map(({ item }) => item.id).join()}`;
    return { routable: true, recalled, picks: named, stage: 'exact_fast_path', confidence: EXACT_CONFIDENCE, reason };
  }
  // Keeps the order of recall, and the first pick sets the confidence below, so this relies on
  // recallMcps putting the best first.
  const picks = recalled.filter(({ score }) => score >= DETERMINISTIC_FLOOR).slice(0, limit);
  const [first] = picks;
  if (!first) return { routable: true, recalled, picks, stage: 'no_hit', confidence: 0 };
  // A first score of 6 gives 6 / 12 = 0.5; a score of 10 would give 0.83 and is held at 0.8, below
  // the confidence of an exact match.
  const confidence = Math.min(MOST_CONFIDENCE, first.score / WHOLE_SCORE);
  return { routable: true, recalled, picks, stage: 'deterministic', confidence };
}

/**
 * The status is included because the same connector may be worded differently once it is enabled.
 * The bars keep the lists apart: one ready connector `slack` with `x` declined gives
 * "slack:ready,|,x,|,", while `x` excluded gives "slack:ready,|,|,x,".
 */
const poolFingerprint = (pool: readonly McpPoolItem[], { declinedIds, excludeIds, topK }: RecallOptions) =>
  [
    ...pool.map(({ id, status }) => `${id}:${status}`),
    '|',
    ...(declinedIds ?? []),
    '|',
    ...(excludeIds ?? []),
    topK,
  ].join();
