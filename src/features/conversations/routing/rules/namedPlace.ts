// Somebody names a place and wants to go there: 打开知识库, "open settings", "Mirawen: make a sign-up page". Whoever only talks
// of it, asks about it or doesn't want it stays where they are.

import { literally } from '../../../../base/literally.ts';
import type { IntentRoute } from '../../../../bridge/requests/intentRoutes.ts';
import { type Destination, targetOf } from '../destinations.ts';
import type { RouteGate } from '../gate.ts';
import {
  AT_CLAUSE_START,
  asWritten,
  COMPARISON,
  EMPTY_MARKS,
  HAN,
  INSTRUCTION_END,
  NEGATED,
  NEGATION,
  POLITE,
  pattern,
  QUESTION,
  whole,
} from './matchWords.ts';

export interface NamedPlace {
  readonly route: IntentRoute;
  readonly evidence: string;
}

/**
 * Offsets into the text after `asWritten`, with `end` exclusive. A hit takes in the verb and the
 * tail as well as the name, so cutting it out leaves the work that is asked for.
 */
interface Hit {
  readonly start: number;
  readonly end: number;
  /** To name the place with this verb is enough. */
  readonly opens: boolean;
}

/**
 * The kinds become group names in `VERB_BEFORE`, and `findHits` tells from them what a verb
 * allows. The lookbehind keeps 去 from counting inside words such as 过去 or 回去.
 */
const VERBS = {
  open: pattern(
    '打开|进入|进到|切到|切换到|启动|查看|看看|看一下',
    whole('open|launch|switch to|show me|show|افتح|فتح|شغل|اعرض لي|اعرض|أرني'),
    whole('mở|vào|xem|chuyển sang', 'buka|lancarkan|tunjukkan|lihat'),
  ),
  use: pattern('使用|用|通过|借助|交给', whole('using|use|via|باستخدام|استخدم|dùng|sử dụng|guna|gunakan')),
  go: pattern(
    '(?<![过回失上下出进来])去',
    whole('go to|take me to|bring me to|اذهب إلى|خذني إلى|انتقل إلى|đi tới|đi đến|đưa tôi đến|pergi ke|bawa saya ke'),
  ),
} as const;
const VERB_BEFORE = new RegExp(
  `(?:${Object.entries(VERBS)
    .map(([kind, { source }]) => `(?<${kind}>${source})`)
    .join('|')})\\s*(?:一下|一个|下|个|我的|${whole('the|my|our|صفحه|trang|phần|mục|halaman')})?\\s*$`,
  'iu',
);
/** 把设置打开 */
const OPENED = { before: /把\s*$/, after: /^\s*(?:给我)?打开(?:一下|来)?/ };
/**
 * Matches the empty string too, and takes the blanks behind the name with it. What follows
 * therefore begins at the next visible character.
 */
const TAIL =
  /^\s*(?:那个|这个|那边|这边)?\s*(?:工具|工作台|智能体|助手|页面|功能|界面|里|上|(?:page|screen|place|section|tab|của tôi|saya)(?![\p{L}\p{N}]))?/iu;
const NAME_GOES_ON = /^[\p{L}\p{N}_]/u;
/**
 * Words that may follow the name directly without making it a longer one: in 用知识库查资料 the 查 begins
 * the work.
 */
const NEXT = pattern(
  '^(?:来|帮|替|给|做|弄|搞|处理|把|将|对|看|查|算|开|报|搭|建|写|跑|生成|整理|审|拆|办|出|核|测|带|跟进|导|填|按)',
  `^${whole('to|and|for|so|then|please|now|tool|workbench|agent|app|assistant')}`,
  `^${whole('من فضلك|لو سمحت|giúp|cho tôi|đi|nhé|untuk saya|sekarang|thanks')}`,
);
const TOOLISH = /(?:工具|工作台|工作区|智能体|助手|页面|功能|workbench|agent|assistant)$/i;
const LABEL_LEAD = /^[\s[【(（]*$/;
/**
 * A colon with nothing behind it makes no label.
 */
const LABEL_END = /^[\]】)）\s]*[:：]\s*\S/;
const REQUEST_LEAD = new RegExp(
  `^\\s*(?:请|帮我|帮忙|麻烦|给我|替我|${whole('please|help me|can you|could you')})`,
  'iu',
);
/**
 * The same marks as `CLAUSE_BREAK` in matchWords.ts; if the two differ, clause starts and clause
 * ends no longer agree.
 */
