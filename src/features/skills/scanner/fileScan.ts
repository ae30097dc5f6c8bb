// Searches one file: its name, its bytes, its text when it has any, and the files within it when it is an archive.

import { sha256Hex } from '../../../base/digest.ts';
import { decodeTextBytes } from '../../../base/documents/textDecoding.ts';
import { filesWithin, type InnerFile, SealedArchive, type UnpackBudget, unpackBudget } from './innerFiles.ts';
import { isOrderInName, ORDER_IN_NAME, spokenName } from './names.ts';
import type { IgnoredRules, SkillScanHit } from './ruleScanner.ts';
import { alwaysText, disguisedName, signatures } from './rules/table.ts';
import { isUnseenOrder } from './rules/unseen.ts';
import { scanText } from './scanText.ts';
import { SkillScanTimeoutError, scanTextOffThread } from './textScans.ts';

export interface FileScan {
  readonly hits: readonly SkillScanHit[];
  /** Its text was searched in part at most. */
  readonly timedOut: boolean;
}

/** Whoever ignores it doesn't have archives opened. */
export const SEALED_ARCHIVE = 'sealed-archive';
const BEGINNING = 8192;
/** Long texts are searched piece by piece, so that none takes too long. What is looked for is shorter than the overlap. */
const PIECE_LENGTH = 2 ** 18;
const OVERLAP = 2 ** 13;
const patterns = signatures.map(({ id, hex, xor }) => ({
  id,
  bytes: Buffer.from(Buffer.from(hex, 'hex').map((byte) => byte ^ xor)),
}));

const nothing: FileScan = { hits: [], timedOut: false };
const wholeFile = (rule: string, file: string): SkillScanHit => ({ rule, file, line: 0, excerpt: '' });

export async function scanSkillFileContent(
  bytes: Buffer,
  path: string,
  barredDigests?: ReadonlySet<string>,
  ignored?: IgnoredRules,
  budget = unpackBudget(),
): Promise<FileScan> {
  const rules = new Set(scanText(spokenName(path), '', ignored).map(({ rule }) => rule));
  if (!ignored && isOrderInName(path, bytes)) rules.add(ORDER_IN_NAME);
  if (disguisedName.test(path) || mixesAlphabets(path)) rules.add('disguised-file');
  const signature = patterns.find((pattern) => bytes.includes(pattern.bytes));
  if (signature) rules.add(signature.id);
  if (barredDigests?.has(sha256Hex(bytes))) rules.add('blocklist-sha256');
  const inner = ignored?.has(SEALED_ARCHIVE) ? nothing : await scanWithin(bytes, path, barredDigests, budget);
  const hits = [...[...rules].map((rule) => wholeFile(rule, path)), ...inner.hits];
  if (!isText(bytes, path)) {
    if (!ignored && isFinished.test(path) && isUnseenOrder(wordsAmong(bytes)))
      hits.push(wholeFile('hidden-text', path));
    return { hits, timedOut: inner.timedOut };
  }
  try {
    hits.push(...(await hitsInText(decodeTextBytes(bytes).text, path, ignored)));
    return { hits, timedOut: inner.timedOut };
  } catch (error) {
    if (error instanceof SkillScanTimeoutError) return { hits, timedOut: true };
    throw error;
  }
}

/** Of a file that is too large to be searched. Nobody writes so long a text; data may be as long as it likes. */
export const scanOfLargeFile = (path: string): FileScan => ({
  hits: alwaysText.test(path) ? [wholeFile('oversized-text', path)] : [],
  timedOut: false,
});

/** Pictures, sounds and finished pages carry remarks that people don't see. */
const isFinished = /\.(?:png|jpe?g|gif|webp|bmp|tiff?|ico|pdf|mp[34]|m4a|wav|ogg|flac|mov|avif|heic)$/i;
const wordsAmong = (bytes: Buffer) =>
  Buffer.from((bytes.toString('latin1').match(remark) ?? []).join('\n'), 'latin1').toString('utf8');
const remark = /(?:[\x20-\x7e]|[\xe3-\xe9][\x80-\xbf]{2}){30,}/g;

/** Whole words in another alphabet are fine: "отчёт.md". */
const mixesAlphabets = (path: string) => /[a-z][\u0370-\u052f]|[\u0370-\u052f][a-z]/i.test(path.normalize('NFC'));

/** Whatever a file is called, a shell runs it when it is told to. */
const isText = (bytes: Buffer, path: string) =>
  alwaysText.test(path) ||
  ['#!', '\xff\xfe', '\xfe\xff'].includes(bytes.toString('latin1', 0, 2)) ||
  !bytes.subarray(0, BEGINNING).includes(0);

/** The first hit of each rule. */
async function hitsInText(text: string, path: string, ignored: IgnoredRules | undefined): Promise<SkillScanHit[]> {
  const hits = new Map<string, SkillScanHit>();
  let linesBefore = 0;
  for (let start = 0; start < text.length; ) {
    const end = start + PIECE_LENGTH;
    for (const hit of await scanTextOffThread(text.slice(start, end), path, ignored)) {
      if (!hits.has(hit.rule)) hits.set(hit.rule, { ...hit, line: hit.line + linesBefore });
    }
    if (end >= text.length) break;
    const nextLine = text.indexOf('\n', end - OVERLAP) + 1;
    const next = nextLine > 0 && nextLine < end ? nextLine : end - OVERLAP;
    linesBefore += text.slice(start, next).split('\n').length - 1;
    start = next;
  }
  return [...hits.values()];
}

async function scanWithin(
  bytes: Buffer,
  path: string,
  barredDigests: ReadonlySet<string> | undefined,
  budget: UnpackBudget,
): Promise<FileScan> {
  let files: readonly InnerFile[];
  try {
    files = await filesWithin(path, bytes, budget);
    if (files.length > 0 && budget.levels === 0) throw new SealedArchive('too deep');
  } catch (error) {
    if (error instanceof SealedArchive) return { hits: [wholeFile(SEALED_ARCHIVE, path)], timedOut: false };
    throw error;
  }
  if (files.length === 0) return nothing;
  const scans: FileScan[] = [];
  budget.levels -= 1;
  for (const file of files) {
    scans.push(await scanSkillFileContent(file.bytes, `${path}/${file.path}`, barredDigests, undefined, budget));
  }
  budget.levels += 1;
  return { hits: scans.flatMap((scan) => scan.hits), timedOut: scans.some((scan) => scan.timedOut) };
}
