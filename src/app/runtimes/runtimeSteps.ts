// Builds one runtime after the other and notes how long each took.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';

const SLOW_MS = 4000;

type Build<T> = () => T | Promise<T>;

export interface RuntimeSteps {
  /** A failure ends the start: nothing works without this. */
  required<T>(name: string, build: Build<T>): Promise<T>;
  /** A failure only costs this feature: it is null then. */
  optional<T>(name: string, build: Build<T>, warning?: string): Promise<T | null>;
}

export function runtimeSteps(log: Pick<Log, 'info' | 'warn'>, now = () => performance.now()): RuntimeSteps {
  const startedAt = now();

  async function required<T>(name: string, build: Build<T>): Promise<T> {
    const stepStartedAt = now();
    try {
      return await build();
    } finally {
      const costMs = Math.round(now() - stepStartedAt);
      if (costMs <= SLOW_MS) log.info('startup', `initRuntimes 段: ${name}`, { costMs });
      else {
        const sinceMs = Math.round(now() - startedAt);
        log.warn('startup', `initRuntimes 段偏慢: ${name}`, { costMs, sinceMs });
      }
    }
  }

  async function optional<T>(name: string, build: Build<T>, warning = `${name} 初始化失败（不影响主流程）`) {
    try {
      return await required(name, build);
    } catch (error) {
      log.warn('bootstrap', warning, { error: messageOf(error) });
      return null;
    }
  }

  return { required, optional };
}
