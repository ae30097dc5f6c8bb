// What pages ask of the processes that agents have left running.

import { text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { AgentProcessService } from '../turns/background/agentProcesses.ts';
import type { BackgroundReports } from '../turns/background/backgroundReports.ts';

export interface AgentProcessCommandNeeds {
  readonly agentProcesses: Pick<AgentProcessService, 'list' | 'stop'>;
  readonly backgroundReports: Pick<BackgroundReports, 'settle'>;
}

export function registerAgentProcesses({ handle }: Registrar, needs: AgentProcessCommandNeeds): void {
  const { agentProcesses, backgroundReports } = needs;
  handle('PROCESSES_LIST', () => agentProcesses.list());
  handle('PROCESSES_STOP', ({ id }) => {
    // Whoever ends it needn't be told that it has ended.
    backgroundReports.settle(text(id));
    return agentProcesses.stop(text(id));
  });
}
