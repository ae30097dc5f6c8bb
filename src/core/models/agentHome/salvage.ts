// Saves what can be read of damaged settings: whole sections, and of a damaged section its single entries. What is lost is
// named by its place, never by its text, which may hold keys.

import { isMap, isSeq, parseDocument } from 'yaml';
import { yamlProblem } from '../../../base/settingsText/yamlText.ts';
import { t } from '../../../base/texts/translate.ts';

export interface Salvaged {
  readonly content: string;
  /** For people. */
  readonly dropped: readonly string[];
}

/** Nothing when that doesn't help. Of equal names the last one counts. */
export function salvageTopLevelBlocks(text: string): Salvaged | undefined {
  // What refers to something that is lost can't stay; that shows only when each entry has to stand alone.
  for (const isWhole of [isReadable, standsAlone]) {
    const dropped: string[] = [];
    const content = salvage(text.replace(/^\uFEFF/, ''), '', isWhole, dropped);
    if (content && dropped.length > 0 && !yamlProblem(content)) return { content, dropped };
  }
  return undefined;
}

type Check = (text: string) => boolean;

/** The entries of one level, without those that are damaged through and through. */
function salvage(text: string, place: string, isWhole: Check, dropped: string[]): string {
  const [head = ''] = /^(?:[^\S\n]*(?:#[^\n]*)?\n|(?:---|%)[^\n]*\n)*/.exec(text) ?? [];
  const body = text.slice(head.length);
  const [indent = ''] = /^ */.exec(body) ?? [];
  const isList = /^-\s/.test(body.slice(indent.length));
  const entries = body.split(new RegExp(`^(?=${indent}${isList ? '-\\s' : '[^\\s#}\\]-]'})`, 'm'));
  const names = entries.map((entry) => (isList ? undefined : nameOf(entry)));
  const kept = entries.map((entry, at) => {
    const name = names[at];
    const path = [place, name].filter(Boolean).join('.');
    if (name === undefined && !isList) {
      dropped.push(t('不属于任何配置块的文字'));
      return '';
    }
    if (name !== undefined && names.lastIndexOf(name) > at) {
      dropped.push(t('{p0}（重复）', { p0: path }));
      return '';
    }
    return isWhole(entry) ? entry : salvageWithin(entry, path, isWhole, dropped);
  });
  return kept.some(Boolean) ? head + kept.join('') : '';
}

/** The entry with what can be read below its first line; empty when that is nothing. */
function salvageWithin(entry: string, path: string, isWhole: Check, dropped: string[]): string {
  const [, first = '', below = ''] = /^([^\n]*:[^\S\n]*(?:#[^\n]*)?\n)([\s\S]+)$/.exec(entry) ?? [];
  const lost: string[] = [];
  const saved = below && salvage(below, path, isWhole, lost);
  if (saved && isWhole(first + saved)) {
    dropped.push(...lost);
    return first + saved;
  }
  dropped.push(path);
  return '';
}

const nameOf = (entry: string) => {
  const [, quoted, plain] = /^ *(?:(["'][^"'\n]*["'])|([\w.][\w./ -]*?))[^\S\n]*:(?:\s|$)/.exec(entry) ?? [];
  return quoted?.slice(1, -1) ?? plain;
};

function isReadable(text: string): boolean {
  const { contents, errors } = parseDocument(text);
  return errors.length === 0 && (isMap(contents) || isSeq(contents));
}

function standsAlone(text: string): boolean {
  try {
    parseDocument(text).toJS();
    return isReadable(text);
  } catch {
    return false;
  }
}
