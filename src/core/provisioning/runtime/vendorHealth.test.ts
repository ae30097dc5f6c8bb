/*
 * Builds a small runtime in a new temporary folder, damages it where the test needs that, and
 * compares what the health check says of it. `vendor` makes the folder and `states` flattens a
 * report to one object, `allOk` beside a status by component id, so that a test names just the
 * parts it is about. The test of the database needs no folder, since it hands in an opener that
 * throws.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { PLATFORM, writeSmallRuntime } from './testing/smallRuntime.ts';
import { checkSqlite, formatVendorHealthReport, runVendorHealthCheck } from './vendorHealth.ts';

const name = `quorvane-agent/dist/${PLATFORM}/quorvane-yelvo-api/quorvane-yelvo-api`;

/**
 * Empty files are enough, since the check looks only whether a path exists.
 */
function vendor(): string {
  const files = { 'vendor/quorvane-agent/quorvane': '', [`vendor/${name}`]: '' };
  return join(writeSmallRuntime(mkdtempSync(join(tmpdir(), 'vendor-')), { version: '1', files }), 'vendor');
}

const states = (vendorRoot: string, more = {}) => {
  const { allOk, components } = runVendorHealthCheck({ vendorRoot, packaged: true, ...more });
  return { allOk, ...Object.fromEntries(components.map(({ id, status }) => [id, status])) };
};

test('a whole runtime is all right where the other engine is left out, and says what it can’t do', () => {
  const vendorRoot = vendor();
  const excludedEngines = ['ruzurida'];
  assert.equal(states(vendorRoot, { excludedEngines }).allOk, true);
  // The folder holds no claude launcher, so without the exclusion this one component turns `allOk`
  // false.
  assert.partialDeepStrictEqual(states(vendorRoot), { allOk: false, ruzurida_cli: 'missing' });
  const runtimeIssues = [{ check: 'ocr', label: 'OCR', error: 'missing' }];
  const found = states(vendorRoot, { excludedEngines, runtimeIssues });
  assert.partialDeepStrictEqual(found, { allOk: false, 'runtime-ocr': 'mismatch' });
});

test('in development nobody misses a Node that only the other engine would run on', () => {
  const vendorRoot = vendor();
  rmSync(join(vendorRoot, 'node'), { recursive: true });
  const left = { packaged: false, excludedEngines: ['ruzurida'] };
  assert.partialDeepStrictEqual(states(vendorRoot, left), { allOk: true, vendor_node: 'ok' });
  // The same folder, but the edition now has the other engine, so its Node is missed.
  assert.partialDeepStrictEqual(states(vendorRoot, { packaged: false }), { vendor_node: 'missing' });
});

test('a missing launcher is named, with what people miss', () => {
  const vendorRoot = vendor();
  const launcher = join(vendorRoot, 'quorvane-agent', 'quorvane');
  rmSync(launcher);
  const report = runVendorHealthCheck({ vendorRoot, packaged: true });
  const [agent] = report.components;
  assert.equal(agent?.status, 'missing');
  assert.ok(agent?.detail?.includes(launcher));
  assert.ok(formatVendorHealthReport(report).includes(agent?.impacts?.join('、') ?? ''));
});

test('a database that can’t be opened costs no report', () => {
  // Takes the place of the real opener; the error has to end up in `detail` and not leave the
  // function.
  const { detail, status } = checkSqlite(() => {
    throw new Error('no such module');
  });
  assert.equal(status, 'mismatch');
  assert.match(detail ?? '', /no such module/);
});
