/*
 * Verifies small runtimes in temporary folders and counts how often their programs had to be
 * tried. `open` puts a substitute in the place of the program checks and gives out `verify` for
 * its folder. What one call learns reaches the next through the record in that folder, so the
 * order of calls within a test matters: the first settles the fingerprint, the later ones are
 * compared with it. The last tests call the program checks and the live checks directly.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { runtimeEntrypoints } from './fingerprint.ts';
import { type LiveCheck, runLiveChecks } from './liveChecks.ts';
import { verifyCdnRuntime } from './programChecks.ts';
import { PLATFORM, writeSmallRuntime } from './testing/smallRuntime.ts';
import { type RuntimeIssue, verifyRuntime } from './verification.ts';

/**
 * Never aborted, so all tests can share it.
 */
const { signal } = new AbortController();
const ocr: RuntimeIssue = { check: 'ocr', label: 'OCR', error: 'missing' };

/** Counts how often the programs were tried. */
function open(issues: readonly RuntimeIssue[] = [], release?: object) {
  const directory = writeSmallRuntime(mkdtempSync(join(tmpdir(), 'runtime-')), {
    version: '1.0.0',
    ...(release && { release }),
  });
  let tried = 0;
  // The defaults are those of a later start: the same version, and files that don't come straight
  // from an archive.
  const verify = (appVersion = '1.0.0', archiveVerified = false) =>
    verifyRuntime(directory, {
      ...{ signal, platform: PLATFORM, appVersion, archiveVerified },
      tryPrograms: async () => {
        tried += 1;
        // Changes the fingerprint during the first try. The record must hold the one taken
        // afterwards, or the next `verify` would see a difference and try again.
        writeFileSync(join(directory, 'vendor', 'left-behind'), '');
        return issues;
      },
    });
  return { directory, verify, tried: () => tried };
}

test('a runtime is tried once, and again when a file of it changes', async () => {
  const { directory, tried, verify } = open();
  await verify();
  // A new version alone is no reason to try again, as no issue is known that it might mend.
  await verify('2.0.0');
  assert.equal(tried(), 1);
  // Python's caches and `installed.json` don't count as a change, so `tried` stays at 1; the
  // ordinary file `more` below does count.
  mkdirSync(join(directory, 'vendor', '__pycache__'));
  writeFileSync(join(directory, 'vendor', '__pycache__', 'x'), '');
  writeFileSync(join(directory, 'vendor', 'y.pyc'), '');
  writeFileSync(join(directory, 'installed.json'), '{}');
  await verify();
  assert.equal(tried(), 1);
  writeFileSync(join(directory, 'vendor', 'more'), '');
  await verify();
  assert.equal(tried(), 2);
});

// The zeros are four bytes, as many as `code` has, so the size alone wouldn't give the damage
// away.
for (const [what, damage] of [
  ['is missing', (path: string) => rmSync(path)],
  ['was overwritten with as many zeros', (path: string) => writeFileSync(path, Buffer.alloc(4))],
  ['is a folder now', (path: string) => [rmSync(path), mkdirSync(path)]],
] as const) {
  test(`a runtime isn’t sound when a file ${what}, though its programs work`, async () => {
    const { directory, verify } = open();
    const path = join(directory, 'vendor', 'seldom-needed');
    writeFileSync(path, 'code');
    // With `archiveVerified` the contents are noted as they are now; the later calls compare with
    // that note.
    await verify('1.0.0', true);
    damage(path);
    await assert.rejects(verify(), /vendor\/seldom-needed/);
    // Asked twice, because a refusal must not leave a record that the next start would accept.
    await assert.rejects(verify(), /vendor\/seldom-needed/);
  });
}

test('what didn’t work is told again, and tried again by the next version of the application', async () => {
  const { tried, verify } = open([ocr]);
  assert.deepEqual((await verify()).issues, [ocr]);
  assert.deepEqual((await verify()).issues, [ocr]);
  assert.equal(tried(), 1);
  // A known issue together with another version makes the record insufficient, though no file has
  // changed.
  await verify('2.0.0');
  assert.equal(tried(), 2);
});

test('what the build has tried counts only for files that came straight from its archive', async () => {
  // One list serves three reports: `passed` wants its own names to be in it and doesn't mind more.
  const checks = [
    ...['docx_roundtrip', 'xlsx_roundtrip', 'pptx_roundtrip', 'pdf_native_render', 'sdk_offline_clients'],
    ...['image_decode', 'ocr_tool_zh_en', 'cairo_svg_render', 'browser_launch', 'click', 'unicode', 'javascript'],
    ...['screenshot', 'pdf_export'],
  ];
  const done = { ok: true, checks };
  const programs = { node: '24', uv: '1', ffmpeg: '8', ffprobe: '8', yelvoApi: { ok: true }, optionalBrowser: '1' };
  const release = { reports: { python: done, frozen: done, browser: done, ...programs } };
  const fresh = open([], release);
  await fresh.verify('1.0.0', true);
  assert.equal(fresh.tried(), 0);
  const found = open([], release);
  // The same release record, but without `archiveVerified` it isn't enough, and the programs are
  // tried.
  await found.verify();
  assert.equal(found.tried(), 1);
});

test('a damaged record makes no runtime sound', async () => {
  const { directory, tried, verify } = open();
  await verify();
  const file = join(directory, 'verification.json');
  // Twenty characters end in the middle of a key, so the record can't be parsed and counts for
  // nothing.
  writeFileSync(file, readFileSync(file, 'utf8').slice(0, 20));
  await verify();
  assert.equal(tried(), 2);
});

test('programs are tried in an empty folder: Python would load modules from any other', async () => {
  const { directory } = open();
  const python = join(directory, runtimeEntrypoints(PLATFORM).at(-1) ?? '');
  // Takes the place of the last entrypoint and lists its working folder, hidden files too. The
  // list goes beside the script and so doesn't show up in itself.
  writeFileSync(python, '#!/bin/sh\nls -A > "$0.found"\n');
  chmodSync(python, 0o755);
  // The other programs are empty.
  await assert.rejects(verifyCdnRuntime(directory, { signal, platform: PLATFORM, log: silentLog }));
  assert.equal(readFileSync(`${python}.found`, 'utf8'), '');
});

const check = (name: string, optional: boolean, error?: string): LiveCheck => ({
  ...{ check: name, label: `${name} · 1/2`, optional },
  // Fails as a child process does, with the useful text in `stderr` and only `exit 1` as the
  // message.
  execute: async () => {
    if (error) throw Object.assign(new Error('exit 1'), { stderr: error });
  },
});

test('only what has to work fails a runtime; the agent says itself what it can do without', async () => {
  const options = { signal, log: silentLog };
  // `smoke` isn't optional, yet its error is one that is known to concern SVG alone, so it becomes
  // the issue `svg_render` and the runtime passes.
  const issues = await runLiveChecks(
    [check('node', false), check('browser', true, 'no browser'), check('smoke', false, 'Cairo SVG render failed')],
    options,
  );
  assert.deepEqual(issues.map(({ check, error }) => [check, error]).sort(), [
    ['browser', 'no browser'],
    ['svg_render', 'Cairo SVG render failed'],
  ]);
  // The counter ` · 1/2` is for progress and is gone from the label of an issue.
  assert.equal(issues.find(({ check }) => check === 'browser')?.label, 'browser');
  await assert.rejects(runLiveChecks([check('node', false, 'Segmentation fault')], options));
});
