// The account's shared memory, for whatever keeps runs, traces and side effects.

import { send } from '../../bridge/pushes.ts';
import { accountScopedMemoryRepository } from '../../core/accounts/sharedMemory/accountMemory.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export function openSharedMemory({ desktop, mainWindow, scope }: RuntimeNeeds) {
  const memoryRepository = accountScopedMemoryRepository({
    scope,
    onDegraded: (why) => {
      desktop.log.warn('memory', '共享记忆仓库已降级', why);
      send(mainWindow.current(), 'MEMORY_DEGRADED', why);
    },
  });
  return { memoryRepository };
}
