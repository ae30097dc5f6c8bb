// Runs a command that the user typed into a chat, in the chat's folder. It passes the approval gate like any command, ends
// with all that it has started when its time is up, and the employee learns of it with the next message. Nothing fails: the
// result tells.

import { existsSync } from 'node:fs';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { endWithUs, launchManaged } from '../../../base/processes/managed.ts';
import { endTree } from '../../../base/processes/tree.ts';
import { t } from '../../../base/texts/translate.ts';
import type { UserCommandResult } from '../../../bridge/requests/chatCommands.ts';
import { OutputCollector } from './commandOutput.ts';

const USER_COMMAND_DEFAULT_TIMEOUT_MS = 120_000;
const USER_COMMAND_MAX_TIMEOUT_MS = 600_000;
const MAX_COMMAND = 4000;
/** So long its output may still come, when somebody that it has started holds it open. */
const CLOSE_AFTER_EXIT_MS = 2000;
/** Tells of this application, not of the user's own surroundings; tokens are among it. */
const ownVariable = /^QUORVANE_/;

export interface UserCommandNeeds {
  readonly cwd: string;
  readonly approve: (command: string) => Promise<boolean>;
  readonly env?: Readonly<Environment>;
}

export async function runUserCommand(
  typed: string,
  { approve, cwd, env = process.env }: UserCommandNeeds,
  timeoutMs?: number,
): Promise<UserCommandResult> {
  const command = typed.replaceAll('\0', '').trim();
  if (command === '' || command.length > MAX_COMMAND) return { ok: false, message: t('命令为空或太长') };
  if (!existsSync(cwd)) return { ok: false, message: t('没有可用的工作目录') };
  const isApproved = await approve(command).catch(() => false);
  if (!isApproved) return { ok: false, message: t('这条命令没有被允许执行') };
  try {
    return await run(command, cwd, env, limitOf(timeoutMs));
  } catch (error) {
    return { ok: false, message: t('命令启动失败：{p0}', { p0: userFacingError(error, t('请稍后重试')) }) };
  }
}

const limitOf = (wanted = 0): number =>
  Number.isFinite(wanted) && wanted >= 1
    ? Math.min(Math.floor(wanted), USER_COMMAND_MAX_TIMEOUT_MS)
    : USER_COMMAND_DEFAULT_TIMEOUT_MS;

/** The one that the user has chosen; on Windows with names in any script. */
function shellFor(command: string, { SHELL = '' }: Readonly<Environment>): [program: string, args: readonly string[]] {
  if (process.platform === 'win32') return ['cmd.exe', ['/d', '/s', '/c', `"chcp 65001>nul&${command}"`]];
  return [existsSync(SHELL) ? SHELL : '/bin/sh', ['-c', command]];
}

function run(command: string, cwd: string, env: Readonly<Environment>, limitMs: number): Promise<UserCommandResult> {
  const startedAt = performance.now();
  const child = launchManaged(...shellFor(command, env), {
    cwd,
    env: Object.fromEntries(Object.entries(env).filter(([name]) => !ownVariable.test(name))),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsVerbatimArguments: true,
  });
  const letGo = endWithUs(child);
  const collected = new OutputCollector();
  for (const stream of [child.stdout, child.stderr]) {
    const decode = createChunkDecoder(true);
    stream?.on('data', (chunk: Buffer) => collected.push(decode(chunk)));
  }
  let isTimeUp = false;
  const { promise, resolve } = Promise.withResolvers<UserCommandResult>();
  const timers: NodeJS.Timeout[] = [];
  const finish = (ending: Pick<UserCommandResult, 'exitCode' | 'message'>) => {
    for (const timer of timers) clearTimeout(timer);
    letGo();
    // What it has left in the background may write on; nobody listens, but it mustn't wait for that.
    for (const stream of [child.stdout, child.stderr]) stream?.removeAllListeners('data').resume();
    const seconds = Math.round(limitMs / 1000);
    const tooLong = { message: t('命令超过 {p0} 秒没有结束，已停止', { p0: seconds, n: seconds }) };
    resolve({
      ok: !isTimeUp && ending.exitCode === 0,
      ...ending,
      ...collected.result(),
      durationMs: Math.round(performance.now() - startedAt),
      ...(isTimeUp && tooLong),
    });
  };
  const endSoon = (exitCode: number | null) => timers.push(setTimeout(() => finish({ exitCode }), CLOSE_AFTER_EXIT_MS));
  timers.push(
    setTimeout(() => {
      isTimeUp = true;
      void endTree(child);
      endSoon(null);
    }, limitMs),
  );
  child.on('error', (error) => {
    finish({ message: t('命令执行失败：{p0}', { p0: userFacingError(error, t('请稍后重试')) }) });
  });
  child.on('close', (exitCode) => finish({ exitCode }));
  child.on('exit', endSoon);
  return promise;
}
