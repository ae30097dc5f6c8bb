/*
 * Holds the check for reading queries to tables of examples. The first two tables go through every
 * dialect and must give the same answer there; the later ones name a single dialect, because the
 * same quotes or comment signs end at different places in different databases.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isReadOnlySql, SQL_DIALECTS, type SqlDialect } from './readOnlySql.ts';

// Words that look like writes pass here for different reasons: quoted text is blanked out first,
// "replace" stands before a bracket, and "created" and "update_time" are longer words than those
// looked for.
for (const query of [
  'select 1',
  '-- the month\n-- by region\nWITH a AS (SELECT 1) SELECT * FROM a;',
  "SELECT replace(name, 'a', 'b') FROM t WHERE note = 'drop; delete' -- then delete",
  'SELECT "update", created, update_time FROM t; -- done',
  'SHOW tables',
]) {
  test(`every database may be asked ${query}`, () => {
    for (const dialect of SQL_DIALECTS) assert.equal(isReadOnlySql(query, dialect), true, dialect);
  });
}

for (const query of [
  '',
  '/* first */ select 1',
  'update t set a = 1',
  'SELECT 1; DROP TABLE t',
  'WITH d AS (DELETE FROM t RETURNING *) SELECT * FROM d',
  'EXPLAIN ANALYZE DELETE FROM t',
  "SELECT * INTO OUTFILE '/tmp/x' FROM t",
  'selected',
]) {
  test(`no database is asked ${query || 'nothing'}`, () => {
    for (const dialect of SQL_DIALECTS) assert.equal(isReadOnlySql(query, dialect), false, dialect);
  });
}

// Each query would look harmless if its quotes or comments were read by the wrong rules. In MySQL,
// two backslashes in quotes are one escaped backslash, so the next quote closes the text and DROP
// stands in the open.
for (const [dialect, query] of [
  ['mysql', "SELECT 1 /*!50000 INTO OUTFILE '/tmp/x' */"],
  ['mysql', "SELECT '\\\\'; DROP TABLE t -- '"],
  ['mysql', 'SELECT 5--1; DROP TABLE t'],
  ['mysql', "SELECT 1 --\x01'\n INTO OUTFILE '/tmp/x' -- '"],
  ['mysql', "SELECT 1 --\u00a0 INTO OUTFILE '/tmp/x'"],
  ['postgresql', "SELECT '\\'; DROP TABLE t; --'"],
  ['postgresql', "SELECT $$ ' $$; DROP TABLE t; --'"],
  ['postgresql', "SELECT 1 /* /* */ ' */; DROP TABLE t; --'"],
  ['sqlite', "SELECT [']; DROP TABLE t; --']"],
  ['oracle', "SELECT q'[ ' ]', 1 FROM dual; DROP TABLE t --'"],
  ['oracle', "SELECT nq'!a'!' FROM t; DROP TABLE t"],
  ['oracle', "WITH FUNCTION f(a CHAR := q'😀a😀') RETURN INT IS BEGIN DELETE FROM t; RETURN 1; END; SELECT f FROM t"],
  ['oracle', "SELECT utl_http.request('http://x.example') FROM dual"],
] as const satisfies readonly (readonly [SqlDialect, string])[]) {
  test(`quotes hide nothing from ${dialect}: ${query}`, () => assert.equal(isReadOnlySql(query, dialect), false));
}

// These names are looked for in the raw query, before quotes are blanked out, so a quoted
// "dblink_exec" is still found.
test('functions of PostgreSQL that act beyond the transaction are refused, whatever their name stands in', () => {
  for (const query of [
    "SELECT lo_export(1, '/tmp/x')",
    `SELECT * FROM "dblink_exec"('', 'DROP TABLE t')`,
    `SELECT U&"lo\\005fexport"(1, '/tmp/x')`,
    "SELECT query_to_xml('SELECT ' || f, true, true, '') FROM t",
    'SELECT pg_terminate_backend(pid) FROM pg_stat_activity',
  ]) {
    assert.equal(isReadOnlySql(query, 'postgresql'), false, query);
  }
});
