// Which skills to recommend for a piece of text, of those that are there and those of the market: first the ones that it
// plainly asks for, then the ones that it names, then the ones whose words fit.

import { BoundedMap } from '../../../base/boundedMap.ts';
import { isJudgeWorthyQuery, type Judge, judgeWithinBudget } from '../routing/judge.ts';
import { docFromFrontmatter } from '../routing/metadata.ts';
import { isRoutableQuery, PICK_MIN_SCORE, QUERY_MAX_CHARS, recallSkills } from '../routing/recall.ts';
import type { SkillRoutingSettingsFile } from '../routing/settings.ts';
import { type DirectHint, type DirectHintNeeds, findDirectHint } from './directHint.ts';
import { exactMatchedKeys } from './exactTerms.ts';
import { buildSkillFunnelJudgePrompt, parseSkillFunnelJudgeReply } from './funnelJudge.ts';
import { indexPool, type LiveIndex, type LiveIndexOptions, type LiveSkillIndex } from './liveIndex.ts';
import type { SkillPoolItem, SkillSource } from './pool.ts';

/**
 * Finds the skills that fit a request and settles which of them to recommend. Control passes
 * through stages, and the first one that yields an answer ends the run: the settings check, a
 * direct hint, names in the text, the judge, and last the scores alone. The search behind the
 * later stages gives a ranked list of hits, and each stage filters or reorders that list instead
 * of searching again. The declined skills are the only state kept between calls. The run itself
 * doesn't read them, so a caller has to pass them in as `declinedIds`.
 */
export interface SkillFunnelHit {
  readonly item: SkillPoolItem;
  readonly score: number;
  /** Before any bonus. */
  readonly base: number;
  /** The text names it. */
  readonly exactMatch: boolean;
  /** The skill says that it isn't for this. */
  readonly penalized: boolean;
  readonly matchedTrigger?: string;
  readonly matchedNotFor?: string;
}

export interface SkillFunnelResult {
  /** False when no skill is looked for. */
  readonly routable: boolean;
  /** Best first. */
  readonly recalled: readonly SkillFunnelHit[];
  /**
   * Taken from `recalled`, best first. Empty for the stages `skipped`, `judge_rejected` and
   * `no_hit`.
   */
  readonly picks: readonly SkillFunnelHit[];
  readonly stage:
    | 'skipped'
    | 'bundled_or_user'
    | 'exact_fast_path'
    | 'judged'
    | 'judge_rejected'
    | 'deterministic'
    | 'no_hit';
  /** From 0 to 1. */
  readonly confidence: number;
  readonly reason?: string;
  /** Stands for the block of recommendations. */
  readonly directHint?: string;
}

export interface RecallPoolOptions {
  /** Ids or names of skills that somebody didn't want. */
  readonly declinedIds?: Iterable<string>;
  readonly excludeIds?: Iterable<string>;
  readonly installedOnly?: boolean;
  readonly topK?: number;
}

export interface SkillFunnelOptions extends RecallPoolOptions, LiveIndexOptions {
  /** For an employee that asks by itself: it gets an answer also when people want no recommendations. */
  readonly ignoreSettings?: boolean;
  /** Only these are looked at. */
  readonly pool?: readonly SkillPoolItem[];
  readonly maxPick?: number;
  /** Chooses where the words alone leave it open. */
  readonly judge?: Judge;
  /**
   * Reaches the judge only; loading the index doesn't listen to it.
   */
  readonly signal?: AbortSignal;
}

export interface SkillFunnelNeeds extends DirectHintNeeds {
  readonly settings: Pick<SkillRoutingSettingsFile, 'readSkillRoutingSettings'>;
  readonly liveIndex: Pick<LiveIndex, 'loadLiveSkillIndex'>;
  /** The names of those that people have switched off. */
  readonly disabledSkills: () => readonly string[];
}

const USUAL_TOP = 8;
const USUAL_PICKS = 2;
/**
 * More are recalled than returned, because the bonuses can still lift a hit from further down.
 * With a `topK` of 3 it's 16, with 20 it's 40.
 */
const LEAST_RECALLED = 16;
const EXACT_BONUS = 0.35;
const EXACT_UNRECALLED_SCORE = 0.65;
const EXACT_UNRECALLED_BASE = 0.3;
const INSTALLED_NEARNESS = 0.78;
const MARKET_MIN_SCORE = 0.35;
const MARKET_NEARNESS = 0.82;
const MOST_MARKET_PICKS = 2;
const JUDGE_MIN_SCORE = 0.22;
/** Above it the words have decided. */
const SURE_SCORE = 0.45;
/**
 * Counts conversations, not the skills declined within one.
 */
const MOST_REMEMBERED = 500;
/** The nearer a skill is to its user, the sooner it is meant. */
const sourceBonus: Readonly<Record<SkillSource, number>> = {
  user: 0.06,
  'on-demand': 0.04,
  bundled: 0.03,
  library: 0.02,
  market: 0,
};

