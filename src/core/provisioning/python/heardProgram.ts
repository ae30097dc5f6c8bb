// Runs a program to its end and hears each line that it prints. It ends with the application.

import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { launchManaged } from '../../../base/processes/managed.ts';
import { neutralFolder } from '../../../base/processes/neutralFolder.ts';
import { endTree } from '../../../base/processes/tree.ts';

/**
 * Counted in characters from the end, across both streams together.
 */
const MAX_SAID = 4000;

export interface HeardProgram {
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Environment;
  /** Without blanks around it, never empty. */
  readonly onLine?: (line: string, stream: 'output' | 'errors') => void;
  /** Ends the program. */
  readonly signal?: AbortSignal;
}

export interface ProgramEnd {
  readonly code: number | null;
  /** The end of all that it printed. */
  readonly said: string;
  /**
   * The last line of the error stream that isn't blank, or an empty string if there was none.
   */
  readonly lastError: string;
  /** It never ran. */
  readonly startFailure?: Error;
}

/** Never fails. */
export function hearProgram({ command, args, env, onLine, signal }: HeardProgram): Promise<ProgramEnd> {
  const { promise, resolve } = Promise.withResolvers<ProgramEnd>();
  const child = launchManaged(command, args, { cwd: neutralFolder, env, stdio: ['ignore', 'pipe', 'pipe'] });
  const end = () => void endTree(child);
  // A signal that was aborted earlier fires no event any more, so the listener below alone would
  // let the program run on.
  if (signal?.aborted) end();
  signal?.addEventListener('abort', end, { once: true });
  let said = '';
  let lastError = '';
  const hear = (stream: 'output' | 'errors') => {
    const decode = createChunkDecoder(stream === 'errors');
    // The line that a chunk left unfinished; each stream has its own, so their halves don't mix.
    let begun = '';
    const tell = (text: string) => {
      const line = text.trim();
      if (line === '') return;
      said = `${said}${line}\n`.slice(-MAX_SAID);
      if (stream === 'errors') lastError = line;
      onLine?.(line, stream);
    };
    const source = stream === 'output' ? child.stdout : child.stderr;
    source?.on('data', (chunk: Buffer) => {
      // A lone carriage return also ends a line, as progress bars use it. Chunks "ab\r" and
      // "\ncd\n" tell "ab" and "cd": the empty piece between them is dropped by tell.
      const lines = (begun + decode(chunk)).split(/\r\n|\n|\r/);
      begun = lines.pop() ?? '';
      for (const line of lines) tell(line);
    });
    source?.on('end', () => tell(begun));
  };
  hear('output');
  hear('errors');
  const finish = (ended: Pick<ProgramEnd, 'code' | 'startFailure'>) => {
    signal?.removeEventListener('abort', end);
    resolve({ ...ended, said, lastError });
  };
  child.on('error', (startFailure) => {
    // This event can also come from a running program, for example when it can't be killed. Only
    // without a pid did it never start.
    if (child.pid === undefined) finish({ code: null, startFailure });
  });
  // Unlike "exit", "close" waits for both streams, so the last unfinished line is in "said" too.
  child.on('close', (code) => finish({ code }));
  return promise;
}
