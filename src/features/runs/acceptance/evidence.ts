// What the judge of a step's result gets to read: what was asked, what was handed in, and what lies on disk.

import { open, stat } from 'node:fs/promises';
import { extname, relative } from 'node:path';
import { extractDocument } from '../../../base/documents/extract/extract.ts';
import { fileText } from '../../../base/documents/fileText.ts';
import { clipMiddle } from '../../../base/texts/clip.ts';
import type { RequirementChecklist } from '../../../bridge/requests/taskRequirements.ts';
import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import { nameOf, type WorkflowNode } from '../../workflow/document/definition.ts';
import { externalDataRule, wrapExternalData } from '../../workflow/outsideData.ts';
import {
  ACCEPTANCE_DELIVERABLE_CHARS,
  ACCEPTANCE_EVIDENCE_MAX_CHARS,
  ACCEPTANCE_FILE_HEAD_CHARS,
  ACCEPTANCE_OUTPUT_MAX_CHARS,
  ACCEPTANCE_REQUEST_MAX_CHARS,
  ACCEPTANCE_SCRIPT_HEAD_CHARS,
} from '../governance/limits.ts';
import { toolCallDigest } from '../verdict/digest.ts';
import { excerpt, section, sizeText, tablePreview } from './excerpts.ts';
import { isHandoffCopy, isScript, mentionsFile } from './fileNames.ts';

/** A step with what it hands in. */
export interface JudgedStep {
  /**
   * Its id picks the demands that concern this step, and its config gives the prompt, the goal and
   * the wanted result.
   */
  readonly node: WorkflowNode;
  /** What the user asked for, as first given. */
  readonly request: string;
  /**
   * Covers more than this step: only items whose `nodeIds` hold this node reach the judge, and
   * without a checklist that section is left out.
   */
  readonly checklist?: RequirementChecklist | undefined;
  readonly output: string;
  readonly toolCalls: readonly ToolCallRecord[];
  /** Files that the step made or changed, as absolute paths. */
  readonly files: readonly string[];
  readonly declaredDeliverables?: readonly string[] | undefined;
  /**
   * Files below this folder are shown by their path relative to it, others by the path as it was
   * given.
   */
  readonly runDir: string;
  /** Files that earlier steps left. */
  readonly upstreamFiles: readonly string[];
  /** What customers gave and people decided. */
  readonly facts: readonly string[];
  /** What the last judgement found lacking. */
  readonly missingBefore?: readonly string[] | undefined;
}

/**
 * `acceptancePrompt` uses `text` alone; `onDisk` travels beside it and leaves out scripts, though
 * the text shows them.
 */
export interface AcceptanceEvidence {
  readonly text: string;
  /** Results that lie there, by the names that people see. */
  readonly onDisk: readonly string[];
}

const GOAL_CHARS = 3000;
const FACTS_CHARS = 3000;
const UPSTREAM_FILES = 40;
const MAX_FILES = 30;
/** Less room than this shows nothing of a file. */
const SMALLEST_HEAD = 200;
/** Enough for every excerpt. */
const MAX_TEXT_BYTES = 1024 * 1024;

/**
 * The whole group is optional, so a file without an ending is read as text too. `.csv` matches
 * here and in TABLE_EXT; `contentOf` asks TABLE_EXT first, so it is shown as a table.
 */
const TEXT_EXT = /^(?:\.(?:md|txt|csv|json|html?|xml|ya?ml|js|ts|py|css|sql|log))?$/i;
const TABLE_EXT = /^\.(?:xlsx|xlsm|xls|csv|tsv)$/i;
const DOC_EXT = /^\.(?:pdf|docx|pptx)$/i;

/**
 * Builds the fixed sections first and leaves the files what room remains. `judgeStep` calls this
 * once, so a repeated judgement reads the same evidence as the first.
 */
export async function acceptanceEvidence(step: JudgedStep): Promise<AcceptanceEvidence> {
  const { node, request, checklist, output, toolCalls, upstreamFiles, facts, missingBefore = [] } = step;
  const { goal, prompt, deliverable } = node.config ?? {};
  const items = checklist?.items.filter(({ nodeIds }) => nodeIds.includes(node.id)) ?? [];
  // A section without content is an empty string and drops out when the parts are joined. For the
  // step's text, an empty prompt gives way to the goal just as a missing one does.
  const parts = [
    section('request', clipMiddle(request.trim(), ACCEPTANCE_REQUEST_MAX_CHARS)),
    section('step', `${nameOf(node)}\n${clipMiddle(prompt || goal || '', GOAL_CHARS)}`),
    section('result-wanted', deliverable ?? ''),
    section('demands-on-this-step', items.map(({ id, priority, text }) => `${id} [${priority}] ${text}`).join('\n')),
    section('known-facts', clipMiddle(facts.join('\n'), FACTS_CHARS)),
    section('inputs', upstreamFiles.slice(0, UPSTREAM_FILES).join('\n')),
    section('lacking-last-time', missingBefore.join('\n')),
    section('tool-calls', toolCallDigest(toolCalls).join('\n')),
    section('output', excerpt(output.trim(), ACCEPTANCE_OUTPUT_MAX_CHARS)),
  ];
  // The 1 stands for the line break after each part. The result may be zero or negative; files
  // then appear by their titles only.
  const room = ACCEPTANCE_EVIDENCE_MAX_CHARS - parts.reduce((sum, { length }) => sum + length + 1, 0);
  const files = await filesEvidence(step, room);
  const all = [...parts, section('files', files.text)].filter((part) => part !== '').join('\n');
  // Titles are added even when no room is left, and the marks around the files section aren't
  // counted in `room`, so the whole text is cut once more.
  return { text: clipMiddle(all, ACCEPTANCE_EVIDENCE_MAX_CHARS), onDisk: files.onDisk };
}

