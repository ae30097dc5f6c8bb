// Runs the program of one turn to its end and hands on what it says, piece by piece.

import type { Writable } from 'node:stream';
import { CodedError } from '../../../base/codedError.ts';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { launchManaged } from '../../../base/processes/managed.ts';
import { terminateChild } from '../../../base/processes/tree.ts';
import { t } from '../../../base/texts/translate.ts';
import { withoutDebugger, withoutNpm } from '../environment.ts';
import { requireFolder } from '../launch/agentProcess.ts';
import { endOf, type ProcessEnd } from '../launch/processEnd.ts';

const STOP_GRACE_MS = 3000;
/** Tools of the program may work for long without a word; this is more than any of them takes. */
const SILENCE_MS = 30 * 60_000;
const MAX_ERROR_OUTPUT = 64 * 1024;

export interface TurnProgram {
  readonly command: string;
  readonly args: readonly string[];
  /** Beside the application's own variables. */
  readonly env?: Readonly<Environment>;
  readonly cwd?: string | undefined;
  readonly signal: AbortSignal;
  readonly silenceMs?: number | undefined;
  onOutput(chunk: Buffer): void;
  /** Gets the program's input, which whoever takes it has to end. Without it there is none. */
  onStart?(input: Writable): void;
}

export interface TurnProgramEnd extends ProcessEnd {
  /** The end of what it wrote as errors. */
  readonly errorOutput: string;
}

/** Fails when the program can't be started, or is silent for too long. */
export async function runTurnProgram(program: TurnProgram): Promise<TurnProgramEnd> {
  const { command, args, env, cwd, signal, silenceMs = SILENCE_MS, onOutput, onStart } = program;
  requireFolder(cwd);
  signal.throwIfAborted();
  const child = launchManaged(command, args, {
    env: { ...withoutNpm(withoutDebugger(process.env)), ...env },
    cwd,
    stdio: 'pipe',
  });
  const stop = () => void terminateChild(child, { graceMs: STOP_GRACE_MS });
  let isSilent = false;
  const silence = setTimeout(() => {
    isSilent = true;
    stop();
  }, silenceMs);
  signal.addEventListener('abort', stop, { once: true });

  let errorOutput = '';
  const decodeErrors = createChunkDecoder(true);
  child.stdout?.on('data', (chunk: Buffer) => {
    silence.refresh();
    onOutput(chunk);
  });
  child.stderr?.on('data', (chunk: Buffer) => {
    silence.refresh();
    errorOutput = (errorOutput + decodeErrors(chunk)).slice(-MAX_ERROR_OUTPUT);
  });
  // It may have ended without reading.
  child.stdin?.on('error', () => {});
  if (child.stdin && onStart) onStart(child.stdin);
  else child.stdin?.end();
  try {
    const end = await endOf(child);
    if (isSilent) throw new CodedError('TURN_SILENT', t('AI 引擎很久没有回应，这一轮已停止，请重试'));
    return { ...end, errorOutput };
  } finally {
    clearTimeout(silence);
    signal.removeEventListener('abort', stop);
  }
}
