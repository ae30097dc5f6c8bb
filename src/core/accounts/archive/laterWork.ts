// A chat, a task or a paper that is here already may have gone on at the other computer since an earlier import. What was
// done there joins what is here, so that nobody loses it with the old computer.

import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { isRecord, jsonIn, type Loose, list, number, record, text } from '../../../base/loose.ts';
import { unionOf } from '../moving/listUnion.ts';

/** Workspaces hold departments, those hold tasks, these hold runs. */
const HELD = ['departments', 'tasks', 'runs'];

const idOf = (element: unknown) => text(record(element).id ?? record(element).runId);

/** What is here, then what only the other list holds. Records that both have gain what they lack of what they hold. */
export function joinedLists(here: readonly unknown[], there: readonly unknown[]): readonly unknown[] {
  const others = new Map(there.map((element) => [idOf(element), element]));
  return unionOf(here, there).map((own) => {
    const other = idOf(own) && others.get(idOf(own));
    return isRecord(own) && isRecord(other) ? withLaterWork(own, other) : own;
  });
}

function withLaterWork(own: Loose, other: Loose): Loose {
  const held = HELD.filter((name) => Array.isArray(own[name]) && Array.isArray(other[name]));
  const { lastMessageAt, lastMessagePreview } = other;
  return {
    ...own,
    ...Object.fromEntries(held.map((name) => [name, joinedHeld(list(own[name]), list(other[name]))])),
    ...(text(lastMessageAt) > text(own.lastMessageAt) && { lastMessageAt, lastMessagePreview }),
  };
}

/** Runs stand in the order in which they began. */
function joinedHeld(here: readonly unknown[], there: readonly unknown[]): readonly unknown[] {
  const known = new Set(here.map(idOf));
  const added = there.filter((element) => !known.has(idOf(element)));
  const startedAt = (element: unknown) => number(record(element).startedAt);
  return joinedLists([...here, ...added], there).toSorted((one, other) => startedAt(one) - startedAt(other));
}

/** For files to which a chat only adds: brings what was said there after the last line that both have. */
export function addLaterLines(from: string, to: string): void {
  const [there, here] = [readFileSync(from), readFileSync(to)];
  if (there.subarray(0, here.length).equals(here)) {
    if (there.length > here.length) writeFileAtomicSync(to, there);
    return;
  }
  const known = here.toString();
  const said = new Set(linesIn(known).flatMap(({ saidId }) => saidId ?? []));
  const lines = linesIn(there.toString());
  const lastOfBoth = lines.findLastIndex(({ saidId }) => saidId !== undefined && said.has(saidId));
  const later = lines.slice(lastOfBoth + 1).flatMap(({ line }) => (known.includes(line) ? [] : `${line}\n`));
  if (later.length > 0) writeFileAtomicSync(to, `${known.trimEnd()}\n${later.join('')}`);
}

/**
 * Some lines take back what was said before. Those without an id only count others, or are what the agent remembers of a
 * chat, which can't be joined.
 */
const linesIn = (content: string) =>
  content.split('\n').flatMap((line) => {
    const { $op, id } = record(jsonIn(line));
    return text(id) === '' ? [] : { line, saidId: $op === undefined ? text(id) : undefined };
  });

/** For records of what was done: both stay, in the order in which it happened. */
export function addEntries(from: string, to: string): void {
  const entriesIn = (path: string) => readFileSync(path, 'utf8').split('\n').filter(Boolean);
  const here = new Set(entriesIn(to));
  const entries = [...here.union(new Set(entriesIn(from)))];
  if (entries.length === here.size) return;
  const at = (line: string) => String(record(jsonIn(line)).at ?? '');
  const inOrder = entries.toSorted((one, other) => (at(one) < at(other) ? -1 : Number(at(one) > at(other))));
  writeFileAtomicSync(to, `${inOrder.join('\n')}\n`);
}

/** For a graph of the knowledge base: brings what is known of papers that were read only there. */
export function addReadPapers(from: string, to: string): void {
  const [there, here] = [storedIn(from), storedIn(to)];
  const [readThere, readHere] = [record(there.docs), record(here.docs)];
  const [factsThere, factsHere] = [from, to].map((path) => join(dirname(path), 'facts.json')) as [string, string];
  // Of a paper that was read here too, only what it says here counts.
  const isNew = (fact: unknown) =>
    list(record(fact).sources).every((source) => !Object.hasOwn(readHere, text(record(source).docId)));
  const known = storedIn(factsHere);
  const facts = unionOf(list(known.facts), list(storedIn(factsThere).facts).filter(isNew));
  if (facts.length > list(known.facts).length) writeFileAtomicSync(factsHere, JSON.stringify({ ...known, facts }));
  // Last, since it says whose facts are there.
  if (Object.keys(readThere).some((id) => !Object.hasOwn(readHere, id))) {
    writeFileAtomicSync(to, JSON.stringify({ ...here, docs: { ...readThere, ...readHere } }));
  }
}

const storedIn = (path: string) => (existsSync(path) ? record(jsonIn(readFileSync(path, 'utf8'))) : {});
