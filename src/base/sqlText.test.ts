/*
 * Checks that values filled into SQL stay values. One test runs the filled queries on an in-memory
 * SQLite database and counts the rows; the others look only at what `fillSql` and `sqlLiteral`
 * return or throw.
 */
import assert from 'node:assert/strict';
import { DatabaseSync } from 'node:sqlite';
import { test } from 'node:test';
import { fillSql, sqlLiteral } from './sqlText.ts';

const injection = "x' OR '1'='1";

test('a value finds only the row that bears it', () => {
  const database = new DatabaseSync(':memory:');
  database.exec('CREATE TABLE orders (customer TEXT, total REAL)');
  const add = database.prepare('INSERT INTO orders VALUES (?, ?)');
  // The text with `OR` is stored as a customer too: escaped, it finds its own row; pasted in as it
  // is, it would find all three.
  for (const customer of ["O'Hara", '王五', injection]) add.run(customer, 10);
  const found = (query: string) => database.prepare(query).all().length;
  for (const customer of ["O'Hara", '王五', injection]) {
    const query = fillSql(
      "SELECT * FROM ${table} /* it's */ WHERE customer = '${customer}' AND total > ${total}",
      (name) => {
        return { table: 'main.orders', customer, total: '9.5' }[name];
      },
    );
    assert.equal(found(query), 1, query);
    assert.equal(found(`SELECT * FROM orders WHERE customer = ${sqlLiteral(customer)}`), 1);
  }
});

// In the last two rows the placeholder lies within what `pieces` takes for a quoted text, where
// the value would pass. The backslash or the nested comment makes the quotes unclear, so only
// numbers and names are let in.
for (const [where, query, value] of [
  ['outside of quotes', 'SELECT * FROM a WHERE b = ${v}', '1 OR 1=1'],
  ['behind an apostrophe in a comment', "SELECT 1 -- it's\n WHERE b = ${v} -- '", '1 OR 1=1'],
  ['in a quoted name', 'SELECT "${v}" FROM a', 'a" FROM secrets --'],
  ['with a backslash', "SELECT '${v}'", "\\' OR 1=1 -- "],
  ['where quotes are unclear', "SELECT '\\' || '${v}'", injection],
  ['behind comments in comments', "SELECT 1 /* /* */ ' */ WHERE b = ${v} -- '", '1 OR 1=1'],
]) {
  test(`refuses a value that would change the query ${where}`, () => {
    assert.throws(() => fillSql(query ?? '', () => value), { code: 'UNSAFE_SQL_VALUE' });
  });
}

test('an unknown name stays, and what has no safe quotes has no literal', () => {
  assert.equal(
    fillSql("SELECT '${a}', ${b}", () => undefined),
    "SELECT '${a}', ${b}",
  );
  assert.deepEqual([sqlLiteral(-1.5), sqlLiteral('a\\'), sqlLiteral(Number.NaN)], ['-1.5', undefined, undefined]);
});
