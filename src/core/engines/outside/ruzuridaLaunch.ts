// The command line of one turn of the RuzuRida engine. Its program may be a script, which then runs on a Node of ours: what
// its first line asks for may be missing, or be the application itself.

import { closeSync, existsSync, openSync, readSync } from 'node:fs';
import type { ResolvedBrain } from '../../models/settings/brain.ts';

const FIRST_BYTES = 128;
/** Windows takes some 8000 characters for a whole command line. */
const MAX_SYSTEM = 6000;

export interface Command {
  readonly command: string;
  readonly args: readonly string[];
}

export function ruzuridaCommand(executable: string, args: readonly string[], scriptRuntime = ''): Command {
  return scriptRuntime && existsSync(scriptRuntime) && existsSync(executable) && isRuntimeScript(executable)
    ? { command: scriptRuntime, args: [executable, ...args] }
    : { command: executable, args };
}

export function isRuntimeScript(path: string): boolean {
  if (/\.[cm]?js$/i.test(path)) return true;
  if (/\.(?:exe|cmd|bat|com)$/i.test(path)) return false;
  const [firstLine = ''] = beginningOf(path).split(/[\r\n]/, 1);
  return firstLine.startsWith('#!') && /\bnode\b/i.test(firstLine);
}

function beginningOf(path: string): string {
  try {
    const file = openSync(path, 'r');
    try {
      const bytes = Buffer.alloc(FIRST_BYTES);
      return bytes.toString('utf8', 0, readSync(file, bytes, 0, FIRST_BYTES, 0));
    } finally {
      closeSync(file);
    }
  } catch {
    // Whoever starts it tells what is wrong with it.
    return '';
  }
}

/** What the program gets: the message goes to its input, where no other user of the computer can read it. */
export function ruzuridaTurn(content: string, system: string, model = '', answersQuestions = false) {
  const isLong = system.length > MAX_SYSTEM;
  const message = isLong ? `${system}\n\n${content}` : content;
  return {
    args: [
      ...['-p', '--output-format', 'stream-json'],
      ...(answersQuestions ? ['--input-format', 'stream-json'] : []),
      ...(model ? ['--model', model] : []),
      ...(system && !isLong ? ['--system', system] : []),
    ],
    input: answersQuestions
      ? `${JSON.stringify({ type: 'user', message: { role: 'user', content: message } })}\n`
      : message,
  };
}

export const ruzuridaVariables = ({ apiKey, baseUrl }: Partial<ResolvedBrain>): Record<string, string> => ({
  ...(apiKey && { ANTHROPIC_API_KEY: apiKey }),
  ...(baseUrl && { ANTHROPIC_BASE_URL: baseUrl }),
});
