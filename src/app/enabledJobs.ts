// Whether the agent has something to do at a set time, and so is to go on while nobody looks.

import { scheduledJobs } from '../features/schedule/executions/agentLedger.ts';

/** Also a job that says nothing of its state counts. Without a list that can be read there is none. */
export function hasAnyEnabledCronJob(agentHome: string): boolean {
  try {
    return scheduledJobs(agentHome).some(({ enabled, state }) => enabled !== false && state !== 'disabled');
  } catch {
    return false;
  }
}
