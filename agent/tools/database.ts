// Questions to the company's databases. What is not the company's own model gets personal data masked.

import { type Loose, text } from '../../src/base/loose.ts';
import type { SqlDialect } from '../../src/base/readOnlySql.ts';
import { ENVIRONMENT } from '../contract.ts';
import { databaseIn, isOutsideModel, knownDatabases, openGranted } from '../data/access.ts';
import { halfCovered, isMaskingOn, maskText, termsIn } from '../data/masking.ts';
import { queryDatabase } from '../data/query.ts';
import { fields, type Tool } from './tool.ts';

const MOST_ROWS = 200;

/**
 * Used when a database is named without a query. Each dialect has its own catalogue, but all give
 * one row per table with the columns "table" and "columns". The quotes keep these names in lower
 * case in Oracle, too.
 */
const tablesOf: Readonly<Record<SqlDialect, string>> = {
  sqlite: `SELECT t.name AS "table", group_concat(c.name || ' ' || c.type, ', ') AS "columns"
    FROM sqlite_master t, pragma_table_info(t.name) c WHERE t.type IN ('table', 'view') GROUP BY t.name`,
  postgresql: `SELECT table_schema || '.' || table_name AS "table",
    string_agg(column_name || ' ' || data_type, ', ' ORDER BY ordinal_position) AS "columns"
    FROM information_schema.columns WHERE table_schema NOT IN ('pg_catalog', 'information_schema') GROUP BY 1 ORDER BY 1`,
  mysql: `SELECT table_name AS "table", group_concat(column_name, ' ', data_type ORDER BY ordinal_position) AS "columns"
    FROM information_schema.columns WHERE table_schema = database() GROUP BY table_name`,
  oracle: `SELECT table_name AS "table", LISTAGG(column_name || ' ' || data_type, ', ' ON OVERFLOW TRUNCATE)
    WITHIN GROUP (ORDER BY column_id) AS "columns" FROM user_tab_columns GROUP BY table_name ORDER BY table_name`,
};

export const databaseTool: Tool<'db_query'> = {
  name: 'db_query',
  description:
    "Reads one of the company's databases with a single SELECT. Without a query it lists the tables, without a database the databases. For figures over many rows aggregate in the query: only the first rows are shown.",
  parameters: fields({
    'source?': ['string', 'Name of the database'],
    'sql?': ['string', 'The query, in the SQL of that database'],
  }),
  // Works in three steps, by what the input holds: no database gives the names, a database alone
  // its tables, and both the rows of the query.
  async run(input, { companyData, signal }) {
    if (!companyData) throw new Error('There are no company databases here.');
    const { config, home, model, variables } = companyData;
    const name = databaseIn(input);
    if (name === '') return `Databases: ${[...knownDatabases(companyData).keys()].join(', ') || 'none'}`;
    const database = openGranted(companyData, name);
    // Depends on both the database and the model in use, so it is asked anew for each call.
    const isOutside = isOutsideModel(companyData, name, model);
    const options = {
      home,
      mostRows: MOST_ROWS,
      allowsLoopback: variables[ENVIRONMENT.allowsLocalDatabases] === '1',
      signal,
    };
    // An empty query falls back to the list of tables. That list runs through the same path, so
    // the row limit and the masking apply to it as well.
    const { rows, total } = await queryDatabase(database, text(input.sql) || tablesOf[database.type], options);
    // One reason is enough: an outside model gets masked rows even where the config has masking
    // off.
    const shown = isOutside || isMaskingOn(config) ? maskedRows(rows, termsIn(config)) : rows;
    // The first line gives the full count, the last one says when rows are left out. With 200 rows
    // of 5,000 it reads "Only the first 200 of 5000 rows".
    return [
      `${total} rows from ${name} (${database.type})`,
      ...shown.map((row) => JSON.stringify(row)),
      ...(total > rows.length ? [`[Only the first ${rows.length} of ${total} rows. Aggregate to count or sum.]`] : []),
    ].join('\n');
  },
};

/** Some keep phone numbers as numbers. */
function maskedCell(value: unknown, terms: readonly string[]): unknown {
  // Null, booleans and other values that are neither text nor number pass as they are.
  if (typeof value !== 'string' && typeof value !== 'number') return value;
  const masked = maskText(String(value), terms, halfCovered);
  // Where nothing was masked the original value is returned, not its text: 42 stays the number 42
  // in the JSON and doesn't become "42".
  return masked === String(value) ? value : masked;
}

const maskedRows = (rows: readonly Loose[], terms: readonly string[]): readonly Loose[] =>
  rows.map((row) =>
    Object.fromEntries(Object.entries(row).map(([column, value]) => [column, maskedCell(value, terms)])),
  );
