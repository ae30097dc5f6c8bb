// What a runtime is tried with: its programs are run, away from the user's own agent.

import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { ENVIRONMENT, NO_TEXT_RECOGNITION, SMOKE_COMMAND } from '../../../../agent/contract.ts';
import { spawnWithWinCmdCompat } from '../../../base/childProcess.ts';
import type { Log } from '../../../base/log/log.ts';
import { jsonIn, record, text } from '../../../base/loose.ts';
import { armParentWatchdog } from '../../../base/processes/managed.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { endTree } from '../../../base/processes/tree.ts';
import { t } from '../../../base/texts/translate.ts';
import { resolveAgentLaunch } from '../../engines/launch/forms.ts';
import { waitForHealth } from '../../runtime/askService.ts';
import { findFreePort } from '../../runtime/freePort.ts';
import { resolveSpawnTarget } from '../../runtime/launchTarget.ts';
import { isWindowsKey } from './archivePaths.ts';
import { checkBrowser, hasBrowser } from './browserFiles.ts';
import { runtimeEntrypoints } from './fingerprint.ts';
import { type LiveCheck, type LiveCheckOptions, runLiveChecks } from './liveChecks.ts';
import { passed, readRelease, SMOKE_CHECKS } from './release.ts';
import type { RuntimeIssue } from './verification.ts';

const PROGRAM_MS = 120_000;
const SERVICE_MS = 60_000;
const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
/**
 * Resolves with the output and rejects on a non-zero exit, a timeout or too much output; the error
 * carries `stderr`, which the checks read.
 */
const run = promisify(execFile);

/** Gives what doesn't work; fails when the runtime can't be used. */
export async function verifyCdnRuntime(directory: string, options: LiveCheckOptions): Promise<readonly RuntimeIssue[]> {
  // A home of its own for each verification, so the programs tried don't touch the user's data.
  const home = mkdtempSync(join(tmpdir(), 'quorvane-check-'));
  try {
    // The await matters: without it the home would be deleted while the checks still run in it.
    return await runLiveChecks(checksFor(directory, home, options), options);
  } finally {
    await rm(home, { recursive: true, force: true, maxRetries: 3 }).catch(() => {}); // the system clears it away
  }
}