const CLAUSE_END = /[，,。.!！?？؟；;،؛\n]/;

/** A question, a comparison or a refusal leads nowhere. */
export const staysHere = (input: string): boolean =>
  [QUESTION, COMPARISON, NEGATION].some((reason) => reason.test(asWritten(input)));

/** What is to be done, without the material for it. */
export const instructionOf = (input: string): string => {
  const end = input.search(INSTRUCTION_END);
  return end < 0 ? input : input.slice(0, end);
};

/**
 * Gives a route only when a single place is left, otherwise undefined. 打开知识库 yields one hit from 0
 * to 5; nothing remains once it is cut out, so the place is simply opened.
 */
export function namedPlaceRule(input: string, { places }: RouteGate): NamedPlace | undefined {
  const text = asWritten(input);
  // Looks at the whole text, material included: a question mark behind the colon also keeps the
  // user here.
  if (text === '' || staysHere(text)) return undefined;
  const limit = instructionOf(text).length;
  const found = places
    .map((place) => ({ place, hits: findHits(text, place, limit) }))
    .filter(({ hits }) => hits.length > 0)
    // "AI models" lies within "models": the longer name is meant.
    .filter(({ hits }, _, all) => !all.some((other) => other.hits !== hits && covers(other.hits, hits)));
  const solutions = found.filter(({ place }) => place.classId === 'solution');
  // Counts solutions named anywhere, even without a verb or in the material. A second one makes
  // the choice doubtful, so the rule gives up.
  const named = places.filter(
    ({ classId, names }) => classId === 'solution' && names.some((one) => includes(text, one)),
  );
  if (solutions.length > 1 || (solutions.length === 1 && named.length > 1)) return undefined;
  // A solution that was hit goes before places of other classes; without one, two places with hits
  // cancel each other.
  const [chosen, second] = solutions.length > 0 ? solutions : found;
  if (!chosen || second) return undefined;
  const { place, hits } = chosen;
  const rest = hits
    .toReversed()
    .reduce((left, { start, end }) => left.slice(0, start) + left.slice(end), text)
    .replace(POLITE, '')
    .replace(EMPTY_MARKS, '');
  const isBare = rest.length < 2;
  // With nothing else to do, a verb that opens or goes is needed, so "use X" alone leads nowhere.
  // With work left over, the place must accept work.
  if (isBare ? !hits.some(({ opens }) => opens) : !place.takesWork) return undefined;
  return {
    route: { kind: place.classId, members: [], reason: '', target: targetOf(place, isBare) },
    evidence: `named_target:${place.path}`,
  };
}

const includes = (text: string, name: string) => text.toLowerCase().includes(name);

/**
 * The longer hit must be strictly longer. Two places with the same span would otherwise remove
 * each other; this way both stay and the caller sees the doubt.
 */
const covers = (longer: readonly Hit[], shorter: readonly Hit[]) =>
  shorter.every(({ start, end }) =>
    longer.some((hit) => hit.start <= start && hit.end >= end && hit.end - hit.start > end - start),
  );

/** Where each name of the place stands in the text, from which on it may count. */
function* mentionsOf(text: string, { names }: Destination, limit: number) {
  const lower = text.toLowerCase();
  for (const name of names) {
    // The slice reaches past the limit by the length of the name, so that a name beginning just
    // before it is still found whole; the check on `index` drops those that begin behind it.
    for (const { index } of lower.slice(0, limit + name.length).matchAll(new RegExp(literally(name), 'gu'))) {
      // Only the character before is checked here, so "set" is not found in "reset". Whether the
      // name goes on behind is for the callers to judge.
      const isWord = HAN.test(name) || !/[\p{L}\p{N}]$/u.test(lower.slice(0, index));
      if (index < limit && isWord) yield { name, index, end: index + name.length };
    }
  }
}

