/*
 * Sets up a home whose documents folder can't be reached and opens the work folders there. Work
 * must then go to a folder directly in the home, and the user must be warned exactly once.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import type { Desktop } from '../desktop.ts';
import { openWorkFolders } from './workFolders.ts';

// Windows asks its registry where the documents are.
test('people learn that work goes elsewhere while their documents are away', {
  skip: process.platform === 'win32',
}, () => {
  // A fresh folder for each run, so nothing left by an earlier run can change the outcome.
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  // A link to a place that doesn't exist: the name `Documents` is there, but following it fails,
  // as with a drive that isn't mounted.
  symlinkSync('/volumes/unmounted', join(home, 'Documents'));
  // On systems other than Windows, Node takes the home folder from `HOME`, so this has to be set
  // before the folders are opened.
  process.env.HOME = home;
  const warnings: string[] = [];
  const log = { warn: (_source: string, message: string) => warnings.push(message) };
  const desktop = { log } as unknown as Desktop;
  const folders = openWorkFolders({ desktop, scope: new AccountScope(join(home, 'data')) });
  assert.equal(folders.workDir(), join(home, 'Quorvane'));
  // Counted after `workDir()` was asked, so opening and asking together may give one warning, not
  // one each.
  assert.equal(warnings.length, 1);
});
