// `delegate`: hands one goal to an employee and prints what came of it as JSON.

import { parseArgs } from 'node:util';
import { carryOutTask, surroundingsIn } from './task.ts';

const textOption = { type: 'string' } as const;

export async function delegate(args: readonly string[], home: string): Promise<void> {
  const { values } = parseArgs({
    args: [...args],
    // Options of a newer desktop are passed over.
    strict: false,
    options: {
      json: { type: 'boolean' },
      ...{ goal: textOption, context: textOption, role: textOption, toolsets: textOption, model: textOption },
      ...{ 'max-iterations': textOption, 'context-mode': textOption, for: textOption },
    },
  });
  // Without strict parsing, a text option given without its value comes as `true`; it counts as
  // empty here, like one that is absent.
  const given = (name: string) => (typeof values[name] === 'string' ? values[name] : '');
  const goal = given('goal').trim();
  // Blanks alone are no goal either. Nothing goes to standard output then, and exit code 2 sets
  // this apart from a task that failed.
  if (!goal) {
    console.error('--goal is missing');
    process.exitCode = 2;
    return;
  }
  const context = given('context');
  // Empty options become `undefined` where the task has a default: no toolsets means all of them,
  // and "0" or a word as `--max-iterations` sets no limit. A `--for` file that can't be read
  // throws before the task starts.
  const step = await carryOutTask(
    home,
    {
      name: goal.slice(0, 80),
      goal: context ? `${goal}\n\n[What you need to know]\n${context}` : goal,
      role: given('role') && `You work as: ${given('role')}`,
      model: given('model'),
      toolsets: given('toolsets') ? given('toolsets').split(',') : undefined,
      maxIterations: Number(given('max-iterations')) || undefined,
    },
    0,
    surroundingsIn(values.for),
  );
  const isOk = step.status === 'ok';
  // On failure the summary holds the reason, so it is repeated as `error` and `final_output` stays
  // empty.
  const result = {
    status: step.status,
    error_count: isOk ? 0 : 1,
    ...(isOk ? {} : { error: step.summary }),
    final_output: isOk ? step.summary : '',
    summary: step.summary,
    total_duration_seconds: step.duration_seconds,
    steps: [step],
  };
  process.exitCode = isOk ? 0 : 1;
  console.log(JSON.stringify(result));
}
