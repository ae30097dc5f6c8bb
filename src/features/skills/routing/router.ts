// Tells an employee which skill fits what was just asked, before the work begins. At most one is named, with the reason and
// the place of its file. Nothing here ever fails a turn: without a fitting skill, or after any error, the hint is empty.

import { join } from 'node:path';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { t } from '../../../base/texts/translate.ts';
import { neutralLine } from '../../conversations/context/tags.ts';
import type { TurnContextBlock } from '../../conversations/context/turnMessage.ts';
import type { RoutingEvents, RoutingSource } from './events.ts';
import { isJudgeWorthyQuery, type Judge, judgeWithinBudget, ROUTING_JUDGE_BUDGET_MS } from './judge.ts';
import { LibraryIndex, type LibraryIndexNeeds, type StampedIndex } from './libraryIndex.ts';
import { isRoutableQuery, normalizeRoutingQuery, PICK_MIN_SCORE, recallSkills, type SkillRecallHit } from './recall.ts';
import { RecentAnswers } from './recentAnswers.ts';
import type { SkillRoutingSettingsFile } from './settings.ts';
import {
  buildJudgePrompt,
  candidateNames,
  JUDGE_MIN_CONFIDENCE,
  type JudgeAnswer,
  parseJudgeReply,
} from './skillChoice.ts';
import { readSkillMdFrontmatter } from './skillHeader.ts';

/** What the first turn after the start waits for the index. */
const FIRST_BUILD_WAIT_MS = 1500;
/** Steps of a workflow have more time than people. */
const NODE_JUDGE_BUDGET_MS = 8000;
/**
 * Errors of the judge are cut to this before they go into the event.
 */
const LOGGED_ERROR_LENGTH = 120;
const HINT_TEXT_LENGTH = 300;

export interface SkillRouterNeeds extends LibraryIndexNeeds {
  /** The account's library. */
  readonly library: () => string;
  readonly settings: Pick<SkillRoutingSettingsFile, 'readSkillRoutingSettings'>;
  readonly events: Pick<RoutingEvents, 'appendRoutingEvent'>;
  /** A ready hint for a request that plainly asks for a certain skill, or an empty text. */
  readonly buildSkillHint: (request: string) => Promise<string>;
  /** The names of those that people have switched off. */
  readonly disabledSkills: () => readonly string[];
}

/**
 * The chosen hit with the words that justify it. No decision, that is undefined, means that
 * nothing is recommended.
 */
export interface RoutingDecision {
  readonly hit: SkillRecallHit;
  readonly reason: string;
  readonly via: 'recall' | 'judge';
}

export interface TurnAsked {
  readonly judge?: Judge;
  /** The turn's. */
  readonly signal?: AbortSignal;
}

/** A step of a workflow. */
export interface NodeAsked {
  readonly nodeName?: string;
  readonly goal?: string;
  readonly deliverable?: string;
  /** What set the run off. */
  readonly triggerMessage?: string;
}

/**
 * Where this is undefined, the judge isn't asked and the words decide alone.
 */
interface Judging {
  readonly judge: Judge;
  readonly budgetMs: number;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Serves chat turns and workflow steps. Both try a direct hint first, then take the index, let
 * #decide choose and have hintFor write the text. They share the index and the remembered
 * decisions.
 */
export class SkillRouter {
  readonly #needs: SkillRouterNeeds;
  readonly #index: LibraryIndex;
  readonly #decisions = new RecentAnswers<RoutingDecision | undefined>();

  constructor(needs: SkillRouterNeeds) {
    this.#needs = needs;
    this.#index = new LibraryIndex(needs);
  }

