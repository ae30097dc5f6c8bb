// Tasks from another computer: a run that was at work when they left may have gone on to its end there. Doing the same
// here once more could send or pay something twice, so it waits until a person goes on with it.

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { jsonIn } from '../../../base/loose.ts';
import { settledAtStart, staysBrokenOff } from '../runs/settle.ts';
import { workspacesOf } from '../store/storedWorkspaces.ts';
import { mapped, withTasks } from '../store/tree.ts';

/** `home` is that of an account, before anything reads it. */
export function leaveRunsToPeople(home: string, now: () => number = Date.now): void {
  const path = join(home, 'workspaces.json');
  const stored = existsSync(path) && jsonIn(readFileSync(path, 'utf8'));
  if (!Array.isArray(stored)) return;
  const workspaces = workspacesOf(stored);
  const settle = settledAtStart('moved', now());
  const settled = withTasks(workspaces, (task) => {
    const runs = mapped(task.runs, (run) => staysBrokenOff(settle(run, task)));
    return runs === task.runs ? task : { ...task, runs };
  });
  if (settled !== workspaces) writeFileAtomicSync(path, JSON.stringify(settled));
}
