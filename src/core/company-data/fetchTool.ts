// The one road from a workflow to the company's data: granted, whole, masked where an outside model reads it, and noted.

import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { finiteNumber, type Loose, text } from '../../base/loose.ts';
import { isReadOnlySql, SQL_DIALECTS } from '../../base/readOnlySql.ts';
import { t } from '../../base/texts/translate.ts';
import type { AccountScope } from '../accounts/accountScope.ts';
import type { YelvoApiClient } from '../runtime/client.ts';
import { YelvoApiError } from '../runtime/serviceError.ts';
import type { AccessContext, DataAccessLog } from './accessLog.ts';
import {
  buildDataFetchResult,
  compactFetchResult,
  type DataFetchResult,
  type DataFetchToolName,
} from './fetchResult.ts';
import { type DataSourceGrants, notGranted } from './grants.ts';
import type { RunMasking } from './masking.ts';
import { clientOf, type DataService } from './service.ts';

/**
 * `satisfies` checks that each entry is a known tool name. It doesn't notice when a new name of
 * the type is missing here.
 */
const DATA_FETCH_TOOLS: readonly string[] = ['data.db_query', 'data.erp_query'] satisfies DataFetchToolName[];
const TIMEOUT_MS = 120_000;
const CHECKSUM_IN_NAME = 12;

export const isDataFetchTool = (toolName: string): toolName is DataFetchToolName => DATA_FETCH_TOOLS.includes(toolName);

export interface DataFetchNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  /**
   * Asked anew for each fetch, as the service may not be there yet; null ends in
   * `DATA_SERVICE_NOT_READY`.
   */
  readonly service: () => DataService | null;
  readonly grants: Pick<DataSourceGrants, 'isSourceAllowed'>;
  readonly masking: Pick<RunMasking, 'maskFetchResultIfNeeded'>;
  readonly accessLog: Pick<DataAccessLog, 'recordDataAccess'>;
  readonly now?: () => number;
}

export interface FetchAudit extends AccessContext {
  readonly via?: 'workflow' | 'trigger';
}

/** Fails with a sentence for people; that stands in the log, too. */
export async function runDataFetchTool(
  needs: DataFetchNeeds,
  toolName: DataFetchToolName,
  input: Loose,
  { via = 'workflow', ...context }: FetchAudit = {},
): Promise<DataFetchResult> {
  const { accessLog, grants, masking } = needs;
  // This key is both what the grants are asked for and what the log shows. It trims the name just
  // as `askDatabase` does, so the source that was checked is the one that is queried.
  const key = toolName === 'data.db_query' ? `db:${text(input.source).trim()}` : `erp:${docTypeOf(input)}`;
  const detail = input.sql ?? input.filters;
  const note = { action: 'read', source: key, via, tool: toolName, detail, ...context } as const;
  try {
    // Stands inside the `try` so that a refusal is logged like any other failure, and before the
    // fetch so that nothing is asked without a grant.
    if (!grants.isSourceAllowed(key)) throw notGranted(key);
    const fetched = await fetchData(needs, toolName, input);
    // Zero, a negative number or nothing usable leaves the default bound in place.
    const inlineMax = finiteNumber(input.inlineMax) ?? 0;
    // Sampling comes before masking. The file and the key counts are thus made from real values,
    // and masking gets the sample instead of all rows.
    const compact = compactFetchResult(fetched, {
      ...(inlineMax > 0 && { inlineMax }),
      writeFile: (table) => writeTable(needs.scope, table, fetched.checksum, context),
    });
    const result = await masking.maskFetchResultIfNeeded(context.runId, compact);
    // Written only after masking has succeeded; when it throws, the log gets the failure below and
    // no success.
    accessLog.recordDataAccess({ ...note, rowCount: result.rowCount, checksum: result.checksum, ok: true });
    return result;
  } catch (error) {
    accessLog.recordDataAccess({ ...note, ok: false, error: messageOf(error) });
    // The caller still has to see the error; the log only takes its message.
    throw error;
  }
}

/**
 * A `docType` of blanks counts as missing, and `doc_type` is tried next.
 */
