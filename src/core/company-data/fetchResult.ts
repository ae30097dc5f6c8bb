// What a step gets of the company's data: never a part that could be taken for the whole. Of many rows it gets a sample,
// how often each key occurs, and a file with all of them.

import { canonicalJson } from '../../base/canonicalJson.ts';
import { CodedError } from '../../base/codedError.ts';
import { csvText } from '../../base/csv.ts';
import { sha256Hex } from '../../base/digest.ts';
import { finiteNumber, isRecord, type Loose, list, numeric, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';

export type DataFetchToolName = 'data.db_query' | 'data.erp_query';

export interface KeyCount {
  readonly column: string;
  readonly value: string | number;
  /** How many rows have it. */
  readonly rows: number;
}

export interface DataFetchResult {
  readonly source: string;
  readonly rowCount: number;
  readonly columns: readonly string[];
  /** All, or the first when `sampled` is set. */
  readonly rows: readonly Loose[];
  /** Of all rows. */
  readonly checksum: string;
  /** ISO time. */
  readonly fetchedAt: string;
  /** As it was asked. */
  readonly query: Loose;
  /**
   * Left out when no column qualifies. The counts cover the whole result, even where `rows` holds
   * a sample.
   */
  readonly keys?: readonly KeyCount[];
  readonly sampled?: true;
  readonly sampleNote?: string;
  /** A table with all rows. */
  readonly file?: string;
  readonly masked?: { readonly cells: number };
  readonly keysMasked?: boolean;
}

/**
 * Up to this many rows travel whole unless the caller sets its own bound: 200 rows stay as they
 * are, 201 become a sample.
 */
export const INLINE_ROWS_MAX = 200;
const SAMPLE_ROWS = 20;
const KEY_COLUMNS_MAX = 6;
const KEY_DISTINCT_MAX = 500;
const KEY_ROWS_MIN = 4;
const ROWS_LOOKED_AT = 200;

const rowsChecksum = (rows: readonly Loose[]): string => sha256Hex(canonicalJson(rows));

export function buildDataFetchResult(
  toolName: DataFetchToolName,
  input: Loose,
  given: unknown,
  now: number,
): DataFetchResult {
  const answer = record(given);
  const page = record(answer.data);
  const { source, query } = described(toolName, input, answer);
  // The first candidate that is an array wins, so the order sets the priority. `data` may be the
  // list itself or a page around it: for `{ data: { items: [...] } }` it is no array, and the
  // search goes on to `page.items`.
  const lists = [answer.rows, answer.documents, answer.items, answer.data, page.data, page.rows, page.items];
  // A bare value becomes a row with one column, so 7 turns into `{ value: 7 }` and the code below
  // can rely on rows with keys.
  const rows = list(lists.find(Array.isArray)).map((row) => (isRecord(row) ? row : { value: row }));
  // The limit of an ERP query stands in its filters. One written into SQL is not looked at here.
  const limit = toolName === 'data.erp_query' ? finiteNumber(record(input.filters).limit) : undefined;
  const total = numeric(page.total) ?? numeric(page.totalCount);
  const marks = [answer.truncated, answer.has_more, answer.hasMore, page.has_more, page.hasMore];
  // A page exactly as long as its limit can't be told from one that was cut off. Two rows pass
  // with a limit of 3 but not with 2; zero and negative limits don't count.
  const isAtLimit = limit !== undefined && limit > 0 && rows.length >= limit;
  // One sign is enough: a mark set by the service, a full page, or a total above what came. One
  // row with a total of 2 is refused.
  if (marks.some(Boolean) || isAtLimit || (total !== undefined && total > rows.length)) {
    throw new CodedError(
      'DATA_FETCH_TRUNCATED',
      t(
        '取数结果被截断（{p0}，只拿到 {p1} 行）。不能拿部分数据当全量计算：请在查询里先汇总（GROUP BY / SUM）或按条件分批取。',
        { p0: source, p1: rows.length },
      ),
    );
  }
  // Comes after the check for truncation, so that the expected bounds are compared with a count
  // that showed no sign of being partial.
  checkCount(rows.length, record(input.expectRows), source);
  const columns = [...new Set(rows.slice(0, ROWS_LOOKED_AT).flatMap((row) => Object.keys(row)))];
  const fetchedAt = new Date(now).toISOString();
  return { source, rowCount: rows.length, columns, rows, checksum: rowsChecksum(rows), fetchedAt, query };
}

function described(
  toolName: DataFetchToolName,
  input: Loose,
  answer: Loose,
): Pick<DataFetchResult, 'source' | 'query'> {
  // For a database the source is trimmed for display and log, while `query` keeps both values as
  // they were given.
  const { source, sql, provider, filters } = input;
  if (toolName === 'data.db_query') return { source: text(source).trim(), query: { source, sql } };
  const docType = text(input.docType) || text(input.doc_type);
  // The provider that was asked for goes first. When none was named, the answer's own is used, and
  // `query` then has no provider.
  return {
    source: `erp:${text(provider) || text(answer.provider)}`,
    query: { docType, ...(provider !== undefined && { provider }), filters: filters ?? {} },
  };
}

/**
 * Both bounds are inclusive, and one that isn't a number is ignored. With `min: 2`, one row fails
 * and two pass.
 */
function checkCount(count: number, { min, max }: Loose, source: string): void {
  if (typeof min === 'number' && count < min) {
    const values = { p0: count, p1: min, p2: source };
    throw new CodedError('TOO_FEW_ROWS', t('取数只拿到 {p0} 行，少于期望的至少 {p1} 行（{p2}）', values));
  }
  if (typeof max === 'number' && count > max) {
    const values = { p0: count, p1: max, p2: source };
    throw new CodedError('TOO_MANY_ROWS', t('取数拿到 {p0} 行，多于期望的最多 {p1} 行（{p2}）', values));
  }
}

/** Of columns whose few values come again and again, such as regions. */
export function keyCountsOf(rows: readonly Loose[], columns: readonly string[]): readonly KeyCount[] {
  if (rows.length < KEY_ROWS_MIN) return [];
  const taken: (readonly KeyCount[])[] = [];
  for (const column of columns) {
    // Counts the columns taken, not those looked at, so unsuitable columns in front don't use up
    // the six places.
    if (taken.length === KEY_COLUMNS_MAX) break;
    const counts = countsIn(rows, column);
    // Needs two different values, and on average two rows for each. Of 201 rows the bound is
    // 100.5: a region with 2 values is taken, an id with 201 is not.
    if (counts && counts.size >= 2 && counts.size <= rows.length / 2) {
      taken.push([...counts].map(([value, count]) => ({ column, value, rows: count })));
    }
  }
  return taken.flat();
}

/** Nothing for a column that can't be a key. */
function countsIn(rows: readonly Loose[], column: string): ReadonlyMap<string | number, number> | undefined {
  const counts = new Map<string | number, number>();
  for (const row of rows) {
    const value = row[column];
    // A single null, missing or nested cell rules out the whole column. The counts of a column
    // that is taken therefore add up to the number of rows.
    if (typeof value !== 'string' && typeof value !== 'number') return undefined;
    counts.set(value, (counts.get(value) ?? 0) + 1);
    // Stops at the 501st different value, so a long column of ids isn't collected to its end.
    if (counts.size > KEY_DISTINCT_MAX) return undefined;
  }
  return counts;
}

export interface CompactOptions {
  readonly inlineMax?: number;
  readonly sampleSize?: number;
  /** Gets the table and gives its path. */
  readonly writeFile?: (table: string) => string;
}

export function compactFetchResult(result: DataFetchResult, options: CompactOptions = {}): DataFetchResult {
  const { inlineMax = INLINE_ROWS_MAX, sampleSize = SAMPLE_ROWS, writeFile } = options;
  const { rows, columns } = result;
  // Counted before the sample is cut; afterwards the numbers would describe 20 rows instead of
  // all.
  const counts = keyCountsOf(rows, columns);
  const keys = counts.length > 0 ? { keys: counts } : {};
  // A bound below 1 works like 1, so a single row is never sampled.
  if (rows.length <= Math.max(inlineMax, 1)) return { ...result, ...keys };
  const sample = rows.slice(0, Math.max(sampleSize, 1));
  const file = fileWith(rowsToCsv(rows, columns), writeFile);
  const sampleNote = t(
    '这里只有前 {p0} 行样本，不代表全量（共 {p1} 行）。数字结论只能来自聚合查询或按键分片汇总；要明细看导出文件。',
    { p0: sample.length, p1: rows.length },
  );
  // `rowCount` and `checksum` come over from `result` and still describe all rows; only `rows`
  // shrinks. `file` is left out when no path came back.
  return { ...result, rows: sample, ...keys, sampled: true, sampleNote, ...(file && { file }) };
}

/** The step goes on without it. */
function fileWith(table: string, writeFile: CompactOptions['writeFile']): string | undefined {
  // A missing writer and one that throws end alike, with no path.
  try {
    return writeFile?.(table);
  } catch {
    return undefined;
  }
}

const rowsToCsv = (rows: readonly Loose[], columns: readonly string[]): string =>
  csvText([columns, ...rows.map((row) => columns.map((column) => csvCell(row[column])))]);

function csvCell(value: unknown): string | number {
  if (typeof value === 'string' || typeof value === 'number') return value;
  // Null and missing cells become empty ones; objects, arrays and booleans are written as JSON.
  return value === null || value === undefined ? '' : JSON.stringify(value);
}
