// `collab run` and `collab validate`: several employees work as a document says, and what came of it is printed as JSON.

import { readFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { mapLimit } from '../../src/base/mapLimit.ts';
import { carryOutTask, type Surroundings, surroundingsIn, type Task, type TaskResult } from './task.ts';
import { readTeam, type Team } from './team.ts';

const textOption = { type: 'string' } as const;
/**
 * It also stands in for a `--max-workers` that is absent, zero or not a number.
 */
const USUAL_WORKERS = 8;

interface RunOptions {
  readonly stopOnError: boolean;
  readonly maxWorkers: number;
  readonly surroundings: Surroundings;
}

export async function collab([command = '', ...args]: readonly string[], home: string): Promise<void> {
  const { values, positionals } = parseArgs({
    args: [...args],
    strict: false,
    allowPositionals: true,
    options: {
      ...{ json: { type: 'boolean' }, reducer: textOption, for: textOption },
      ...{ 'stop-on-error': textOption, 'max-workers': textOption },
    },
  });
  const team = readTeam(readFileSync(positionals[0] ?? '', 'utf8'));
  // A document with errors ends here for `run` too, so no step starts from it. Past this block
  // `team` is known to have a mode and tasks. Exit code 2 tells a bad document from steps that
  // failed, which give 1.
  if (command === 'validate' || 'errors' in team) {
    const errors = 'errors' in team ? team.errors : [];
    console.log(JSON.stringify({ ok: errors.length === 0, errors }));
    process.exitCode = errors.length === 0 ? 0 : 2;
    return;
  }
  const startedAt = performance.now();
  // Only the text "false" lets the steps go on after an error. The number of workers is rounded
  // down and is at least 1: "2.7" gives 2, "-3" gives 1, and "0" falls back to 8.
  const steps = await run(home, team, {
    stopOnError: values['stop-on-error'] !== 'false',
    maxWorkers: Math.max(1, Math.floor(Number(values['max-workers'])) || USUAL_WORKERS),
    surroundings: surroundingsIn(values.for),
  });
  // Skipped steps count neither as done nor as errors, so the two counts can add up to less than
  // the number of steps.
  const done = steps.filter(({ status }) => status === 'ok');
  const errorCount = steps.filter(({ status }) => status === 'error').length;
  const isJoined = (values.reducer ?? (team.mode === 'parallel' ? 'join' : 'last')) === 'join';
  // With "join" each successful summary stands under its step's name. Otherwise the last success
  // counts, so a failed final step leaves the output of one before it, and no success at all
  // leaves it empty.
  const result = {
    runner_type: team.mode,
    steps,
    final_output: isJoined
      ? done.map(({ step_name, summary }) => `## ${step_name}\n\n${summary}`).join('\n\n')
      : (done.at(-1)?.summary ?? ''),
    total_duration_seconds: Math.round(performance.now() - startedAt) / 1000,
    success_count: done.length,
    error_count: errorCount,
  };
  process.exitCode = errorCount > 0 ? 1 : 0;
  console.log(JSON.stringify(result));
}

function run(home: string, { mode, tasks }: Team, options: RunOptions): Promise<readonly TaskResult[]> {
  const isParallel = mode === 'parallel';
  // Filled as steps finish and shared by all of them. One after the other, it holds every earlier
  // result when the next step begins.
  const done: TaskResult[] = [];
  return mapLimit(tasks, isParallel ? options.maxWorkers : 1, async (task, index) => {
    const hasFailed = done.some(({ status }) => status === 'error');
    // Looked at before a step starts: what already runs side by side is carried through to its
    // end.
    if (options.stopOnError && hasFailed) {
      return { task_index: index, step_name: task.name, status: 'skipped', summary: '' };
    }
    const result = await carryOutTask(home, isParallel ? task : informed(task, done), index, options.surroundings);
    done.push(result);
    return result;
  });
}

/** Whoever comes later knows what the others found out. */
function informed(task: Task, before: readonly TaskResult[]): Task {
  const known = before.filter(({ status }) => status === 'ok');
  if (known.length === 0) return task;
  const results = known.map(({ step_name, summary }) => `${step_name}:\n${summary}`).join('\n\n');
  // The task is copied with a longer goal, so its name in the result stays the same.
  return { ...task, goal: `${task.goal}\n\n[What others have done before you]\n${results}` };
}