const docTypeOf = ({ docType, doc_type }: Loose): string => text(docType).trim() || text(doc_type).trim();
/**
 * Dots and slashes are replaced as well, so an id stays a single part of the path: `../x` becomes
 * `___x`.
 */
const inFileName = (id: string) => id.replace(/[^A-Za-z0-9_-]/g, '_');

function writeTable(
  scope: DataFetchNeeds['scope'],
  table: string,
  checksum: string,
  { runId, nodeId }: AccessContext,
): string {
  // The checksum is that of all rows. The same step of a run that fetches the same data again
  // writes to the same name, while changed data gets a new file.
  const name = `${inFileName(nodeId || 'fetch')}-${checksum.slice(0, CHECKSUM_IN_NAME)}.csv`;
  const path = scope.accountPath('data-exports', inFileName(runId || 'adhoc'), name);
  mkdirSync(dirname(path), { recursive: true });
  // The mode lets only the owner read and write a file that is created here.
  writeFileSync(path, table, { mode: 0o600 });
  return path;
}

export async function fetchData(
  { service, now = Date.now }: Pick<DataFetchNeeds, 'service' | 'now'>,
  toolName: DataFetchToolName,
  input: Loose,
): Promise<DataFetchResult> {
  const client = clientOf(service(), TIMEOUT_MS);
  if (!client) throw new CodedError('DATA_SERVICE_NOT_READY', t('后台数据服务还没就绪，稍后重试这一步'));
  const ask = toolName === 'data.db_query' ? askDatabase : askErp;
  // `now` is called after the answer has come, so `fetchedAt` is the time of arrival, not of the
  // question.
  return buildDataFetchResult(toolName, input, await ask(client, input), now());
}

async function askDatabase(client: YelvoApiClient, input: Loose): Promise<unknown> {
  const [name, sql] = [text(input.source).trim(), text(input.sql).trim()];
  // Checked before anything is sent, so an incomplete step fails with its own message and not with
  // one of the service's.
  if (!name || !sql) throw new CodedError('QUERY_INCOMPLETE', t('取数步骤缺少数据源或查询语句'));
  // Only the service knows which database it is, and looks once more.
  if (!SQL_DIALECTS.some((dialect) => isReadOnlySql(sql, dialect))) throw notReadOnly();
  try {
    // Asks the service to fail instead of giving a shortened list; that error is turned into
    // `DATA_FETCH_TRUNCATED` below.
    return await client.postRaw('/v1/db/query', { name, sql, on_truncate: 'error' });
  } catch (error) {
    // Other kinds of error carry no code of the service and go on unchanged.
    if (!(error instanceof YelvoApiError)) throw error;
    if (error.errorCode === 'db_not_read_only') throw notReadOnly();
    if (error.errorCode === 'db_query_truncated') throw tooMany(name, error.detail);
    throw error;
  }
}

const notReadOnly = () => new CodedError('QUERY_NOT_READ_ONLY', t('取数步骤只允许只读查询（SELECT / WITH）'));

function tooMany(p0: string, detail: string): CodedError {
  // The count is taken from the sentence or else from a `row_count` field in the detail. When
  // neither is found, the message does without a number.
  const p1 = (/实际\s*(\d+)/.exec(detail) ?? /"row_count"\s*:\s*(\d+)/.exec(detail))?.[1];
  const message = p1
    ? t(
        '取数结果超过单次上限（{p0}，实际 {p1} 行）。不能拿部分数据当全量计算：请在查询里先汇总（GROUP BY / SUM）或按条件分批取。',
        { p0, p1 },
      )
    : t('取数结果超过单次上限（{p0}）。不能拿部分数据当全量计算：请在查询里先汇总（GROUP BY / SUM）或按条件分批取。', {
        p0,
      });
  return new CodedError('DATA_FETCH_TRUNCATED', message);
}

function askErp(client: YelvoApiClient, input: Loose): Promise<unknown> {
  const doc_type = docTypeOf(input);
  if (!doc_type) throw new CodedError('QUERY_INCOMPLETE', t('ERP 取数步骤缺少单据类型'));
  const { provider, filters } = input;
  // The provider is left out when none is named, and missing filters are sent as an empty object.
  return client.postRaw('/v1/erp/query', { doc_type, ...(provider ? { provider } : {}), filters: filters ?? {} });
}
