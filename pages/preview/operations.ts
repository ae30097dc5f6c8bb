// What employees have left running, and their service, for looking at the pages.

import type { AgentProcess } from '../../src/bridge/requests/operations.ts';
import type { Surroundings } from './windowServices.ts';

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * The chats come as a function and are asked for at each call, so the lists follow chats that are
 * added or removed later.
 */
export function scriptedOperations({
  conversations,
  hear,
  push,
}: Pick<Surroundings, 'conversations' | 'hear' | 'push'>) {
  const startedAt = Date.now() - 3_600_000;
  let processes: readonly AgentProcess[] = [
    { id: 'a', pid: 4711, command: 'npm run dev -- --port 5173', startedAt, status: 'running' },
    { id: 'b', pid: 4712, command: 'python3 -m http.server 8000', startedAt, status: 'running', otherAccount: true },
    { id: 'c', pid: 4713, command: 'make', startedAt, status: 'exited' },
  ];
  const at = Date.now();
  return {
    processes: {
      // Ties all processes to the chat that is first at this moment; without chats the
      // conversationId is undefined.
      listProcesses: async () => processes.map((one) => ({ ...one, conversationId: conversations()[0]?.id })),
      // Takes the process out of the list and doesn't mark it as "exited". An unknown id is also
      // answered with ok.
      stopProcess: async (id: string) => {
        processes = processes.filter((process) => process.id !== id);
        return { ok: true };
      },
    },
    sessionDigest: {
      // Only the first chat is at work, with 3 of 8 steps done. For the others the condition is
      // false, which spreads nothing, so they have no progress.
      list: async () =>
        conversations().map(({ id, title }, index) => ({
          conversationId: id,
          title,
          state: index === 0 ? 'working' : 'idle',
          ...(index === 0 && { progress: { done: 3, total: 8 } }),
        })),
    },
    agentService: {
      onPhase: hear('agent-service'),
      // Listeners hear "draining", then "ready" 300 ms later, and only then does the caller get
      // its answer.
      restart: async () => {
        push('agent-service', { phase: 'draining', waiting: ['x'], at });
        await wait(300);
        push('agent-service', { phase: 'ready', interrupted: [], at });
        return { ok: true, drained: true, interrupted: [] };
      },
    },
  };
}
