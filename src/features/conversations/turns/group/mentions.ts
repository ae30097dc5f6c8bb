// Whom a message addresses by name: "@Anna", "Anna, please have a look", "请张三看一下". Somebody who is only spoken of isn't
// meant.

import { literally } from '../../../../base/literally.ts';

export interface NamedMember {
  readonly id: string;
  /** All under which people may address them. */
  readonly names: readonly string[];
  /** What people call them behind an "@" only, for it means much else. */
  readonly callNames?: readonly string[];
}

export interface MentionOptions {
  /** These are never meant, such as whoever speaks. */
  readonly excludeIds?: readonly string[];
  /** Only "@" counts: members talk about each other all the time. */
  readonly requireAt?: boolean;
}

interface Occurrence {
  readonly id: string;
  readonly name: string;
  readonly start: number;
  readonly end: number;
}

interface Call extends Occurrence {
  readonly isAt: boolean;
}

const CJK = String.raw`[\u3400-\u9fff\uf900-\ufaff]`;
const cjk = new RegExp(CJK);
const at = /[@＠]$/;
/** Before a name. */
const request = /(?:(?<!申)请|让|叫|麻烦|劳烦|拜托|由|交给|交由)\s*$/;
const englishRequest = /(?:^|\W)(?:ask|let|have|tell|get|please|invite)\s+$/i;
const sentenceStart = /(?:^|[。！？!?.；;\n])\s*(?:(?:hi|hey|hello|ok|okay|你好|您好|嗨|哈喽)[\s,，!！]*)?$/i;
const commaBefore = /[,，]\s*$/;
const joiner = /^\s*(?:和|与|跟|以及|及|还有|、|，|,|(?<=\s)and|&)\s*[@＠]?$/i;
const first = /(?:先|首先|first)[,，]?\s*(?:请|让|叫|麻烦|由|交给|ask|let|have)?\s*[@＠]?$/i;
/** Behind a name. */
const callMark = /^\s*[,，:：]/;
const comma = /^[,，:：]/;
const moreText = /^\s+\S/;
const englishPlease = /^\s+(?:please|pls|can you|could you|would you)\b/i;
/** "张三说的方案": the name belongs to a description. */
const description = new RegExp(`^(?:刚刚|刚|之前|上次|昨天|今天)?${CJK}{1,2}[的得]`);

export function findNamedMember<Member extends NamedMember>(
  text: string,
  members: readonly Member[],
  options: MentionOptions = {},
): Member | undefined {
  const memberOf = ({ id }: Occurrence) => members.find((member) => member.id === id);
  const { addressed, weak } = callsIn(text, members, options);
  const [called] = addressed;
  if (!called) return onlyOne(weak, memberOf);
  return (
    onlyOne(addressed, memberOf) ??
    onlyOne(
      addressed.filter(({ isAt }) => isAt),
      memberOf,
    ) ??
    (first.test(text.slice(0, called.start)) ? memberOf(called) : undefined)
  );
}

/** Those who are to answer, and nobody else. None when the text names nobody, or speaks of others too without an "@". */
export function calledMembers<Member extends NamedMember>(text: string, members: readonly Member[]): readonly Member[] {
  const { addressed, named, weak } = callsIn(text, members);
  const calls = addressed.length > 0 ? addressed : weak;
  const isCalled = (id: string) => calls.some((call) => call.id === id);
  const isSure = addressed.some(({ isAt }) => isAt) || named.every(({ id }) => isCalled(id));
  return isSure ? members.filter(({ id }) => isCalled(id)) : [];
}

function callsIn(
  text: string,
  members: readonly NamedMember[],
  { excludeIds = [], requireAt = false }: MentionOptions = {},
) {
  const named = occurrencesOf(text, members).filter(({ id }) => !excludeIds.includes(id));
  const addressed: Call[] = [];
  const weak: Occurrence[] = [];
  for (const occurrence of named) {
    const isAt = at.test(text.slice(0, occurrence.start));
    const last = addressed.at(-1);
    const isJoined = last !== undefined && joiner.test(text.slice(last.end, occurrence.start));
    if (isAt || (!requireAt && (isJoined || isAddressed(text, occurrence)))) addressed.push({ ...occurrence, isAt });
    else if (!requireAt && isWeak(text, occurrence)) weak.push(occurrence);
  }
  return { addressed, named, weak };
}

/** Nothing when they name several members. */
function onlyOne<Member>(
  occurrences: readonly Occurrence[],
  memberOf: (occurrence: Occurrence) => Member | undefined,
): Member | undefined {
  const [one] = occurrences;
  return one && occurrences.every(({ id }) => id === one.id) ? memberOf(one) : undefined;
}

/** In their order; a name inside of a longer one isn't meant. */
function occurrencesOf(text: string, members: readonly NamedMember[]): readonly Occurrence[] {
  const all = members.flatMap(({ callNames = [], id, names }) => {
    // Behind an "@" nobody heeds capital letters.
    const called = [...names, ...callNames].flatMap((name) => placesOf(text, name, id, 'gi'));
    return [
      ...names.flatMap((name) => placesOf(text, name, id, 'g')),
      ...called.filter(({ start }) => at.test(text.slice(0, start))),
    ];
  });
  all.sort((one, other) => one.start - other.start || other.end - one.end);
  const kept: Occurrence[] = [];
  for (const occurrence of all) if (!kept.some(({ end }) => occurrence.end <= end)) kept.push(occurrence);
  return kept;
}

function placesOf(text: string, name: string, id: string, flags: 'g' | 'gi'): readonly Occurrence[] {
  if (name === '') return [];
  const form = cjk.test(name) ? literally(name) : `(?<!\\w)${literally(name)}(?!\\w)`;
  return [...text.matchAll(new RegExp(form, flags))].map(({ 0: { length }, index }) => ({
    ...{ id, name },
    start: index,
    end: index + length,
  }));
}

function isAddressed(text: string, { name, start, end }: Occurrence): boolean {
  const before = text.slice(0, start);
  const after = text.slice(end);
  const isCjk = cjk.test(name);
  if (request.test(before) || (!isCjk && englishRequest.test(before))) return true;
  if (sentenceStart.test(before) && (callMark.test(after) || (isCjk ? moreText : englishPlease).test(after))) {
    return true;
  }
  return commaBefore.test(before) && comma.test(after);
}

function isWeak(text: string, { name, start, end }: Occurrence): boolean {
  const after = text.slice(end);
  return (
    cjk.test(name) && sentenceStart.test(text.slice(0, start)) && cjk.test(after.charAt(0)) && !description.test(after)
  );
}
