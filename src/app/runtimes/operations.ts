// What agents have running: conversations at a glance, the processes that they left behind, and their service, which lets
// running replies end before it restarts.

import { broadcast } from '../../bridge/pushes.ts';
import type { QuorvaneAgentEngine } from '../../core/engines/own/ownEngine.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import type { TokenTracker } from '../../core/telemetry/usage/tracker.ts';
import {
  type AgentProcessCommandNeeds,
  registerAgentProcesses,
} from '../../features/conversations/commands/agentProcesses.ts';
import { AgentServiceRestarter, registerAgentRestart } from '../../features/conversations/commands/agentRestart.ts';
import {
  registerSessionDigestHandlers,
  type SessionDigestNeeds,
} from '../../features/conversations/commands/sessionDigest.ts';
import type { TaskStore } from '../../features/tasks/store/taskStore.ts';
import type { openConversations } from './conversations.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface OperationNeeds
  extends AgentProcessCommandNeeds,
    Omit<SessionDigestNeeds, 'progressOfTask' | 'usageOfConversations'>,
    Pick<RuntimeNeeds, 'desktop' | 'handlers'>,
    Pick<Awaited<ReturnType<typeof openConversations>>, 'restartedTurns'> {
  readonly ownEngine: Pick<QuorvaneAgentEngine, 'countActiveWorkerTurns'>;
  readonly tasks: Pick<TaskStore, 'findTaskLocation'>;
  /** Absent where use isn't counted. */
  readonly usage?: () => Pick<TokenTracker, 'getStats'>;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openOperations(needs: OperationNeeds): void {
  const { desktop, handlers, ownEngine, restartedTurns, yelvoApiProc } = needs;
  registerAgentProcesses(handlers, needs);
  registerSessionDigestHandlers(handlers, {
    ...needs,
    usageOfConversations: () => needs.usage?.().getStats().byConversation,
    progressOfTask: (taskId) => {
      const [run] = needs.tasks.findTaskLocation(taskId)?.task.runs ?? [];
      const states = Object.values(run?.nodeStates ?? {});
      return run && { done: states.filter((state) => state === 'done').length, total: states.length };
    },
  });
  const restarter =
    yelvoApiProc &&
    new AgentServiceRestarter({
      proc: yelvoApiProc,
      busyConversations: () => restartedTurns.listWorkerBusyConversations(),
      cutOffConversations: () => restartedTurns.listCutOffConversations(),
      otherBusyCount: () => ownEngine.countActiveWorkerTurns() - restartedTurns.listWorkerBusyConversations().length,
      interruptTurn: (id) => restartedTurns.interruptTurn(id),
      resumeConversation: (id) => restartedTurns.resumeInterruptedTurn(id),
      notifyResumeFailed: (id) => restartedTurns.notifyRestartFailed(id),
      broadcast: (phase) => broadcast('AGENT_SERVICE_PHASE', phase),
      log: desktop.log,
    });
  registerAgentRestart(handlers, restarter ?? undefined);
}
