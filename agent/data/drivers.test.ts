/*
 * Checks how a missing database driver is installed with pip into the agent's home and then used
 * for a query, without a network or a real Oracle server. A small Python module plays the driver;
 * it is packed as a wheel into a local folder, the one place where pip may look. The other tests
 * cover which Python is accepted and what is reported when the chosen one is gone.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { findOnPath } from '../../src/base/programOnPath.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { driverStatus, ensureDrivers, probePython } from './drivers.ts';
import { queryDatabase } from './query.ts';

/** A server that answers with what it was told, as its driver would hand it over. */
const PLAYED_DRIVER = `
import decimal
class defaults: pass
told = []
class Cursor:
    description = [("PLACE",), ("TOLD",), ("AMOUNT",), ("AMOUNT",), ("PHOTO",)]
    def execute(self, sql): told.append(sql)
    def __iter__(self):
        yield (place["service_name"], "; ".join(told), decimal.Decimal("12.50"), decimal.Decimal("12345678901234567890"), b"abc")
        yield ("次行", None, None, None, None)
class Connection:
    def cursor(self): return Cursor()
def connect(**given):
    global place
    place = given
    if given["password"] != "right": raise RuntimeError("ORA-01017: invalid username/password")
    return Connection()
`;

/**
 * Builds the smallest wheel that pip will take: a zip with the module from standard input and its
 * metadata. The doubled backslashes leave `\n` for Python to interpret; single ones would break
 * its string literals.
 */
const PACKED = `
import sys, zipfile
with zipfile.ZipFile(sys.argv[1], "w") as wheel:
    wheel.writestr("oracledb.py", sys.stdin.read())
    wheel.writestr("oracledb-2.0.dist-info/METADATA", "Metadata-Version: 2.1\\nName: oracledb\\nVersion: 2.0\\n")
    wheel.writestr("oracledb-2.0.dist-info/WHEEL", "Wheel-Version: 1.0\\nRoot-Is-Purelib: true\\nTag: py3-none-any\\n")
    wheel.writestr("oracledb-2.0.dist-info/RECORD", "")
`;

/**
 * Without a Python on the path, the tests that need one are skipped.
 */
const python = findOnPath('python3');
const drivers = (home: string) =>
  Object.fromEntries(
    (driverStatus(home).drivers as { db_type: string; installed: boolean }[]).map((one) => [
      one.db_type,
      one.installed,
    ]),
  );

test('a driver is installed when it is wanted, and the database answers', { skip: !python }, async (context) => {
  const [home, packages] = [emptyFolder(), emptyFolder()];
  // One row at most, while the played driver yields two, so that `rows` and `total` have to
  // differ.
  const options = { home, mostRows: 1, allowsLoopback: true, signal: new AbortController().signal };
  const database = { name: 'erp', type: 'oracle', host: 'db.example', database: 'ORCL' } as const;
  const ask = (password: string) => queryDatabase({ ...database, password }, 'SELECT 1 FROM dual;\n', options);
  // pip reads these variables from the environment, which the whole process shares, so they are
  // removed afterwards even when the test fails.
  process.env.PIP_NO_INDEX = '1';
  process.env.PIP_FIND_LINKS = packages;
  context.after(() => {
    delete process.env.PIP_NO_INDEX;
    delete process.env.PIP_FIND_LINKS;
  });

  assert.deepEqual(drivers(home), { postgresql: true, mysql: true, sqlite: true, oracle: false });
  await assert.rejects(ask('right'), /not installed yet/);
  // The package folder is still empty, so Oracle fails; `abacus` is no known type, and MySQL needs
  // no installation. The results keep the order of the request.
  const failed = await ensureDrivers(home, { types: ['oracle', 'abacus', 'mysql'] });
  assert.deepEqual(
    (failed.results as { status: string }[]).map(({ status }) => status),
    ['failed', 'failed', 'installed'],
  );
  // A failed installation leaves nothing behind that could later pass for a driver.
  assert.deepEqual(readdirSync(join(home, 'db-drivers')), []);

  execFileSync(String(python), ['-c', PACKED, join(packages, 'oracledb-2.0-py3-none-any.whl')], {
    input: PLAYED_DRIVER,
  });
  assert.deepEqual(await ensureDrivers(home, { types: ['oracle'] }), {
    results: [{ db_type: 'oracle', status: 'installed' }],
  });
  assert.equal(drivers(home).oracle, true);
  const { rows, total } = await ask('right');
  assert.equal(total, 2);
  const TOLD = 'SET TRANSACTION READ ONLY; SELECT 1 FROM dual';
  // The played driver echoes what reached it: the database name as service name, and a read-only
  // transaction before the query, whose closing semicolon is gone. 12.50 becomes a number, but
  // twenty digits exceed the fifteen that stay exact, so that amount remains text.
  assert.deepEqual(rows, [{ PLACE: 'ORCL', TOLD, AMOUNT: 12.5, AMOUNT_2: '12345678901234567890', PHOTO: '[3 bytes]' }]);
  await assert.rejects(ask('wrong'), /ORA-01017/);
});

test('only a Python with pip installs drivers', { skip: !python }, async () => {
  const folder = emptyFolder();
  const bare = join(folder, 'python');
  // Answers `--version` and exits with an error on anything else, so it looks like Python until
  // pip is asked for.
  writeFileSync(bare, '#!/bin/sh\n[ "$1" = --version ] && echo Python 3.12.0\n', { mode: 0o755 });
  assert.equal((await probePython({ path: python })).ok, true);
  assert.deepEqual(await probePython({ path: bare }), { ok: false, error: 'no_pip' });
  assert.deepEqual(await probePython({ path: join(folder, 'none') }), { ok: false, error: 'probe_failed' });
});

// The path from `.env` must not be quietly replaced by another Python; the result says
// `no_python`. No real Python is needed, so this test isn't skipped.
test('a chosen Python that has gone is named as what is missing', async () => {
  const home = emptyFolder();
  writeFileSync(join(home, '.env'), 'QUORVANE_PIP_PYTHON=/gone/python\n');
  assert.match(JSON.stringify(await ensureDrivers(home, { types: ['oracle'] })), /"no_python"/);
});
