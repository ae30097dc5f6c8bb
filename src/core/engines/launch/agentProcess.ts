// Starts and kills processes of the agent. All that one started is killed with it and when the application quits, except
// the background processes that the agent registered to go on.

import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { existsSync } from 'node:fs';
import { estimateCmdLineLength, isBatchFile } from '../../../base/childProcess.ts';
import { CodedError } from '../../../base/codedError.ts';
import { type Log, silentLog } from '../../../base/log/log.ts';
import { readRegisteredBackgroundPids } from '../../../base/processes/backgroundPids.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { launchManaged } from '../../../base/processes/managed.ts';
import { buildPythonEnv } from '../../../base/processes/pythonEnvironment.ts';
import { endTree } from '../../../base/processes/tree.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AgentLaunch } from './forms.ts';
import { type LaunchStage, launchFault } from './startHooks.ts';

/** cmd.exe takes 8191. */
const MAX_CMD_LINE = 8000;
const ROLE_PROMPT = '--role-system-prompt';

export interface AgentProcessOptions {
  readonly env: Readonly<Environment>;
  readonly stdio: NonNullable<SpawnOptions['stdio']>;
  readonly cwd?: string | undefined;
  readonly agentHome?: string | undefined;
  readonly stage?: LaunchStage;
  readonly log?: Log;
}

/** Throws where the child can't even be tried; a start that the system refuses comes as the child's "error" event. */
export function startAgentProcess(
  { exe, argsPrefix, pythonHome }: AgentLaunch,
  args: readonly string[],
  { env, stdio, cwd, agentHome, stage = 'spawn', log = silentLog }: AgentProcessOptions,
): ChildProcess {
  const fault = launchFault(stage);
  if (fault) throw fault;
  requireFolder(cwd);
  return launchManaged(exe, clampArgsForCmdLine(exe, [...argsPrefix, ...args], log), {
    env: pythonHome ? buildPythonEnv(env, { pythonHome }) : env,
    stdio,
    cwd,
    protect: () => readRegisteredBackgroundPids(agentHome),
  });
}

/** The system would say that the program is missing. */
export function requireFolder(folder: string | undefined): void {
  if (folder === undefined || existsSync(folder)) return;
  throw new CodedError('WORK_FOLDER_MISSING', t('工作文件夹“{folder}”不存在，请换一个文件夹后重试', { folder }));
}

/** Of an ended child it kills what that left behind. Never fails. */
export const forceKillTree = (child: ChildProcess, agentHome?: string): Promise<void> =>
  endTree(child, { protect: () => readRegisteredBackgroundPids(agentHome) });

/** Cuts the role prompt when cmd.exe would refuse the line. */
export function clampArgsForCmdLine(
  exe: string,
  args: readonly string[],
  log: Log = silentLog,
  platform: NodeJS.Platform = process.platform,
): readonly string[] {
  if (!isBatchFile(exe, platform)) return args;
  const total = estimateCmdLineLength(exe, args);
  if (total <= MAX_CMD_LINE) return args;
  const place = args.indexOf(ROLE_PROMPT) + 1;
  const prompt = place > 0 ? args[place] : undefined;
  if (prompt === undefined) {
    log.warn('quorvane-agent', '[quorvane-agent] cmd.exe 命令行超长且无可截断参数，spawn 可能失败', { total });
    return args;
  }
  const marker = t('\n[角色定义过长，已为兼容 Windows cmd.exe 截断]');
  const clamped = prompt.slice(0, Math.max(0, prompt.length - (total - MAX_CMD_LINE) - marker.length)) + marker;
  log.warn('quorvane-agent', '[quorvane-agent] 回落 cmd.exe 且命令行超 8191 上限，已截断角色提示词保 spawn', {
    total,
    limit: MAX_CMD_LINE,
    before: prompt.length,
    after: clamped.length,
    hint: '正常应直跑 python.exe/quorvane.exe——检查 vendor/quorvane-agent 布局是否完整',
  });
  return args.with(place, clamped);
}

/** Names what really runs, for diagnoses. */
export function classifyRuntimeForm(exe: string, args: readonly string[]): string {
  const path = exe.toLowerCase();
  if (/\.(?:cmd|bat)$/.test(path)) return 'cmd-fallback';
  if (/quorvane\.exe$|(?:^|[\\/])quorvane$/.test(path)) return 'unified-binary';
  if (!/python\.exe$|[\\/]python$/.test(path)) return 'other';
  if (!args.includes('quorvane_cli.main')) return 'python';
  return /[\\/]\.venv[\\/]/.test(path) ? 'venv-python' : 'embed-python';
}
