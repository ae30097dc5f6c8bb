// Lets the agent read a new library ahead of the next conversation, which would have to wait for that. Nothing depends on
// it: when it fails, the conversation waits.

import type { ChildProcess } from 'node:child_process';
import { access } from 'node:fs/promises';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Logger } from '../../../base/log/logger.ts';

/** It bounds itself, in seconds; whoever hangs all the same is ended. */
const ARGUMENTS = ['skills', 'prewarm', '--timeout', '120'];
const KILL_AFTER_MS = 180_000;
const ERROR_TAIL = 1024;
const ERROR_IN_LOG = 400;
const COLD = '（下次对话冷扫描兜底）';

export interface AgentCommand {
  /** A path, or a command that the system looks up. */
  readonly executable: () => string | undefined;
  /** With its error output piped. */
  readonly start: (args: readonly string[]) => ChildProcess;
}

export async function runSkillsPrewarm(agent: AgentCommand, log: Pick<Logger, 'info' | 'warn'>): Promise<void> {
  const executable = agent.executable();
  if (executable === undefined) {
    log.info('skills', '未注入 quorvane CLI 路径，跳过 prewarm（下次对话冷扫描）');
    return;
  }
  const isMissing = /[\\/]/.test(executable) && (await access(executable).catch(() => 'missing')) === 'missing';
  if (isMissing) {
    log.warn('skills', 'quorvane CLI 路径不存在，跳过 prewarm', { executable });
    return;
  }
  try {
    const child = agent.start(ARGUMENTS);
    log.info('skills', '已启动后台技能快照 prewarm', { executable });
    await ended(child, log);
  } catch (error) {
    log.warn('skills', `prewarm 启动失败${COLD}`, { error: messageOf(error) });
  }
}

function ended(child: ChildProcess, log: Pick<Logger, 'info' | 'warn'>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS).unref();
  const decode = createChunkDecoder(true);
  let said = '';
  child.stderr?.on('data', (chunk: Buffer) => {
    said = (said + decode(chunk)).slice(-ERROR_TAIL);
  });
  const settle = () => {
    clearTimeout(timer);
    resolve();
  };
  child.once('error', (error) => {
    log.warn('skills', `prewarm 进程错误${COLD}`, { error: messageOf(error) });
    settle();
  });
  child.once('exit', (code, signal) => {
    if (code === 0) log.info('skills', '技能快照 prewarm 完成（成功或 partial 留 checkpoint）');
    else log.warn('skills', `prewarm 退出非 0${COLD}`, { code, signal, stderr: said.slice(-ERROR_IN_LOG) });
    settle();
  });
  return promise;
}
