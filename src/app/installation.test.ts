/*
 * Checks that the brand's folder name ends the data path unless QUORVANE_USER_DATA_DIR replaces
 * the whole path.
 */
import assert from 'node:assert/strict';
import { basename } from 'node:path';
import { afterEach, test } from 'node:test';
import { findInstallation } from './installation.ts';

const { QUORVANE_USER_DATA_DIR: chosen } = process.env;

afterEach(() => {
  // Assigning undefined would store the text 'undefined', so a variable that was unset has to be
  // deleted.
  if (chosen === undefined) delete process.env.QUORVANE_USER_DATA_DIR;
  else process.env.QUORVANE_USER_DATA_DIR = chosen;
});

test('brands keep their data apart, unless somebody chose the folder', () => {
  delete process.env.QUORVANE_USER_DATA_DIR;
  assert.equal(basename(findInstallation('acme').userDataDir), 'acme');
  process.env.QUORVANE_USER_DATA_DIR = '/chosen';
  assert.equal(findInstallation('acme').userDataDir, '/chosen');
});