  /** Stands behind the user's message as it is. */
  async routeSkillHintForTurn(query: string, { judge, signal }: TurnAsked = {}): Promise<string> {
    try {
      const settings = this.#needs.settings.readSkillRoutingSettings();
      if (!settings.enabled || !isRoutableQuery(query)) return '';
      const request = normalizeRoutingQuery(query);
      // A direct hint ends the matter: no index, no judge and no event.
      const direct = await this.#needs.buildSkillHint(request);
      if (direct) return direct;
      const library = this.#needs.library();
      // If the index isn't there in time, this turn goes without a hint rather than being held up.
      const current = await this.#index.currentIndex(library, FIRST_BUILD_WAIT_MS);
      if (!current) return '';
      const isJudged = settings.judge && judge !== undefined && isJudgeWorthyQuery(request);
      const judging = isJudged ? { judge, budgetMs: ROUTING_JUDGE_BUDGET_MS, signal } : undefined;
      // The await matters: without it, an error from deciding or from reading the skill would
      // escape the catch below.
      return await hintFor(library, await this.#decide(current, request, 'chat', judging));
    } catch {
      return '';
    }
  }

  async nodeSkillHintBlock(asked: NodeAsked, judge?: Judge): Promise<TurnContextBlock | undefined> {
    try {
      const { nodeName, goal, deliverable, triggerMessage } = asked;
      // Asked before the settings are read, so a step that plainly names a skill gets its hint
      // even with routing switched off, unlike a turn.
      const direct = await this.#needs.buildSkillHint([triggerMessage, goal].filter(Boolean).join('\n'));
      if (direct) return { id: 'skill_hint', content: direct };
      const settings = this.#needs.settings.readSkillRoutingSettings();
      // The message that set off the run is left out here: the search goes by what this step
      // itself has to do.
      const task = [nodeName, goal, deliverable].filter(Boolean).join('\n');
      if (!settings.enabled || !isRoutableQuery(task)) return undefined;
      const library = this.#needs.library();
      // No waiting time is given, so a step gets nothing while the first index is still to be
      // built.
      const current = await this.#index.currentIndex(library);
      if (!current) return undefined;
      const judging = settings.judge && judge ? { judge, budgetMs: NODE_JUDGE_BUDGET_MS } : undefined;
      const decision = await this.#decide(current, normalizeRoutingQuery(task), 'node', judging);
      // Drops the blank lines and the line breaks that set the hint off from a user's message;
      // here it is a block of its own.
      const content = (await hintFor(library, decision)).trim();
      return content ? { id: 'skill_hint', content } : undefined;
    } catch {
      return undefined;
    }
  }

  /** Ahead of the first question. Settles when the index stands. */
  async warmUp(): Promise<void> {
    const { library, settings } = this.#needs;
    // With routing switched off no index is built.
    if (settings.readSkillRoutingSettings().enabled) await this.#index.warmUp(library());
  }

  /** After the settings were changed. */
  forgetDecisions(): void {
    this.#decisions.clear();
  }

  async #decide(
    { index, stamp }: StampedIndex,
    query: string,
    source: RoutingSource,
    judging: Judging | undefined,
  ): Promise<RoutingDecision | undefined> {
    const disabled = this.#needs.disabledSkills();
    // Holds all that may change the choice: the state of the index, whether a judge takes part,
    // the query and the skills switched off. A change in one of them makes a new key, so old
    // decisions needn't be removed for it.
    const key = [stamp, judging ? 'j' : 'r', query, ...disabled].join('|');
    const known = this.#decisions.get(key);
    // `known` wraps the answer, so a remembered "nothing fits" differs from a query that wasn't
    // seen yet.
    if (known) return known.answer;
    const startedAt = performance.now();
    const hits = recallSkills(index, query, { exclude: ({ name }) => disabled.includes(name) });
    // Without candidates the judge has nothing to choose from. This is remembered but leaves no
    // event, whereas a search without a judge reports its empty result.
    if (judging && hits.length === 0) return this.#decisions.set(key, undefined);
    const judged = judging && (await askJudge(judging, query, hits));
    const isAnswered = judged !== undefined && 'pick' in judged;
    // An answer of the judge is final: if it picks nothing or isn't sure enough, nothing is
    // recommended, even when the words alone would have named a skill. They step in only when it
    // gave no answer.
    const decision = isAnswered ? applyJudge(judged, hits) : pickWithoutJudge(hits);
    // Not awaited, so writing the event doesn't delay the turn. Its `via` is 'judge' also when the
    // judge chose nothing.
    void this.#needs.events.appendRoutingEvent({
      kind: 'route',
      source,
      query,
      top: hits.map(({ doc, score, penalized }) => ({
        key: doc.key,
        score: Math.round(score * 1000) / 1000,
        ...(penalized && { penalized }),
      })),
      pick: decision?.hit.doc.key ?? null,
      via: isAnswered ? 'judge' : (decision?.via ?? null),
      judge: judged ?? null,
      ms: Math.round(performance.now() - startedAt),
    });
    // A judge that gave no answer is asked again next time.
    return judged && !isAnswered ? decision : this.#decisions.set(key, decision);
  }
}

