// The agent's work without a conversation: one goal handed to it, or a collaboration of several agents that a workflow
// text describes. Results are the agent's own, unread.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NO_TOOLS, type WorksFor } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Asks } from '../../../bridge/requests/index.ts';
import { type OneShot, type OneShotProgram, runOneShot } from './oneShot.ts';

/**
 * What the caller adds around a request. These keys are left out of the request types below, so
 * the types given here hold for them.
 */
interface Surroundings extends Pick<OneShot, 'workingDirectory' | 'signal'> {
  /** Without it the agent belongs to no chat, and only the rules of the whole computer hold. */
  readonly worksFor?: WorksFor | undefined;
}

export interface CollabRun extends Surroundings, Omit<Asks<'QUORVANE_COLLAB_RUN'>, keyof Surroundings> {}

export interface CollabCheck {
  readonly valid: boolean;
  readonly errors?: readonly string[];
}

export interface Delegation extends Surroundings, Omit<Asks<'QUORVANE_DELEGATE'>, keyof Surroundings> {}

/**
 * The workflow, and `worksFor` if given, lie in temporary files that stay until the agent has
 * ended. Exit codes 1 and 2 are accepted because the output may still hold a result or the list of
 * mistakes.
 */
export async function runCollab(program: OneShotProgram, run: CollabRun): Promise<unknown> {
  const { yaml, reducer, stopOnError, maxWorkers, workingDirectory, signal, worksFor } = run;
  const result = await withFile('workflow.yaml', yaml, (file) =>
    workingFor(worksFor, (forWhom) =>
      runOneShot(program, {
        kind: 'collab-run',
        args: [
          ...['collab', 'run', file, '--json', ...forWhom],
          ...given('--reducer', reducer),
          ...given('--stop-on-error', stopOnError),
          ...given('--max-workers', maxWorkers),
        ],
        acceptExitCodes: [0, 1, 2],
        workingDirectory,
        signal,
      }),
    ),
  );
  // An error is thrown only for `ok: false` with at least one mistake, and it carries the first:
  // `{"ok":false,"errors":["no steps"]}` fails with "no steps". With an empty list the result goes
  // back as it is.
  const [mistake] = record(result).ok === false ? list(record(result).errors) : [];
  if (mistake) throw new CodedError('BAD_COLLABORATION', t(text(mistake)));
  return result;
}

/** Never fails: what keeps it from being checked is an error of the text. */
export async function validateCollab(program: OneShotProgram, yaml: string): Promise<CollabCheck> {
  try {
    const result = await withFile('workflow.yaml', yaml, (file) =>
      runOneShot(program, {
        kind: 'collab-validate',
        args: ['collab', 'validate', file, '--json'],
        acceptExitCodes: [0, 2],
      }),
    );
    // `ok` decides when it is a boolean, else `valid`, which counts as true when left out. So
    // `{"valid":true}` is valid, `{"ok":false,"valid":true}` is not, and `{}` is.
    const { ok, valid = true, errors } = record(result);
    return {
      valid: (typeof ok === 'boolean' ? ok : valid) !== false,
      errors: list(errors).map((error) => t(text(error))),
    };
  } catch (error) {
    // Reached when the file can't be written or the agent fails, as well as when it gives no
    // usable answer.
    return { valid: false, errors: [messageOf(error)] };
  }
}

/**
 * The goal is passed even when empty; the other values are left out then. Toolsets have three
 * cases: undefined drops the flag, `['a', 'b']` becomes "a,b", and `[]` becomes `NO_TOOLS`,
 * because an empty value would be dropped and no longer say "none".
 */
export function delegate(program: OneShotProgram, delegation: Delegation): Promise<unknown> {
  const { goal, context, role, toolsets, maxIterations, contextMode, model, ...surroundings } = delegation;
  const { workingDirectory, signal, worksFor } = surroundings;
  return workingFor(worksFor, (forWhom) =>
    runOneShot(program, {
      kind: 'delegate',
      args: [
        ...['delegate', '--goal', goal, '--json', ...forWhom],
        ...given('--context', context),
        ...given('--role', role),
        ...given('--toolsets', toolsets && (toolsets.join(',') || NO_TOOLS)),
        ...given('--max-iterations', maxIterations),
        ...given('--context-mode', contextMode),
        ...given('--model', model),
      ],
      acceptExitCodes: [0, 1],
      workingDirectory,
      signal,
    }),
  );
}

/** Other programs can read the arguments of a process, but not its files. */
const workingFor = <Result>(worksFor: WorksFor | undefined, run: (forWhom: readonly string[]) => Promise<Result>) =>
  worksFor ? withFile('for.json', JSON.stringify(worksFor), (file) => run(['--for', file])) : run([]);

/**
 * Only undefined and the empty text are left out. `false` and 0 are values and get passed, as in
 * `--stop-on-error false`.
 */
const given = (name: string, value: string | number | boolean | undefined): readonly string[] =>
  value === undefined || value === '' ? [] : [name, String(value)];

async function withFile<Result>(
  name: string,
  content: string,
  use: (file: string) => Promise<Result>,
): Promise<Result> {
  // A new folder for each call keeps runs at the same time from overwriting each other's file of
  // the same name.
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-collab-'));
  try {
    const file = join(folder, name);
    // Only the user's own account may read or write it.
    writeFileSync(file, content, { mode: 0o600 });
    // The `await` is needed: without it `finally` would delete the file while the agent may still
    // have to read it.
    return await use(file);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
