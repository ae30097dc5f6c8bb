// The agent's work without a conversation: one goal handed to it, or a collaboration of several agents that a workflow
// text describes. Results are the agent's own, unread.

import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { NO_TOOLS } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Asks } from '../../../bridge/requests/index.ts';
import { type OneShot, type OneShotProgram, runOneShot } from './oneShot.ts';

type Surroundings = Pick<OneShot, 'workingDirectory' | 'signal'>;

export interface CollabRun extends Surroundings, Omit<Asks<'QUORVANE_COLLAB_RUN'>, keyof Surroundings> {}

export interface CollabCheck {
  readonly valid: boolean;
  readonly errors?: readonly string[];
}

export interface Delegation extends Surroundings, Omit<Asks<'QUORVANE_DELEGATE'>, keyof Surroundings> {}

export async function runCollab(program: OneShotProgram, run: CollabRun): Promise<unknown> {
  const { yaml, reducer, stopOnError, maxWorkers, workingDirectory, signal } = run;
  const result = await withWorkflowFile(yaml, (file) =>
    runOneShot(program, {
      kind: 'collab-run',
      args: [
        ...['collab', 'run', file, '--json'],
        ...given('--reducer', reducer),
        ...given('--stop-on-error', stopOnError),
        ...given('--max-workers', maxWorkers),
      ],
      acceptExitCodes: [0, 1, 2],
      workingDirectory,
      signal,
    }),
  );
  const [mistake] = record(result).ok === false ? list(record(result).errors) : [];
  if (mistake) throw new CodedError('BAD_COLLABORATION', t(text(mistake)));
  return result;
}

/** Never fails: what keeps it from being checked is an error of the text. */
export async function validateCollab(program: OneShotProgram, yaml: string): Promise<CollabCheck> {
  try {
    const result = await withWorkflowFile(yaml, (file) =>
      runOneShot(program, {
        kind: 'collab-validate',
        args: ['collab', 'validate', file, '--json'],
        acceptExitCodes: [0, 2],
      }),
    );
    const { ok, valid = true, errors } = record(result);
    return {
      valid: (typeof ok === 'boolean' ? ok : valid) !== false,
      errors: list(errors).map((error) => t(text(error))),
    };
  } catch (error) {
    return { valid: false, errors: [messageOf(error)] };
  }
}

export function delegate(program: OneShotProgram, delegation: Delegation): Promise<unknown> {
  const { goal, context, role, toolsets, maxIterations, contextMode, model, workingDirectory, signal } = delegation;
  return runOneShot(program, {
    kind: 'delegate',
    args: [
      ...['delegate', '--goal', goal, '--json'],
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
  });
}

const given = (name: string, value: string | number | boolean | undefined): readonly string[] =>
  value === undefined || value === '' ? [] : [name, String(value)];

async function withWorkflowFile<Result>(yaml: string, use: (file: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-collab-'));
  try {
    const file = join(folder, 'workflow.yaml');
    writeFileSync(file, yaml, { mode: 0o600 });
    return await use(file);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