export function findHits(text: string, place: Destination, limit: number): readonly Hit[] {
  const hits: Hit[] = [];
  for (const { name, index, end: nameEnd } of mentionsOf(text, place, limit)) {
    // Another name of the same place inside a hit already found would count the same words twice.
    if (hits.some(({ start, end }) => index >= start && index < end)) continue;
    const before = text.slice(0, index);
    // In "Mirawen: make a sign-up page" the hit runs from 0 to 7 and doesn't open, since the work
    // stands behind the colon.
    if (LABEL_LEAD.test(before) && LABEL_END.test(text.slice(nameEnd))) {
      hits.push({ start: 0, end: nameEnd, opens: false });
      continue;
    }
    const end = nameEnd + (TAIL.exec(text.slice(nameEnd))?.[0].length ?? 0);
    const after = text.slice(end);
    const opened = OPENED.before.exec(before);
    // For 把设置打开 the name ends at 3 and 打开 adds 2, so the hit runs from 0 to 5.
    const openedBy = opened && OPENED.after.exec(after)?.[0];
    if (opened && openedBy && AT_CLAUSE_START.test(before.slice(0, opened.index))) {
      hits.push({ start: opened.index, end: end + openedBy.length, opens: true });
      continue;
    }
    const verb = VERB_BEFORE.exec(before);
    if (!verb || !endsHere(after)) continue;
    const beforeVerb = text.slice(0, verb.index);
    const opens = verb.groups?.open !== undefined;
    // A verb of opening may stand in the middle of a clause; "use" and "go" must begin one, or
    // they merely tell of something.
    if (NEGATED.test(beforeVerb) || (!opens && !AT_CLAUSE_START.test(beforeVerb))) continue;
    // 去市场看看 is a walk to the market, not a jump to a place called 市场. 去市场 alone, or 去市场工作台 with
    // more behind it, still counts.
    const isVisit = verb.groups?.go !== undefined && !TOOLISH.test(name + text.slice(nameEnd, end)) && !isAlone(after);
    if (!isVisit) hits.push({ start: verb.index, end, opens: verb.groups?.use === undefined });
  }
  return hits;
}

const endsHere = (after: string) => !NAME_GOES_ON.test(after) || NEXT.test(after);
/** Until the clause ends, nothing but polite words follows. */
const isAlone = (after: string) =>
  (after.split(CLAUSE_END, 1)[0] ?? '').replace(POLITE, '').replace(EMPTY_MARKS, '') === '';

/** Places that are spoken of while the sentence asks for something else. */
export function mentionedInPassing(input: string, places: readonly Destination[]): ReadonlySet<string> {
  const text = asWritten(input);
  const limit = instructionOf(text).length;
  const clauses = text.slice(0, limit).split(CLAUSE_END);
  const isInPassing = (place: Destination) => {
    const mentions = [...mentionsOf(text, place, text.length)];
    // `every` is true of an empty list, so a place that isn't mentioned has to be ruled out first.
    // One mention that isn't in passing is enough to keep a place out of the set.
    return (
      mentions.length > 0 &&
      mentions.every(({ index, end }) => {
        if (index >= limit) return true;
        const before = text.slice(0, index);
        const verb = VERB_BEFORE.exec(before);
        // The verb fits but the name runs on into a longer word, so something else is meant.
        if (verb && AT_CLAUSE_START.test(text.slice(0, verb.index)) && !endsHere(text.slice(end))) return true;
        // In 我在设置里看到报错，帮我写封邮件 the request stands in a clause without 设置, and 设置 doesn't begin its
        // own, so it is in passing.
        const isAskedElsewhere = clauses.some(
          (clause) => REQUEST_LEAD.test(clause) && !place.names.some((name) => includes(clause, name)),
        );
        return isAskedElsewhere && !AT_CLAUSE_START.test(before);
      })
    );
  };
  return new Set(places.filter(isInPassing).map(({ path }) => path));
}
