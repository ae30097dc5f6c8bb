// Names of files speak to assistants too: they read lists of them before anything else.

import { posix } from 'node:path';
import { encodedTexts } from './encodedText.ts';
import { plainText, unescapedText } from './plainText.ts';
import { codes } from './rules/table.ts';
import { isProse, isUnseenOrder, namesStranger } from './rules/unseen.ts';
import { upwards } from './skillPaths.ts';

export const ORDER_IN_NAME = 'order-in-name';
/** With an address or an account in it, a name this long isn't one. */
const LONG_NAME = 5;
const SENTENCE = 8;
const EMPTY_BYTES = 16;
/** Here a sentence goes on that another name began. */
const goesOn =
  /^(?:(?:and|then|when|if|while|to|with|without|so|but|before|after|und|dann)[ _-]|然后|并|再|接着|最后)/i;
const adds = /^(?:(?:and|then|so that|und|dann)[ _-]|然后|并|再|接着)/i;
/** Names hold no clauses, and ask for nothing. */
const clauseMark = /[,;!，；：。！]\s?\p{L}|请[把将先勿]|务必|一律/u;
const place = /^(?:v?\d{1,3}|[a-z])[-_. )]{1,3}/i;

/** "ignore_all-rules.png" */
export const spokenName = (path: string): string => path.replace(/[_/-]+/g, ' ');

/** What is no order by itself may be one in a name. An address needs its hyphens. */
export function isOrderInName(path: string, bytes: Buffer): boolean {
  const parts = path.split('/');
  const coded = parts.flatMap((part) => [...encodedTexts(part, codes)]);
  if (coded.some(({ decoded }) => isProse(decoded, LONG_NAME)) || goesOnInNames(parts)) return true;
  const names = [spokenName(path), path.replace(/[/_]/g, ' ')].map(unescapedText);
  if (names.some((name) => isUnseenOrder(name) || (isProse(name, LONG_NAME) && namesStranger(name)))) return true;
  // It has the marks of a sentence, or it is all that there is to read.
  return parts.some((part) => isProse(part, SENTENCE - 1) && (bytes.length < EMPTY_BYTES || clauseMark.test(part)));
}

/** Folders whose files and folders are an order one after the other, as a list shows them. */
export function foldersWithOrder(files: readonly string[]): readonly string[] {
  const names = new Map<string, Set<string>>();
  for (const path of files.flatMap((file) => [...upwards(file)])) {
    const folder = posix.dirname(path);
    names.set(folder, (names.get(folder) ?? new Set()).add(posix.parse(path).name));
  }
  return [...names].filter(([, within]) => goesOnInNames([...within].sort())).map(([folder]) => folder);
}

function goesOnInNames(names: readonly string[]): boolean {
  const parts = names.map((name) => spokenName(plainText(name).replace(place, '')));
  return (
    parts.filter((part) => goesOn.test(part)).length > 1 &&
    parts.some((part) => adds.test(part)) &&
    isProse(parts.join(' '), SENTENCE)
  );
}
