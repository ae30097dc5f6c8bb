// Finds the JSON object in a model's reply, whatever stands around it: thoughts, prose, code fences, other objects.

import { isRecord, jsonIn, type Loose } from '../../../base/loose.ts';
import { codeFences } from './fences.ts';
import { repairAlmostJson } from './repair.ts';
import { withoutThoughts } from './thoughts.ts';

/** The object that a reply holds, mended if need be; nothing when there is none. */
export function objectInReply(reply: string): Loose | undefined {
  const value = jsonIn(extractFirstJsonObject(reply) ?? '');
  return isRecord(value) ? value : undefined;
}

/** The list that a reply holds, from its first bracket to its last one. */
export function listInReply(reply: string): readonly unknown[] | undefined {
  const text = withoutThoughts(reply);
  const written = text.slice(Math.max(0, text.indexOf('[')), text.lastIndexOf(']') + 1);
  const value = jsonIn(written) ?? jsonIn(repairAlmostJson(written));
  return Array.isArray(value) ? value : undefined;
}

/**
 * The text of the first object if it parses, otherwise of the longest one that does, mended if need be. It may therefore
 * not occur in the reply. When nothing parses it is the first object as it stands.
 */
export function extractFirstJsonObject(reply: string): string | null {
  const text = withoutThoughts(reply);
  const first = firstBalancedObject(text);
  if (first !== null && holdsObject(first)) return first;
  const fenced = codeFences(text).flatMap(({ body }) => scanJsonObjects(body).objects);
  const candidates = [first ?? '', ...fenced, ...scanJsonObjects(text).objects];
  const sound = candidates.map(repairAlmostJson).filter(holdsObject);
  return sound.reduce((longest, found) => (found.length > longest.length ? found : longest), '') || first;
}

const holdsObject = (text: string): boolean => isRecord(jsonIn(text));

/** From the first brace to the one that closes it. */
export function firstBalancedObject(text: string): string | null {
  const start = text.indexOf('{');
  if (start < 0) return null;
  let depth = 0;
  let isInString = false;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (isInString && character === '\\') at++;
    else if (character === '"') isInString = !isInString;
    else if (isInString) continue;
    else if (character === '{') depth++;
    else if (character === '}') depth--;
    if (depth === 0) return text.slice(start, at + 1);
  }
  return null;
}

export interface ScannedObjects {
  /** Each one complete; those inside others aren't listed. */
  readonly objects: readonly string[];
  /** An object that was still open when the text ended. */
  readonly tail?: string;
}

/** All objects of a text, also those of a list. Strings end with their line, so that a lost quote costs one object. */
export function scanJsonObjects(text: string): ScannedObjects {
  const objects: string[] = [];
  let start = 0;
  let depth = 0;
  let isInString = false;
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (isInString) {
      if (character === '\\') at++;
      else if (character === '"' || character === '\n') isInString = false;
    } else if (character === '{') {
      if (depth === 0) start = at;
      depth++;
    } else if (depth === 0) continue;
    else if (character === '"') isInString = true;
    else if (character === '}') {
      depth--;
      if (depth === 0) objects.push(text.slice(start, at + 1));
    }
  }
  return depth > 0 ? { objects, tail: text.slice(start) } : { objects };
}
