// The browser in a runtime: which one its driver needs, and whether that is all there.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isWindowsKey } from './archivePaths.ts';
import { agentFolder } from './fingerprint.ts';
import { BROWSER_ON_DEMAND } from './release.ts';

/** Where the driver keeps each browser that it needs; nothing when one is unknown to it. */
export function browserFolders(driver: string, browsers: string): readonly string[] | undefined {
  // Throws when the driver's list is missing or isn't JSON, which is different from the undefined
  // given for a browser without a revision. Callers that only want a yes or no have to catch it.
  const { browsers: listed } = record(JSON.parse(readFileSync(join(driver, 'package', 'browsers.json'), 'utf8')));
  const folders = ['chromium', 'chromium-headless-shell'].map((name) => {
    const revision = text(record(list(listed).find((one) => record(one).name === name)).revision);
    // With revision 1200, chromium-headless-shell becomes chromium_headless_shell-1200: hyphens of
    // the name turn into underscores, and the one before the revision stays. An empty revision is
    // passed on as it is, so that the check below gives up the whole list rather than half of it.
    return revision && join(browsers, `${name.replaceAll('-', '_')}-${revision}`);
  });
  return folders.every(Boolean) ? folders : undefined;
}

/**
 * A folder alone proves nothing, as a download that broke off leaves one behind; the mark inside
 * has to be there for the browser and the headless shell alike. Unknown revisions count as not
 * installed.
 */
export const browsersInstalled = (driver: string, browsers: string): boolean =>
  browserFolders(driver, browsers)?.every((folder) => existsSync(join(folder, 'INSTALLATION_COMPLETE'))) ?? false;

export const hasBrowser = ({ browserMode, reports }: Loose) =>
  text(browserMode) !== '' || record(reports).browser !== undefined || record(reports).optionalBrowser !== undefined;

/** `run` starts a program. */
export async function checkBrowser(
  directory: string,
  platform: string,
  { browserMode }: Loose,
  run: (program: string, args: readonly string[]) => Promise<unknown>,
): Promise<void> {
  const agent = join(directory, agentFolder(platform));
  const isWindows = isWindowsKey(platform);
  const driver = isWindows
    ? join(agent, '_internal', 'playwright', 'driver')
    : join(agent, 'quorvane.app', 'Contents', 'Resources', 'playwright', 'driver');
  // Looks only for existence below vendor, and the error names the path from there.
  const there = (...names: readonly string[]) => {
    const path = join(directory, 'vendor', ...names);
    if (!existsSync(path)) throw new Error(t('运行时文件缺失或不完整：{path}', { path: names.join('/') }));
  };
  // Without a browser to look for, the driver itself is started: a failing run rejects the whole
  // check. Then the agent's hook for fetching browsers later must be there.
  if (isWindows && browserMode === BROWSER_ON_DEMAND) {
    await run(join(driver, 'node.exe'), [join(driver, 'package', 'cli.js'), '--version']);
    const hook = ['playwright', '_impl', '_quorvane_on_demand.py'];
    there('quorvane-agent', 'dist', platform, '_internal', ...hook);
  } else {
    const browsers = join(directory, 'vendor', 'quorvane-agent', 'ms-playwright');
    // Asking for existence first keeps readdirSync from throwing. The headless shell's folder
    // begins with chromium_ and so can't pass for the browser here.
    const hasChromium = existsSync(browsers) && readdirSync(browsers).some((name) => name.startsWith('chromium-'));
    if (!hasChromium || !browsersInstalled(driver, browsers)) throw new Error(t('运行时缺少 Chromium 浏览器'));
  }
  there('whisper-models');
  there('agent-browser');
}
