/*
 * Checks how the separate browser is installed, without a download or a real driver. Each test
 * builds a throwaway runtime and an empty cache, and hands in a run function that notes the
 * environment it gets and writes the files an installation would leave. The assertions then
 * compare what ensure gives with those files, and the noted environments with the number of starts
 * expected.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import type { Environment } from '../../../base/processes/environment.ts';
import { OptionalBrowserRuntime } from './browserRuntime.ts';
import { BROWSER_ON_DEMAND } from './release.ts';

function write(path: string, content = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/**
 * The environment is empty unless a test gives one, so that variables of the computer running the
 * tests can't change the outcome. With isWhole false the headless shell never gets its mark, as
 * after an installation that ended halfway.
 */
function open(env: Environment = {}, isWhole = true) {
  const folder = mkdtempSync(join(tmpdir(), 'browser-'));
  const [resources, cache] = [join(folder, 'runtime'), join(folder, 'browsers')];
  const driver = join(resources, 'vendor/quorvane-agent/dist/win32-x64/_internal/playwright/driver');
  const browsers = ['chromium', 'chromium-headless-shell'].map((name) => ({ name, revision: '1200' }));
  write(join(driver, 'package', 'browsers.json'), JSON.stringify({ browsers }));
  write(join(resources, 'runtime-release.json'), JSON.stringify({ browserMode: BROWSER_ON_DEMAND }));
  const started: Environment[] = [];
  const browser = new OptionalBrowserRuntime({
    ...{ resources, cache, env },
    run: async (_program, _args, options) => {
      started.push(options.env);
      write(join(cache, 'chromium-1200', 'chrome-win64', 'chrome.exe'));
      write(join(cache, 'chromium-1200', 'INSTALLATION_COMPLETE'));
      if (isWhole) write(join(cache, 'chromium_headless_shell-1200', 'INSTALLATION_COMPLETE'));
    },
  });
  return { browser, cache, resources, started };
}

test('the browser is installed once, from the official source, whoever asks', async () => {
  const { browser, cache, resources, started } = open({
    PLAYWRIGHT_DOWNLOAD_HOST: 'https://mirror.example',
    KEPT: '1',
  });
  assert.equal(OptionalBrowserRuntime.enabled(resources), true);
  assert.equal(browser.ready(), undefined);
  const program = join(cache, 'chromium-1200', 'chrome-win64', 'chrome.exe');
  // Two calls made before the first has ended must share one installation; the call after them
  // finds the program through ready. The single entry in started proves both.
  assert.deepEqual(await Promise.all([browser.ensure(), browser.ensure()]), [program, program]);
  assert.equal(await browser.ensure(), program);
  // The mirror's address is gone, while variables that have nothing to do with the download pass
  // through.
  assert.deepEqual(started, [{ KEPT: '1', PLAYWRIGHT_BROWSERS_PATH: cache, PLAYWRIGHT_SKIP_BROWSER_GC: '1' }]);
});

test('nothing is installed where that is forbidden, and half a browser is none', async () => {
  const forbidden = open({ QUORVANE_OFFLINE: '1' });
  await assert.rejects(forbidden.browser.ensure());
  assert.deepEqual(forbidden.started, []);
  // Here the program starts and ends without an error, yet ensure rejects, since ready still finds
  // one mark missing.
  await assert.rejects(open({}, false).browser.ensure());
});