export class SkillFunnel {
  readonly #needs: SkillFunnelNeeds;
  readonly #declined = new BoundedMap<string, Set<string>>(MOST_REMEMBERED);

  constructor(needs: SkillFunnelNeeds) {
    this.#needs = needs;
  }

  async runSkillFunnel(query: string, options: SkillFunnelOptions = {}): Promise<SkillFunnelResult> {
    const { ignoreSettings, pool, judge, signal } = options;
    const maxPick = Math.max(1, options.maxPick ?? USUAL_PICKS);
    // With `ignoreSettings` the settings aren't even read. The switched-off skills stay excluded
    // all the same, as they are added separately below.
    const isOff = !ignoreSettings && !this.#needs.settings.readSkillRoutingSettings().enabled;
    if (isOff || !isRoutableQuery(query)) {
      return { routable: false, recalled: [], picks: [], stage: 'skipped', confidence: 0 };
    }
    const excludeIds = [...(options.excludeIds ?? []), ...this.#needs.disabledSkills()];
    const without = { ...options, excludeIds };
    // A given pool is the whole choice, and a direct hint could name a skill outside of it.
    const direct = pool ? undefined : await findDirectHint(this.#needs, query, blockedBy(without));
    if (direct) return directResult(direct);
    // Exclusions play no part in building the index. They are applied at recall, so requests with
    // different exclusions can share one index.
    const live = pool ? await indexPool(pool) : await this.#needs.liveIndex.loadLiveSkillIndex(options);
    const recalled = recallSkillPool(query, live, without);
    // Penalized hits stay visible in `recalled`, but from here on they can't be picked, not even
    // when the text names them.
    const fitting = recalled.filter(({ penalized }) => !penalized);
    const found = { routable: true, recalled };
    const exact = fitting.filter(({ exactMatch }) => exactMatch).slice(0, maxPick);
    if (exact.length > 0) {
      const reason = `exact:${exact.map(({ item }) => item.id).join(',')}`;
      return { ...found, picks: exact, stage: 'exact_fast_path', confidence: 0.92, reason };
    }
    // Undefined lets the scores decide. A rejection is an answer too: it ends the run with no
    // picks, so the scores can't overrule the judge.
    const judged = judge && (await askJudge(query, recalled, fitting, maxPick, { judge, signal }));
    if (judged) return { ...found, ...judged };
    const picks = deterministicSkillPick(fitting, maxPick);
    const [first] = picks;
    if (!first) return { ...found, picks, stage: 'no_hit', confidence: 0 };
    // The cap keeps a choice by words below the 0.92 of a named skill: a score of 0.9 is reported
    // as 0.85.
    return { ...found, picks, stage: 'deterministic', confidence: Math.min(0.85, first.score) };
  }

  /** Nobody wants to be asked twice in the same conversation. */
  markSkillDeclined(conversationId: string, id: string): void {
    this.#declined.set(conversationId, (this.#declined.get(conversationId) ?? new Set()).add(id));
  }

  declinedSkills(conversationId: string): ReadonlySet<string> {
    // For a known conversation this is the stored set itself, so later marks show up in it. For an
    // unknown one it's a new empty set that isn't stored.
    return this.#declined.get(conversationId) ?? new Set();
  }
}

function directResult({ source, skill, hint }: DirectHint): SkillFunnelResult {
  const { name, description } = skill;
  // Both scores and confidences are fixed, since nothing was searched. A bundled skill is
  // described by its category, the user's own by its path and terms.
  const [place, header, score, confidence] =
    source === 'bundled'
      ? [{ category: skill.category }, { path: `${skill.category}/${name}` }, 1, 0.98]
      : [{ skillPath: skill.path }, { tags: skill.terms }, 0.98, 0.96];
  const doc = docFromFrontmatter({ name, description, ...header });
  const installed = { status: 'installed', installed: true } as const;
  const item = { ...installed, ...place, id: name, name, title: name, summary: description, source, doc };
  const hits = [{ item, score, base: score, exactMatch: true, penalized: false }];
  return { routable: true, recalled: hits, picks: hits, stage: 'bundled_or_user', confidence, directHint: hint };
}

const blockedBy = ({ declinedIds = [], excludeIds = [] }: RecallPoolOptions): ReadonlySet<string> =>
  new Set([...declinedIds, ...excludeIds]);

/** Best first; what the text names comes before all others. */
export function recallSkillPool(
  query: string,
  live: LiveSkillIndex,
  options: RecallPoolOptions = {},
): SkillFunnelHit[] {
  if (!isRoutableQuery(query)) return [];
  const topK = Math.max(1, options.topK ?? USUAL_TOP);
  // Cut before both searches, so a name that stands after the limit isn't found by either.
  const request = query.trim().slice(0, QUERY_MAX_CHARS);
  const blocked = blockedBy(options);
  const isBlocked = ({ id, name, installed }: SkillPoolItem) =>
    blocked.has(id) || blocked.has(name) || (options.installedOnly === true && !installed);
  // The one check for blocked skills. The recall, the loop over its results and the named skills
  // that it missed all go through it.
  const itemOf = (key: string) => {
    const item = live.byDocKey.get(key);
    return item && !isBlocked(item) ? item : undefined;
  };
  const exactKeys = exactMatchedKeys(request.toLowerCase(), live.exact);
  const hits: SkillFunnelHit[] = [];
  const recalled = recallSkills(live.index, request, {
    topK: Math.max(2 * topK, LEAST_RECALLED),
    exclude: ({ key }) => !itemOf(key),
  });
  for (const { doc, score, base, penalized, matchedTrigger, matchedNotFor } of recalled) {
    const item = itemOf(doc.key);
    if (!item) continue;
    const exactMatch = exactKeys.has(doc.key);
    // A penalty takes away the source bonus but not the one for being named. A named bundled skill
    // with 0.30 gets 0.30 + 0.35 + 0.03 = 0.68, and 0.65 when penalized.
    const bonus = (exactMatch ? EXACT_BONUS : 0) + (penalized ? 0 : sourceBonus[item.source]);
    const matched = { ...(matchedTrigger && { matchedTrigger }), ...(matchedNotFor && { matchedNotFor }) };
    hits.push({ item, score: rounded(score + bonus), base, exactMatch, penalized, ...matched });
  }
  // Built from the recalled documents, so that a skill that is both recalled and named doesn't get
  // a second hit below.
  const found = new Set(recalled.map(({ doc }) => doc.key));
  for (const key of exactKeys.difference(found)) {
    const item = itemOf(key);
    if (!item) continue;
    const score = rounded(EXACT_UNRECALLED_SCORE + sourceBonus[item.source]);
    hits.push({ item, score, base: EXACT_UNRECALLED_BASE, exactMatch: true, penalized: false });
  }
  return hits.sort(byRank).slice(0, topK);
}

/**
 * Removes the noise of adding fractions, so that equal sums really tie and the next criterion
 * decides: 0.1 + 0.2 becomes 0.3.
 */
const rounded = (score: number) => Math.round(score * 10_000) / 10_000;

/**
 * The id comes last so that equal hits keep the same order from run to run.
 */
const byRank = (one: SkillFunnelHit, other: SkillFunnelHit) =>
  Number(other.exactMatch) - Number(one.exactMatch) ||
  other.score - one.score ||
  Number(other.item.installed) - Number(one.item.installed) ||
  one.item.id.localeCompare(other.item.id);

/** What is there already wins over what would have to be installed. */
export function deterministicSkillPick(hits: readonly SkillFunnelHit[], maxPick: number): readonly SkillFunnelHit[] {
  // Expects the best hit first, because it measures the others against `of[0]`. For the market, a
  // best score of 0.5 sets the bar at 0.41, while 0.4 would give 0.328 and the floor of 0.35 holds
  // instead.
  const nearFirst = (of: readonly SkillFunnelHit[], floor: number, nearness: number) =>
    of.filter(({ score }) => score >= Math.max(floor, nearness * (of[0]?.score ?? 0)));
  const fitting = (installed: boolean, floor: number) =>
    hits.filter(({ item, penalized, score }) => !penalized && item.installed === installed && score >= floor);
  const installed = nearFirst(fitting(true, PICK_MIN_SCORE), PICK_MIN_SCORE, INSTALLED_NEARNESS);
  // The market is looked at only when no installed skill passes, however high its own scores are.
  if (installed.length > 0) return installed.slice(0, maxPick);
  const market = nearFirst(fitting(false, MARKET_MIN_SCORE), MARKET_MIN_SCORE, MARKET_NEARNESS);
  return market.slice(0, Math.min(maxPick, MOST_MARKET_PICKS));
}

/** Nothing when there is nothing to choose, or no usable answer in time. */
async function askJudge(
  query: string,
  recalled: readonly SkillFunnelHit[],
  fitting: readonly SkillFunnelHit[],
  maxPick: number,
  { judge, signal }: { readonly judge: Judge; readonly signal: AbortSignal | undefined },
): Promise<Pick<SkillFunnelResult, 'picks' | 'stage' | 'confidence' | 'reason'> | undefined> {
  const top = fitting[0]?.score ?? 0;
  // Both bounds still ask the judge, so 0.22 and 0.45 count as open. Without a fitting hit `top`
  // is 0 and the judge is spared.
  if (top < JUDGE_MIN_SCORE || top > SURE_SCORE || !isJudgeWorthyQuery(query)) return undefined;
  // A failure becomes an empty reply, which has no answer in it, so the run goes on with the
  // scores instead of failing.
  const reply = await judgeWithinBudget(judge, buildSkillFunnelJudgePrompt(query, recalled), { signal }).catch(
    () => '',
  );
  // Must be the same list that the prompt was built from, because the ids in the reply are looked
  // up in it.
  const answer = parseSkillFunnelJudgeReply(reply, recalled, maxPick);
  if (!answer) return undefined;
  const { needSkill, picks, confidence, reason } = answer;
  return { picks, stage: needSkill ? 'judged' : 'judge_rejected', confidence, reason };
}