/** Results that the step names come first: when room runs out, the others are only named. */
async function filesEvidence({ node, declaredDeliverables = [], files, runDir }: JudgedStep, room: number) {
  // The wanted result is free text, so declared names are simply added to it and each file's name
  // is looked for in the whole. Only the last part of a path counts, not its folder.
  const wanted = [node.config?.deliverable ?? '', ...declaredDeliverables].join('\n');
  const isWanted = (path: string) => mentionsFile(wanted, path);
  // The Set drops paths that are given twice. The sort is stable, so files of one rank keep their
  // order; that order decides who gets room and who is among the first MAX_FILES.
  const ordered = [...new Set(files)].toSorted((one, other) => rankOf(one, isWanted) - rankOf(other, isWanted));
  const onDisk: string[] = [];
  const shown: string[] = [];
  let left = room;
  for (const path of ordered.slice(0, MAX_FILES)) {
    // A path that can't be looked up is skipped like a folder: a file that is only claimed gets no
    // title and no place in `onDisk`.
    const file = await stat(path).catch(() => undefined);
    const within = relative(runDir, path);
    if (!file?.isFile() || isHandoffCopy(within)) continue;
    const name = within.startsWith('..') ? path : within;
    if (!isScript(path)) onDisk.push(name);
    const title = `--- ${name} (${sizeText(file.size)})`;
    const usual = isWanted(path) ? ACCEPTANCE_DELIVERABLE_CHARS : ACCEPTANCE_FILE_HEAD_CHARS;
    // The script limit holds even for a script that the step names as its result. The title is
    // taken off first, as it uses the same room.
    const most = Math.min(isScript(path) ? ACCEPTANCE_SCRIPT_HEAD_CHARS : usual, left - title.length);
    // With 250 characters left and a title of 60, `most` is 190: below SMALLEST_HEAD, so the file
    // isn't even opened and only its title is shown.
    const content = most < SMALLEST_HEAD ? '' : excerpt(await contentOf(path), most);
    const entry = content ? `${title}\n${content}` : title;
    // Counts the entry as it came out, with its line break, so a short file leaves its unused
    // share to the next ones.
    left -= entry.length + 1;
    shown.push(entry);
  }
  return { text: shown.join('\n'), onDisk };
}

/**
 * 0 for what the step names, even a script; 1 for other results; 2 for other scripts.
 */
const rankOf = (path: string, isWanted: (path: string) => boolean) => (isWanted(path) ? 0 : isScript(path) ? 2 : 1);

/** Empty for pictures and the like. */
async function contentOf(path: string): Promise<string> {
  const ending = extname(path);
  if (TABLE_EXT.test(ending)) return tablePreview(path);
  if (DOC_EXT.test(ending)) return (await extractDocument(path)).text;
  // A text file that can't be read gives nothing here, so its title still stands and the other
  // files go on.
  return TEXT_EXT.test(ending) ? headOfFile(path).catch(() => '') : '';
}

async function headOfFile(path: string): Promise<string> {
  // `await using` closes the file when the function ends, also when reading fails.
  await using file = await open(path);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_TEXT_BYTES), 0, MAX_TEXT_BYTES, 0);
  // Only the bytes that were read are passed on; the rest of the buffer is zeros. The second
  // argument is true when the buffer is full, which also holds for a file of exactly that size.
  return fileText(buffer.subarray(0, bytesRead), bytesRead === MAX_TEXT_BYTES);
}

/**
 * The reply's wording matters to grounding.ts: `presumedOnlyAsNotes` finds demands by ids such as
 * R003 in the findings, and `groundUnusedInputs` keeps an unused input only if it holds the name
 * or path of an upstream file. Change these instructions and those checks together.
 */
export const acceptancePrompt = ({ text }: AcceptanceEvidence): string =>
  [
    '[task:acceptance]',
    'An employee finished one step of a larger task. Judge whether what it hands in is what was asked of this step. A result that says that it passed proves nothing.',
    externalDataRule(),
    '',
    'Reply with one JSON object and nothing else:',
    '{"verdict": "pass" | "fail", "criteria": [{"text": string, "met": true | false | "partial" | "unknown", "evidence": string}], "coveredItems": [string], "missing": [string], "offScope": [string], "drift": boolean, "unusedInputs": [string], "fixAdvice": string}',
    '- "criteria": what a careful reader would check here, at most 10: the demands on this step first, then its goal and the result that is wanted. "evidence": the passage, file or tool call that shows it. Use "unknown" where the material can’t tell: excerpts leave out much, so what you don’t see may be there.',
    '- "coveredItems": ids such as R003 of the demands that this result meets.',
    '- "missing": what was asked of this step and plainly isn’t there, one short sentence each, with the demand’s id where it has one. Other steps see to the rest of the request: leave that out.',
    '- "offScope": work that belongs to other steps. "drift": true only when the result serves another purpose than the request. "unusedInputs": inputs, by their file names, that this result had to use and didn’t.',
    '- "verdict": "fail" only when something that was asked for is missing or wrong. Taste, style and possible improvements never fail a step.',
    '- "fixAdvice": what to do about it, in a few sentences; empty when nothing is to be done.',
    '- Write all texts in the language of the request.',
    '',
    wrapExternalData(text, 'step'),
  ].join('\n');
