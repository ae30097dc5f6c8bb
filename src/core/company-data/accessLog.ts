// Who read or changed which company data: a line for each access, a file for each month, without secrets. Writing never
// fails the caller.

import { appendFileSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../base/digest.ts';
import { readLinesBackward } from '../../base/log/auditTrail.ts';
import { redactSecrets } from '../../base/log/redaction.ts';
import { isRecord, jsonIn, type Loose, list, record, text } from '../../base/loose.ts';
import type { DataAccessPage, DataAccessQuery, DataAccessRecord } from '../../bridge/requests/companyData.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

/**
 * Actor and hash are left out because the log works them out itself; a missing time becomes the
 * moment of writing.
 */
export type AccessNote = Omit<DataAccessRecord, 'at' | 'actor' | 'detail' | 'detailHash'> & {
  readonly at?: number;
  /** What was asked: its text, or a value that is written as JSON. */
  readonly detail?: unknown;
};

/** Of a run, as far as the caller knows it. */
export interface AccessContext {
  readonly workflowId?: string;
  readonly workflowName?: string;
  readonly runId?: string;
  readonly nodeId?: string;
  readonly conversationId?: string;
}

const MAX_TEXT = 500;
/**
 * Hex digits kept of the SHA-256, which makes 64 bits.
 */
const HASH_DIGITS = 16;
const USUAL_LIMIT = 200;
const HIGHEST_LIMIT = 2000;
/**
 * Names of this shape sort by time when sorted as text, which the query relies on; other files in
 * the folder are passed over.
 */
const MONTH_FILE = /^\d{4}-\d{2}\.jsonl$/;
/**
 * The word must be bounded by separators or the ends of the name: "my-db" and "sql.run" match,
 * "dbase" doesn't.
 */
const DATA_TOOL_RE = /(?:^|[._-])(?:db|sql|erp|datasource|data_source|dataset|query_data|data_query)(?:$|[._-])/i;
/**
 * This one also matches inside longer words, so "sql_updater" counts as a write.
 */
const WRITE_TOOL_RE = /create|insert|update|delete|write|submit|post|save|upsert|approve/i;

export const isDataTool = (toolName: string): boolean => DATA_TOOL_RE.test(toolName);

/** In the time of this place, as people look for it. */
export function monthKey(time: number): string {
  const date = new Date(time);
  // getMonth counts from 0, hence the 1. The padding lets months be compared as text: "2026-04"
  // comes before "2026-10".
  return `${String(date.getFullYear()).padStart(4, '0')}-${String(date.getMonth() + 1).padStart(2, '0')}`;
}

/** Equal questions have equal hashes, though only the beginning is kept. */
export function clipDetail(detail: unknown): { readonly detail?: string; readonly detailHash?: string } {
  // JSON.stringify gives undefined for undefined, which becomes an empty text here, and then
  // neither field is written.
  const whole = typeof detail === 'string' ? detail : (JSON.stringify(detail) ?? '');
  if (whole === '') return {};
  // Secrets go before the cut: one that was cut in half at the limit might no longer be
  // recognized. The hash is taken of the whole, unredacted text, so questions that differ only
  // after the cut still differ in it.
  const shown = redactSecrets(whole);
  return {
    detail: shown.length > MAX_TEXT ? `${shown.slice(0, MAX_TEXT)}…` : shown,
    detailHash: sha256Hex(whole).slice(0, HASH_DIGITS),
  };
}

/** What is used of a workflow engine. */
interface SideEffects {
  on(
    event: 'node:side_effect',
    listener: (event: {
      readonly action: string;
      readonly businessKey: string;
      readonly run: { readonly id: string; readonly workflowId: string };
      readonly node: { readonly id: string; readonly name?: string; readonly config?: object };
    }) => void,
  ): unknown;
}

/**
 * Agent calls and workflow side effects both end in recordDataAccess, which appends one JSON line
 * to the file of the month in which the access took place; queryDataAccess reads those files back.
 * The object keeps no records itself and asks the scope for the folder each time, so the files are
 * the only state.
 */
export class DataAccessLog {
  readonly #scope: Pick<AccountScope, 'accountPath' | 'getActiveAccountKey'>;
  readonly #now: () => number;

  constructor(scope: Pick<AccountScope, 'accountPath' | 'getActiveAccountKey'>, now: () => number = Date.now) {
    this.#scope = scope;
    this.#now = now;
  }

  auditDir(): string {
    return this.#scope.accountPath('data-access-audit');
  }

  /** False when it could not be written. */
  recordDataAccess({ detail, error, at = this.#now(), ...note }: AccessNote): boolean {
    // A detail that JSON.stringify can't write, such as a cyclic object, ends as false just like a
    // full disk. The work being recorded goes on either way.
    try {
      // The note is spread first, so an actor that slipped into it can't replace the one taken
      // from the scope.
      const line = {
        ...note,
        at,
        actor: this.#scope.getActiveAccountKey() || 'device',
        ...clipDetail(detail),
        ...(error && { error: redactSecrets(error).slice(0, MAX_TEXT) }),
      };
      mkdirSync(this.auditDir(), { recursive: true });
      const file = join(this.auditDir(), `${monthKey(at)}.jsonl`);
      // JSON escapes line breaks within texts, so a record always takes up exactly one line. The
      // mode counts only when the file is created.
      appendFileSync(file, `${JSON.stringify(line)}\n`, { mode: 0o600 });
      return true;
    } catch {
      return false;
    }
  }

  /** A finished call of an agent, if it is about data. `dataAccess` is what the agent itself says of it. */
  recordAgentDataTool(
    toolName: string,
    toolInput: unknown,
    ok: boolean,
    context: AccessContext,
    error?: string,
    dataAccess?: unknown,
  ): boolean {
    const { access, data_source, data_sources } = record(dataAccess);
    // Any other word counts as undeclared, and then the tool's name decides.
    const declared = access === 'read' || access === 'write' ? access : undefined;
    if (!declared && !isDataTool(toolName)) return false;
    const input = record(toolInput);
    const named = declared ? [data_source, list(data_sources).join()] : [];
    const { source, name, datasource, data_source: asked, provider, doc_type, sql, query, filters } = input;
    // The first non-empty text wins, what was declared before what the input names. With {
    // doc_type: 'order' } and no declaration that is "order"; if all are empty, the tool's name
    // stands in.
    const sources = [...named, source, name, datasource, asked, provider, doc_type].map((one) => text(one));
    return this.recordDataAccess({
      action: declared ?? (WRITE_TOOL_RE.test(toolName) ? 'write' : 'read'),
      source: sources.find(Boolean) ?? toolName,
      via: 'agent',
      tool: toolName,
      detail: sql || query || filters || input,
      ok,
      ...(error && { error }),
      ...context,
    });
  }

  /** What the workflows of this engine change elsewhere. */
  attachDataAccessAudit(engine: SideEffects, getWorkflowName: (workflowId: string) => string | undefined): void {
    engine.on('node:side_effect', ({ action, businessKey, node, run }) => {
      // Events with another action leave no line.
      if (action !== 'executed') return;
      const { sideEffect, dataSource, toolName } = record(node.config);
      const { target, description } = record(sideEffect);
      const names = [target, record(dataSource).ref, toolName, node.name].map((one) => text(one));
      const workflowName = nameOf(run.workflowId, getWorkflowName);
      this.recordDataAccess({
        action: 'write',
        source: names.find(Boolean) ?? 'external',
        via: 'side_effect',
        ...(text(toolName) && { tool: text(toolName) }),
        detail: [text(description), businessKey].filter(Boolean).join(' · '),
        ok: true,
        workflowId: run.workflowId,
        ...(workflowName && { workflowName }),
        runId: run.id,
        nodeId: node.id,
      });
    });
  }

  /** Newest first. `sources` also names those of records that weren't asked for, in the same months. */
  queryDataAccess({ limit = USUAL_LIMIT, ...wanted }: DataAccessQuery = {}): DataAccessPage {
    // A limit of 0 gives one record, a limit of 5000 gives 2000.
    const most = Math.min(Math.max(limit, 1), HIGHEST_LIMIT);
    const { from, to } = wanted;
    const records: DataAccessRecord[] = [];
    const sources = new Set<string>();
    for (const file of monthFiles(this.auditDir())) {
      const month = file.slice(0, -'.jsonl'.length);
      // Files come newest first. One after the wanted time is skipped, as older ones may still
      // fit, while the first one before it ends the loop, since the rest are older still.
      if (to && month > monthKey(to)) continue;
      if (from && month < monthKey(from)) break;
      readLinesBackward(join(this.auditDir(), file), (line) => {
        const found = jsonIn(line);
        if (!isRecord(found)) return true;
        const access = found as Loose & DataAccessRecord;
        if (text(access.source)) sources.add(access.source);
        // A full page doesn't end the reading, because the remaining lines may name further
        // sources.
        if (records.length < most && matches(access, wanted)) records.push(access);
        return true;
      });
    }
    // Callers may give their own time, so the order of lines in a file needn't be the order of
    // accesses.
    return { records: records.sort((one, other) => other.at - one.at), sources: [...sources].sort() };
  }
}

/**
 * A filter that is absent lets everything pass. Month names only narrow down the files; here the
 * exact time decides, with both bounds included.
 */
function matches(access: DataAccessRecord, { source, action, workflowId, from, to }: DataAccessQuery): boolean {
  return (
    (!source || access.source === source) &&
    (!action || access.action === action) &&
    (!workflowId || access.workflowId === workflowId) &&
    (!from || access.at >= from) &&
    (!to || access.at <= to)
  );
}

/** Newest first. */
function monthFiles(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
      .filter((name) => MONTH_FILE.test(name))
      .sort()
      .reverse();
  } catch {
    // The folder is made by the first write, so before that a query finds no files instead of
    // failing.
    return [];
  }
}

/**
 * A lookup that throws costs the record its workflow name only, and nothing reaches the engine
 * that sent the event.
 */
function nameOf(workflowId: string, getWorkflowName: (workflowId: string) => string | undefined): string | undefined {
  try {
    return getWorkflowName(workflowId);
  } catch {
    return undefined;
  }
}
