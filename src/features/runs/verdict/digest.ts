// The tool calls of a step, a line each: what was called, on what, and what came of it.

import { finiteNumber, type Loose, record, text } from '../../../base/loose.ts';
import { headOf } from '../../../base/texts/clip.ts';
import { baseNameOf } from '../acceptance/fileNames.ts';

const MAX_LINES = 40;
const MAX_TARGET = 100;
const MAX_ERROR = 80;

export function toolCallDigest(calls: readonly object[]): string[] {
  const lines = calls.map((call) => {
    const { toolName, name, toolInput, input } = record(call);
    const target = targetOf(toolInput ?? input);
    return `- ${text(toolName) || text(name) || 'tool'}${target && ` ${target}`}${outcomeOf(record(call))}`;
  });
  // Keeps both ends, since the first and the latest calls tell most. Of 100 calls, 20 lines, "- …
  // 60 …" and 20 lines remain: 41 in all.
  if (lines.length <= MAX_LINES) return lines;
  const half = MAX_LINES / 2;
  return [...lines.slice(0, half), `- … ${lines.length - MAX_LINES} …`, ...lines.slice(-half)];
}

/** Of a file its name; of a command, an address or a search the first line. */
export function targetOf(given: unknown): string {
  const input = record(given);
  const firstOf = (fields: readonly string[]) => fields.map((field) => text(input[field])).find(Boolean) ?? '';
  const path = firstOf(['path', 'file_path', 'filePath', 'filename']);
  // Leading blank lines go first; otherwise a command that starts with a line break would have an
  // empty first line.
  const [line = ''] = firstOf(['command', 'cmd', 'code', 'url', 'query', 'pattern']).trimStart().split('\n', 1);
  return headOf(path ? baseNameOf(path) : line.trim(), MAX_TARGET);
}

const isFine = (status: string) => status === 'completed' || status === 'success';

export function outcomeOf({ isError, outputFacts, output, status }: Loose): string {
  const { success, ok, error, exit_code } = record(outputFacts ?? output);
  const exitCode = finiteNumber(exit_code);
  const exit = exitCode === undefined ? '' : `exit ${exitCode}`;
  const state = text(status);
  // An exit code alone is no failure: `exit_code` 1 without another sign of an error gives " →
  // exit 1", with `isError` it gives " ✗ exit 1".
  if (isError || state === 'error' || success === false || ok === false || error) {
    // The most telling reason wins. A status that claims success is no reason, so `isError` with
    // "completed" and nothing else ends as "error".
    const why = text(error) || exit || (isFine(state) ? '' : state) || 'error';
    return ` ✗ ${headOf(why.replaceAll(/\s+/g, ' ').trim(), MAX_ERROR)}`;
  }
  if (exit) return ` → ${exit}`;
  // Success stays silent; another status, such as "running", is shown as " (running)".
  return state && !isFine(state) ? ` (${state})` : '';
}
