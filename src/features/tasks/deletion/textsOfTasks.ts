// What tasks keep outside of the account's own files: demands that people wrote, and what runs go on from. Attached files
// that they name are still in use.

import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { MemoryRepository } from '../../../core/accounts/sharedMemory/memoryEntry.ts';
import { TASK_RUN_SCOPE } from '../../../core/telemetry/traces/storedTraces.ts';
import { namesIn } from '../../conversations/deletion/attachments.ts';
import { WORKFLOW_RUN_SCOPE } from '../../workflow/engine/runStore.ts';
import { isRequirementFile } from '../requirements/files.ts';
import type { TaskStore } from '../store/taskStore.ts';
import { tasksIn } from '../store/tree.ts';

/** What runs go on from: those of tasks, and workflows themselves. */
export const RUN_SCOPES = [TASK_RUN_SCOPE, WORKFLOW_RUN_SCOPE];

export interface TaskTextNeeds {
  readonly tasks: Pick<TaskStore, 'listWorkspaces'>;
  readonly memoryRepository: Pick<MemoryRepository, 'listSummaries' | 'read'>;
}

/** Fails when one can't be read. */
export async function* textsOfTasks({ tasks, memoryRepository }: TaskTextNeeds): AsyncGenerator<string | Buffer> {
  for (const { task } of [...tasksIn(tasks.listWorkspaces())]) {
    const { path } = task.requirementChecklistRef ?? {};
    const folder = path && dirname(path);
    const names = folder ? (await namesIn(folder)).filter(isRequirementFile) : [];
    for (const name of names) yield await readFile(join(folder ?? '', name));
  }
  for (const scope of RUN_SCOPES) {
    for (const { key } of await memoryRepository.listSummaries(scope, 0)) {
      yield JSON.stringify((await memoryRepository.read(scope, key))?.value ?? null);
    }
  }
}