/** What a release doesn't claim to have is not looked for. */
function checksFor(directory: string, home: string, { signal, platform, log }: LiveCheckOptions): LiveCheck[] {
  const release = readRelease(directory);
  const reports = record(release.reports);
  // Taken by position; the first entry point isn't needed here. A change of order in
  // runtimeEntrypoints would run the wrong programs.
  const [, node = '', agent = '', python = ''] = runtimeEntrypoints(platform).map((path) => join(directory, path));
  // From the program up to its installation: one step on Windows, where `p/python.exe` gives `p`,
  // and two elsewhere, where `p/bin/python3` gives `p`.
  const pythonHome = join(python, isWindowsKey(platform) ? '..' : '../..');
  const env = { ...process.env, [ENVIRONMENT.home]: home };
  const limits = { timeout: PROGRAM_MS, maxBuffer: MAX_OUTPUT_BYTES };
  // Python loads modules from the folder where it starts: this one is empty.
  const asks = { signal, env, cwd: home, windowsHide: true, ...limits };
  const pythonRuns = (script: string) =>
    run(python, ['-c', script], { ...asks, env: buildPythonEnv(env, { pythonHome }) });
  const tool = (name: string) =>
    join(directory, 'vendor', name, platform, isWindowsKey(platform) ? `${name}.exe` : name);
  // A release that reports no `frozen` is let through when the agent's only complaint is missing
  // text recognition. Other failures are thrown on, and runLiveChecks decides whether they end the
  // verification or are merely reported.
  const tryAbilities = async () => {
    try {
      checkSmoke((await run(agent, [SMOKE_COMMAND], asks)).stdout);
    } catch (error) {
      const readsNoPictures = text(record(error).stderr).includes(NO_TEXT_RECOGNITION);
      if (reports.frozen !== undefined || !readsNoPictures) throw error;
    }
  };
  // Filtered before the checks are built, so the count in the labels covers only the tools that
  // are tried: with two of them, 1/2 and 2/2.
  const tools = ['uv', 'ffmpeg', 'ffprobe'].filter((name) => text(reports[name]) !== '');
  const needed = (check: string, label: string, execute: LiveCheck['execute']) => [
    { check, label, execute, optional: false },
  ];
  // Gives an empty list for what isn't claimed, so the spread below adds nothing. A claimed one
  // that fails becomes an issue and doesn't stop the installation.
  const claimed = (isClaimed: boolean, check: string, label: string, execute: LiveCheck['execute']) =>
    isClaimed ? [{ check, label, execute, optional: true }] : [];
  // The workers take these in order, so what the runtime can't do without is started first.
  return [
    ...needed('node', t('脚本运行时'), () => run(node, ['--version'], asks)),
    ...needed('python', t('Python 运行时'), () => pythonRuns('import json, sqlite3, ssl')),
    ...needed('agent', t('智能体程序'), () => run(agent, ['--version'], asks)),
    ...needed('service', t('智能体服务'), () => serviceAnswers(directory, env, log, signal)),
    ...needed('smoke', t('智能体功能'), tryAbilities),
    ...claimed(reports.python !== undefined, 'office', t('办公文档读写'), () =>
      pythonRuns('import docx, openpyxl, pptx'),
    ),
    ...claimed(hasBrowser(release), 'browser', t('浏览器自动化'), () =>
      checkBrowser(directory, platform, release, (program, args) => run(program, [...args], asks)),
    ),
    ...tools.flatMap((name, at) =>
      claimed(true, name, `${name} · ${at + 1}/${tools.length}`, () =>
        run(tool(name), [name === 'uv' ? '--version' : '-version'], asks),
      ),
    ),
  ];
}

/**
 * Starts the real service on a free port and waits until it answers; it passes only if health
 * comes back in time.
 */
async function serviceAnswers(directory: string, env: NodeJS.ProcessEnv, log: Log, signal: AbortSignal) {
  const port = await findFreePort();
  const vendorDir = join(directory, 'vendor', 'quorvane-agent');
  const findLaunch = (options: { readonly vendorDir: string }) => resolveAgentLaunch('server', options);
  const target = resolveSpawnTarget({ vendorDir, port, packaged: true, findLaunch, log });
  if (!target) throw new Error(t('运行时里没有智能体服务'));
  // Made for this one start: the child gets it through its environment, and the health request
  // presents the same.
  const token = randomBytes(32).toString('hex');
  const child = spawnWithWinCmdCompat(target.exe, target.args, {
    cwd: env[ENVIRONMENT.home],
    env: { ...env, [ENVIRONMENT.serviceToken]: token },
    stdio: 'ignore',
  });
  if (child.pid !== undefined) armParentWatchdog(child.pid);
  // A program that can't be started reports it by this event. Unheard it would bring down the
  // process; here it ends the race at once, without waiting out the minute.
  const failed = new Promise<never>((_, reject) => child.once('error', reject));
  const stop = () => void endTree(child);
  signal.addEventListener('abort', stop);
  try {
    const address = { baseUrl: `http://127.0.0.1:${port}`, token };
    const health = await Promise.race([waitForHealth(address, child, SERVICE_MS), failed]);
    if (health === undefined) throw new Error(t('智能体服务没有应答'));
  } finally {
    signal.removeEventListener('abort', stop);
    // Awaited, so that the service is gone before the caller removes the home it works in. Without
    // a pid it never started.
    if (child.pid !== undefined) await endTree(child);
  }
}

function checkSmoke(output: string): void {
  // The agent may print other lines too; one line that passes the listed checks is enough.
  if (output.split('\n').some((line) => passed(jsonIn(line), SMOKE_CHECKS))) return;
  throw new Error(t('运行时功能自检未通过，请重新安装运行时'));
}
