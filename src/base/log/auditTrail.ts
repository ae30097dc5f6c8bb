// The audit trail: who did what, with which result, one JSON line an entry, apart from the application log.
// Writing never fails the caller, and no entry holds a secret.

import {
  appendFileSync,
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  realpathSync,
  renameSync,
  statSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { userFacingError } from '../errors/userFacing.ts';
import { writeFileAtomicSync } from '../files/atomicWrite.ts';
import { isPathInside } from '../files/insideRoot.ts';
import { assertMovable } from '../files/lockRetry.ts';
import { number, record, text } from '../loose.ts';
import { t } from '../texts/translate.ts';
import { redactSecrets } from './redaction.ts';

const auditResults = ['allow', 'deny', 'ok', 'fail'] as const;
export type AuditResult = (typeof auditResults)[number];

export interface AuditEntry {
  /** Milliseconds since 1970. */
  readonly at: number;
  /** "user", "agent", "system" or an account. */
  readonly actor: string;
  /** Dotted, such as "audit.export". */
  readonly action: string;
  readonly result: AuditResult;
  readonly subject?: string;
  readonly reason?: string;
  readonly sessionId?: string;
  readonly source?: string;
}

export interface AuditRequest {
  readonly limit?: unknown;
  readonly since?: unknown;
  readonly action?: unknown;
}

export type AuditExport =
  | { readonly ok: true; readonly path: string; readonly lines: number }
  | { readonly ok: false; readonly message: string };

const MAX_SHORT = 128;
const MAX_SUBJECT = 512;
const MAX_REASON = 1024;
const USUAL_LIST = 200;
const LONGEST_LIST = 5000;
const MAX_FILE_BYTES = 20 * 1_048_576;
const CHUNK_BYTES = 64 * 1024;

/** Newest first. */
const fileNames = ['audit.jsonl', 'audit.1.jsonl', 'audit.2.jsonl'] as const;

let folder: string | undefined;
let now: () => number = Date.now;

/** The trail lives in this folder until the returned function is called; without a folder there is none. */
export function openAuditTrail(auditFolder: string, clock: () => number = Date.now): () => void {
  folder = auditFolder;
  now = clock;
  return () => {
    if (folder === auditFolder) folder = undefined;
  };
}

const files = (trail: string) => fileNames.map((name) => join(trail, name));

export function audit(entry: Partial<AuditEntry>): void {
  if (folder === undefined) return;
  try {
    mkdirSync(folder, { recursive: true });
    rotate(folder);
    appendFileSync(join(folder, fileNames[0]), `${JSON.stringify(sanitizeAuditEntry(entry))}\n`, { mode: 0o600 });
  } catch (error) {
    process.stderr.write(`[audit] 审计写入失败: ${error instanceof Error ? error.message : error}\n`);
  }
}

/** The entry as it may be written or shown: bounded, without secrets, nothing but the known fields. */
export function sanitizeAuditEntry(entry: unknown): AuditEntry {
  const { at, actor, action, result, subject, reason, sessionId, source } = record(entry);
  const optional = (name: string, value: string) => (value === '' ? {} : { [name]: value });
  return {
    at: number(at, now()),
    actor: short(actor) || 'system',
    action: short(action) || 'unknown',
    result: auditResults.find((known) => known === result) ?? 'ok',
    ...optional('subject', redactSecrets(text(subject)).slice(0, MAX_SUBJECT)),
    ...optional('reason', redactSecrets(text(reason)).slice(0, MAX_REASON)),
    ...optional('sessionId', short(sessionId)),
    ...optional('source', short(source)),
  };
}

const short = (value: unknown) => redactSecrets(text(value)).slice(0, MAX_SHORT);

function rotate(trail: string): void {
  const [current, first, second] = files(trail) as [string, string, string];
  // Without the file there is nothing to rotate; what can't be renamed now will be at the next entry.
  try {
    if (statSync(current).size < MAX_FILE_BYTES) return;
    assertMovable(current);
    if (existsSync(first)) renameSync(first, second);
    renameSync(current, first);
  } catch {}
}

/** Newest first. `action` keeps the entries whose action holds that text. */
export function listAudit({ limit, since, action }: AuditRequest = {}): AuditEntry[] {
  if (folder === undefined) return [];
  const most = number(limit) > 0 ? Math.min(Math.floor(number(limit)), LONGEST_LIST) : USUAL_LIST;
  const oldest = number(since, Number.NEGATIVE_INFINITY);
  const wanted = text(action).trim().toLowerCase();
  const found: AuditEntry[] = [];
  const take = (line: string): boolean => {
    const entry = parseLine(line);
    if (!entry) return true;
    if (entry.at < oldest) return false;
    if (entry.action.toLowerCase().includes(wanted)) found.push(entry);
    return found.length < most;
  };
  files(folder).every((file) => readLinesBackward(file, take));
  return found;
}

function parseLine(line: string): AuditEntry | undefined {
  try {
    const stored = record(JSON.parse(line));
    return typeof stored.at === 'number' ? sanitizeAuditEntry(stored) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Calls `onLine` with each line that isn't blank, from the end of the file to its start, until it answers false.
 * Gives false when stopped. A file that can't be read counts as ended.
 */
export function readLinesBackward(file: string, onLine: (line: string) => boolean): boolean {
  const lines = linesBackward(file);
  for (const line of lines) if (line.trim() !== '' && onLine(line) === false) return false;
  return true;
}

function* linesBackward(file: string): Generator<string> {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(file, 'r');
    let rest = Buffer.alloc(0);
    for (let end = fstatSync(descriptor).size; end > 0; ) {
      const start = Math.max(0, end - CHUNK_BYTES);
      const chunk = Buffer.alloc(end - start);
      readSync(descriptor, chunk, 0, chunk.length, start);
      rest = Buffer.concat([chunk, rest]);
      for (let feed = rest.lastIndexOf(10); feed >= 0; feed = rest.lastIndexOf(10)) {
        yield rest.toString('utf8', feed + 1);
        rest = rest.subarray(0, feed);
      }
      end = start;
    }
    yield rest.toString('utf8');
  } catch {
    // What could be read has been given.
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/** Writes the whole trail, oldest entry first, into one file outside the trail's own folder. */
export function exportAuditTo(target: string): AuditExport {
  if (folder === undefined) return { ok: false, message: t('审计目录暂不可用，无法导出') };
  try {
    mkdirSync(dirname(target), { recursive: true });
    if (existsSync(folder) && isPathInside(realpathSync.native(folder), realpathSync.native(dirname(target)))) {
      return { ok: false, message: t('不能导出到审计目录里，请选择其它文件夹') };
    }
    const oldestFirst = files(folder).filter(existsSync).reverse();
    const trail = oldestFirst.map((file) => readFileSync(file, 'utf8')).join('');
    writeFileAtomicSync(target, trail);
    return { ok: true, path: target, lines: trail.split('\n').filter((line) => line.trim() !== '').length };
  } catch (error) {
    return { ok: false, message: userFacingError(error, t('导出失败，请稍后重试')) };
  }
}
