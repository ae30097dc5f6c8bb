// Brings an entry to a place that may hold another version of it. Where both have one, the winner's counts, with what only
// the other one's list holds; the account's replaced version is kept aside, and the device's losing one stays where it is.

import { join } from 'node:path';
import { entriesOf } from './databaseFiles.ts';
import { unionArrayStore } from './listUnion.ts';
import { exists, isFile, isFolder, moveEntry } from './moveEntry.ts';

export interface MergeRules {
  readonly deviceWins: boolean;
  readonly mayCopyLocked: boolean;
}

/** `aside` is where the account's replaced version goes. Gives what failed; the rest is merged. */
export function mergeEntry(from: string, to: string, aside: string, rules: MergeRules): readonly unknown[] {
  try {
    if (isFolder(from) && isFolder(to)) {
      const merge = (name: string) => mergeEntry(join(from, name), join(to, name), join(aside, name), rules);
      return entriesOf(from).flatMap(merge);
    }
    if (!exists(to)) moveEntry(from, to, rules.mayCopyLocked);
    else if (rules.deviceWins) {
      uniteLists(to, from);
      replaceEntry(from, to, aside, rules.mayCopyLocked);
    } else uniteLists(from, to);
    return [];
  } catch (error) {
    const hasVanished = !exists(from);
    return hasVanished ? [] : [error];
  }
}

function uniteLists(from: string, to: string): void {
  if (from.endsWith('.json') && isFile(from) && isFile(to)) unionArrayStore(from, to);
}

function replaceEntry(from: string, to: string, aside: string, mayCopyLocked: boolean): void {
  moveEntry(to, aside, false);
  try {
    moveEntry(from, to, mayCopyLocked);
  } catch (error) {
    moveEntry(aside, to, false);
    throw error;
  }
}
