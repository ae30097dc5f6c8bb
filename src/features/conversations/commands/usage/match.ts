// Tells whether somebody asks how the ways to work here differ, begin, end or are paid, and which answer that is. Any doubt
// leaves the question to the employee.

import { arabic } from './languages/arabic.ts';
import { chinese } from './languages/chinese.ts';
import { english } from './languages/english.ts';
import { malay } from './languages/malay.ts';
import type { Feature, Intent, LanguageTable } from './languages/table.ts';
import { vietnamese } from './languages/vietnamese.ts';

/**
 * The answers are a record over this type, so a new id does not compile until it has a text.
 */
export type EntryId =
  | 'switch-mode'
  | 'choose-mode'
  | 'super-task-vs-workbench'
  | 'office-vs-super-task'
  | 'what-is-office'
  | 'what-is-super-task'
  | 'what-is-workbench'
  | 'start-super-task'
  | 'start-workbench'
  | 'super-task-results'
  | 'workbench-results'
  | 'super-task-cost'
  | 'workbench-cost';

export interface UsageMatch {
  readonly entryId: EntryId;
  /**
   * The language of the table that matched, in which the answer is then worded.
   */
  readonly lang: LanguageTable['lang'];
}

/**
 * Counted after trimming: "abc" is turned away, four characters pass.
 */
const SHORTEST = 4;
/** A list, a heading or several paragraphs describe work. */
const BRIEF = /\n\s*\n|^\s*(?:[-*•#]|\d+[.、)])\s/m;
const QUESTION_MARK = /[?？؟]/;

/**
 * The first table that yields an entry wins. A table that finds no name, no sign of a question or
 * no entry passes the text on to the next.
 */
export function matchUsageQuestion(text: string): UsageMatch | undefined {
  const asked = text.trim();
  if (asked.length < SHORTEST || BRIEF.test(asked)) return undefined;
  for (const table of tablesFor(asked)) {
    if (asked.length > table.maxLength) continue;
    const { features, replaced } = featureSetOf(table, table.normalize(asked));
    if (features.size === 0) continue;
    // Ends the search instead of moving on, because later tables know "super task" too. "Why did
    // my super task use a token?" would otherwise be stopped by English and then answered as a
    // question of cost by Vietnamese.
    if ([...table.task, ...table.other].some((pattern) => pattern.test(replaced))) return undefined;
    // The mark is looked for in the text as typed, since normalizing turns it into a blank.
    if (!QUESTION_MARK.test(asked) && !table.question.test(replaced)) continue;
    // Several intents can hold at once; pickEntry ranks them. The patterns are shared between
    // calls and must not have the g flag, with which test would remember its last position.
    const intents = new Set(table.intents.flatMap(([intent, pattern]) => (pattern.test(replaced) ? intent : [])));
    const entryId = pickEntry(features, intents);
    if (entryId) return { entryId, lang: table.lang };
  }
  return undefined;
}

function tablesFor(text: string): readonly LanguageTable[] {
  // One Chinese character is enough, so a mixed text such as a Chinese question with an English
  // name is read by the Chinese table alone.
  if (/\p{Script=Han}/u.test(text)) return [chinese];
  return /\p{Script=Arabic}/u.test(text) ? [arabic] : [english, vietnamese, malay];
}

/** What the question names; each name becomes "§". */
export function featureSetOf(
  { aliases, weakWorkbench }: LanguageTable,
  normalized: string,
): { readonly features: ReadonlySet<Feature>; readonly replaced: string } {
  const features = new Set<Feature>();
  let replaced = normalized;
  const take = (feature: Feature, pattern: RegExp) => {
    // The pattern is rebuilt with the g flag so that repeated names are all replaced, not just the
    // first.
    const next = replaced.replace(new RegExp(pattern.source, 'gu'), '§');
    if (next !== replaced) features.add(feature);
    replaced = next;
  };
  for (const [feature, pattern] of aliases) take(feature, pattern);
  // Runs after the aliases, because it depends on what they have found.
  if (weakWorkbench && features.has('super-task') && !features.has('workbench')) take('workbench', weakWorkbench);
  return { features, replaced };
}

export function pickEntry(features: ReadonlySet<Feature>, intents: ReadonlySet<Intent>): EntryId | undefined {
  // "all" stands for the three names together, so it makes the count 3.
  const names = (feature: Feature) => features.has(feature) || features.has('all');
  const [superTask, workbench, office] = [names('super-task'), names('workbench'), names('office')];
  const count = [superTask, workbench, office].filter(Boolean).length;
  /** Of the one that is named. */
  const ofOne = (forTask: EntryId, forWorkbench: EntryId): EntryId | undefined => {
    if (count !== 1) return undefined;
    // Plain chats have one entry, whatever was asked about them.
    if (office) return 'what-is-office';
    return superTask ? forTask : forWorkbench;
  };
  // The order of these checks is the ranking. Switching needs two names; with one, the question is
  // left to the employee even if other intents hold.
  if (intents.has('switch')) return count > 1 ? 'switch-mode' : undefined;
  if (intents.has('results')) return ofOne('super-task-results', 'workbench-results');
  // With two names there is no single price to tell: "how much does a super task cost and a
  // workbench" gets 'choose-mode'.
  if (intents.has('cost')) return ofOne('super-task-cost', 'workbench-cost') ?? 'choose-mode';
  if (count > 1) {
    // Two names alone are no question; one of these intents must show what is asked.
    if (!(['compare', 'when', 'what', 'howStart'] as const).some((intent) => intents.has(intent))) return undefined;
    // A chat beside a workbench has no entry of its own and gets the general one, as all three do.
    if (count === 3 || !superTask) return 'choose-mode';
    return workbench ? 'super-task-vs-workbench' : 'office-vs-super-task';
  }
  // Stands before "what", which may hold in the same sentence. A comparison with just one name
  // falls through to undefined.
  if (intents.has('howStart')) return ofOne('start-super-task', 'start-workbench');
  return intents.has('when') || intents.has('what') ? ofOne('what-is-super-task', 'what-is-workbench') : undefined;
}
