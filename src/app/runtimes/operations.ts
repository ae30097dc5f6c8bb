// What agents have running: the processes that they left behind, and their service, which lets running replies end before it
// restarts.

import { broadcast } from '../../bridge/pushes.ts';
import { getOneshotInFlight } from '../../core/models/calls/engineChat.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import {
  type AgentProcessCommandNeeds,
  registerAgentProcesses,
} from '../../features/conversations/commands/agentProcesses.ts';
import { AgentServiceRestarter, registerAgentRestart } from '../../features/conversations/commands/agentRestart.ts';
import type { openConversations } from './conversations.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface OperationNeeds
  extends AgentProcessCommandNeeds,
    Pick<RuntimeNeeds, 'desktop' | 'handlers'>,
    Pick<Awaited<ReturnType<typeof openConversations>>, 'restartedTurns'> {
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openOperations(needs: OperationNeeds): void {
  const { desktop, handlers, restartedTurns, yelvoApiProc } = needs;
  registerAgentProcesses(handlers, needs);
  const restarter =
    yelvoApiProc &&
    new AgentServiceRestarter({
      proc: yelvoApiProc,
      busyConversations: () => restartedTurns.listWorkerBusyConversations(),
      cutOffConversations: () => restartedTurns.listCutOffConversations(),
      otherBusyCount: getOneshotInFlight,
      interruptTurn: (id) => restartedTurns.interruptTurn(id),
      resumeConversation: (id) => restartedTurns.resumeInterruptedTurn(id),
      notifyResumeFailed: (id) => restartedTurns.notifyRestartFailed(id),
      broadcast: (phase) => broadcast('AGENT_SERVICE_PHASE', phase),
      log: desktop.log,
    });
  registerAgentRestart(handlers, restarter ?? undefined);
}
