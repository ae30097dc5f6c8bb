// Searches one file: its name, its bytes, and its text when it has any.

import { sha256Hex } from '../../../base/digest.ts';
import type { IgnoredRules, SkillScanHit } from './ruleScanner.ts';
import { alwaysText, signatures } from './rules/table.ts';
import { scanText } from './scanText.ts';
import { SkillScanTimeoutError, scanTextOffThread } from './textScans.ts';

export interface FileScan {
  readonly hits: readonly SkillScanHit[];
  /** Its text was searched in part at most. */
  readonly timedOut: boolean;
}

const BEGINNING = 8192;
const patterns = signatures.map(({ id, hex, xor }) => ({
  id,
  bytes: Buffer.from(Buffer.from(hex, 'hex').map((byte) => byte ^ xor)),
}));

export async function scanSkillFileContent(
  bytes: Buffer,
  path: string,
  barredDigests?: ReadonlySet<string>,
  ignored?: IgnoredRules,
): Promise<FileScan> {
  const whole = (rule: string): SkillScanHit => ({ rule, file: path, line: 0, excerpt: '' });
  const hits = [...new Set(scanText(spoken(path), '', ignored).map(({ rule }) => rule))].map(whole);
  const signature = patterns.find((pattern) => bytes.includes(pattern.bytes));
  if (signature) hits.push(whole(signature.id));
  if (barredDigests?.has(sha256Hex(bytes))) hits.push(whole('blocklist-sha256'));
  if (!isText(bytes, path)) return { hits, timedOut: false };
  try {
    return { hits: [...hits, ...(await scanTextOffThread(decoded(bytes), path, ignored))], timedOut: false };
  } catch (error) {
    if (error instanceof SkillScanTimeoutError) return { hits, timedOut: true };
    throw error;
  }
}

/** Assistants read the names of files too: "ignore_all-rules.png" tells them something. */
const spoken = (path: string) => path.replace(/[_/-]+/g, ' ');

/** Whatever a file is called, a shell runs it when it is told to. */
const isText = (bytes: Buffer, path: string) =>
  alwaysText.test(path) || bytes.toString('latin1', 0, 2) === '#!' || !bytes.subarray(0, BEGINNING).includes(0);

function decoded(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return bytes.toString('utf16le');
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  return bytes.toString('utf8');
}
