// Notes in the log how long each step of the start took, so that a slow one is known by its name.

import type { Log } from '../base/log/log.ts';

const SLOW_MS = 5000;

/** Gives the function to call at the end of each step. */
export function bootSteps(log: Pick<Log, 'info' | 'warn'>, now = () => performance.now()): (name: string) => void {
  const startedAt = now();
  let lastStepAt = startedAt;
  return (name) => {
    const cost = Math.round(now() - lastStepAt);
    lastStepAt = now();
    if (cost <= SLOW_MS) log.info('startup', `启动步骤: ${name}`, { cost });
    else log.warn('startup', `启动步骤偏慢: ${name}`, { cost, sinceStart: Math.round(lastStepAt - startedAt) });
  };
}
