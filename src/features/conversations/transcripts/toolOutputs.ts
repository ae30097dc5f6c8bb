// Keeps transcripts small: a long output of a tool becomes a preview, its whole text a file beside the transcript. Also
// reads what a call produced: the facts worth keeping and the files that it wrote.

import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { isFileEdit, pathInputs } from '../../../core/approvals/toolNames.ts';
import type { OutputFacts, ToolCallRecord } from './utterance.ts';

export const TOOL_PREVIEW_BYTES = 4096;
const MAX_ERROR = 500;
const outputFileName = /^[0-9a-f]{32}\.txt$/;

/** The beginning and the longer end of a text that takes more bytes than this. */
export function previewOutput(
  output: string,
  maxBytes = TOOL_PREVIEW_BYTES,
): { readonly text: string; readonly truncated: boolean } {
  const bytes = Buffer.byteLength(output);
  if (bytes <= maxBytes) return { text: output, truncated: false };
  const charactersPerByte = output.length / bytes;
  const head = Math.floor((maxBytes / 4) * charactersPerByte);
  const tail = Math.floor(((maxBytes * 3) / 4) * charactersPerByte);
  const note = t('（输出过长，中间省略约 {n} 字；完整内容见「全文记录」）', { n: output.length - head - tail });
  return { text: `${output.slice(0, head)}\n…${note}…\n${output.slice(output.length - tail)}`, truncated: true };
}

/** The calls with previews in place of long outputs. What can't be written to its file stays whole in its record. */
export function spillOutputs(
  folder: string,
  utteranceId: string,
  calls: readonly ToolCallRecord[],
  onFailed: (error: unknown) => void,
): readonly ToolCallRecord[] {
  return calls.map((call) => {
    if (typeof call.output !== 'string' || call.outputFile) return call;
    const preview = previewOutput(call.output);
    if (!preview.truncated) return call;
    const outputFile = `${sha256Hex(`${utteranceId}\n${call.toolUseId}`).slice(0, 32)}.txt`;
    try {
      writeFileAtomicSync(join(folder, outputFile), call.output, { fsync: false });
    } catch (error) {
      onFailed(error);
      return call;
    }
    const outputFacts = artifactFacts(call.output);
    return { ...call, output: preview.text, outputTruncated: true, outputFile, ...(outputFacts && { outputFacts }) };
  });
}

/** Only names that `spillOutputs` gives: a transcript from elsewhere could name any file. */
export function readSpilledOutput(folder: string, name: string): string | undefined {
  if (!outputFileName.test(name)) return undefined;
  try {
    return readFileSync(join(folder, name), 'utf8');
  } catch {
    return undefined; // the preview in the transcript has to do
  }
}

/** The whole outputs of these calls. */
export function copySpilledOutputs(from: string, to: string, calls: readonly ToolCallRecord[]): void {
  const names = calls.flatMap(({ outputFile }) => outputFile ?? []).filter((name) => outputFileName.test(name));
  if (names.length > 0) mkdirSync(to, { recursive: true });
  for (const name of new Set(names)) if (existsSync(join(from, name))) copyFileSync(join(from, name), join(to, name));
}

/** The whole outputs of these calls, but for those that others still name. */
export function removeSpilledOutputs(
  folder: string,
  calls: readonly ToolCallRecord[],
  others: readonly ToolCallRecord[],
): void {
  const kept = new Set(others.map(({ outputFile }) => outputFile));
  const names = calls.flatMap(({ outputFile }) => outputFile ?? []);
  for (const name of names) {
    if (outputFileName.test(name) && !kept.has(name)) rmSync(join(folder, name), { force: true });
  }
}

export function artifactFacts(output: unknown): OutputFacts | undefined {
  const { error, artifacts, ...others } = objectForm(output);
  const kept = ['success', 'ok', 'exit_code', 'output_path', 'outputPath'].filter((name) => name in others);
  const facts = {
    ...Object.fromEntries(kept.map((name) => [name, others[name]])),
    ...(error ? { error: typeof error === 'string' ? error.slice(0, MAX_ERROR) : (true as const) } : {}),
    ...(Array.isArray(artifacts) && { artifacts: artifacts.map((artifact) => ({ path: record(artifact).path })) }),
  };
  return Object.keys(facts).length > 0 ? facts : undefined;
}

/** The files that these calls wrote, each once. */
export function writtenArtifactPaths(calls: readonly ToolCallRecord[]): string[] {
  const paths = calls.flatMap((call) => {
    const facts = objectForm(call.outputFacts ?? call.output);
    if (!hasSucceeded(call, facts)) return [];
    const input = record(call.toolInput);
    const fields = isFileEdit(text(call.toolName)) ? pathInputs(text(call.toolName)) : [];
    const written = fields.map((name) => text(input[name]).trim()).find(Boolean);
    return [
      written,
      facts.output_path,
      facts.outputPath,
      ...list(facts.artifacts).map((artifact) => record(artifact).path),
    ];
  });
  return [...new Set(paths.map((path) => text(path).trim()).filter(Boolean))];
}

function hasSucceeded({ isError, status }: ToolCallRecord, facts: Loose): boolean {
  if (isError || (status !== 'success' && status !== 'completed')) return false;
  const hasFailedExit = typeof facts.exit_code === 'number' && facts.exit_code !== 0;
  return facts.success !== false && facts.ok !== false && !facts.error && !hasFailedExit;
}

/** An object, or the one whose JSON a text holds. */
function objectForm(value: unknown): Loose {
  if (typeof value !== 'string') return record(value);
  return value.trimStart().startsWith('{') ? record(jsonIn(value)) : {};
}