/**
 * Turns each failure, be it a timeout, a thrown error or an unreadable reply, into an `error`
 * value, so that #decide can fall back on the words instead of losing the hint.
 */
async function askJudge(
  { judge, ...budget }: Judging,
  query: string,
  hits: readonly SkillRecallHit[],
): Promise<JudgeAnswer | { readonly error: string }> {
  try {
    const reply = await judgeWithinBudget(judge, buildJudgePrompt(query, hits), budget);
    return parseJudgeReply(reply, hits) ?? { error: 'unparseable' };
  } catch (error) {
    return { error: messageOf(error).slice(0, LOGGED_ERROR_LENGTH) };
  }
}

function applyJudge({ pick, confidence, reason }: JudgeAnswer, hits: readonly SkillRecallHit[]) {
  // The names stand in the order of the hits, so a place in one list is the place in the other. An
  // unknown name gives -1, which finds no hit.
  const hit = pick === null ? undefined : hits[candidateNames(hits).indexOf(pick)];
  if (!hit || confidence < JUDGE_MIN_CONFIDENCE) return undefined;
  // The threshold of the words and the penalty don't apply here: the judge may pick any candidate.
  return { hit, reason: reason || reasonOf(hit), via: 'judge' } as const;
}

function pickWithoutJudge(hits: readonly SkillRecallHit[]) {
  // The hits come best first, so this is the best one without a penalty. With a penalized 0.5
  // ahead of a 0.35, the second is picked, as it reaches 0.28.
  const hit = hits.find(({ penalized }) => !penalized);
  return hit && hit.score >= PICK_MIN_SCORE ? ({ hit, reason: reasonOf(hit), via: 'recall' } as const) : undefined;
}

const reasonOf = ({ doc, matchedTrigger }: SkillRecallHit): string =>
  matchedTrigger ? t('与“{trigger}”相符', { trigger: matchedTrigger }) : t('内容与“{title}”相近', { title: doc.title });

/** Empty when the skill has gone meanwhile, or is only used when people name it. */
async function hintFor(library: string, decision: RoutingDecision | undefined): Promise<string> {
  if (!decision) return '';
  const { doc } = decision.hit;
  // Paths in the index have forward slashes and are joined anew for the platform. A skill without
  // a path is given by its name, and no file is checked for it.
  const skillPath = doc.path === undefined ? doc.name : join(library, ...doc.path.split('/'), 'SKILL.md');
  // Read at each hint, because a remembered decision can be minutes old and its folder gone by
  // now.
  const header = doc.path === undefined ? undefined : await readSkillMdFrontmatter(skillPath, doc.name);
  if (doc.path !== undefined && (!header || header.userNamedOnly)) return '';
  // For text from the metadata or the judge: a closing tag or a line break in it must not disturb
  // the message that the hint becomes part of.
  const plain = (value: string) => neutralLine(value, HINT_TEXT_LENGTH);
  const lines = [
    t('[系统提示] 按本轮需求，技能 `{name}`（{title}）可能用得上：{summary}', {
      name: doc.name,
      title: plain(doc.title),
      summary: plain(doc.summary || doc.title),
    }),
    t('推荐原因：{reason}', { reason: plain(decision.reason) }),
    t('需要时先读 `{skillPath}` 全文（skill_view 或 read_file），再按里面的步骤做；用不上就忽略，不必提及。', {
      skillPath,
    }),
  ];
  // The leading blank line and rule set the hint off, as it is put straight behind the user's
  // words.
  return `\n\n---\n${lines.join('\n')}`;
}
