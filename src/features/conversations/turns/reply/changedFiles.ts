// The files that one recorded reply changed: those that the agent reported, and those that its write tools name.

import { list, record, text } from '../../../../base/loose.ts';
import { isFileEdit, pathInputs } from '../../../../core/approvals/toolNames.ts';
import type { Utterance } from '../../transcripts/utterance.ts';

const MAX_PATH = 4096;
/** Their input is the patch, which names the files. */
const PATCH_TOOLS: ReadonlySet<string> = new Set(['apply_patch', 'patch']);
const PATCH_HEADER = /^\*\*\* (?:Update|Add|Delete) File: (.+)$/gm;

/** Each once, in the order in which they come up. */
export function changedFilesOfUtterance({ meta, toolCalls }: Pick<Utterance, 'meta' | 'toolCalls'>): readonly string[] {
  const reported = list(meta?.turnDiff).map((file) => text(record(file).path));
  const written = list(toolCalls).map(record).filter(hasWritten).flatMap(pathsOfCall);
  return [...new Set([...reported, ...written])].filter((path) => path !== '');
}

function hasWritten({ toolName, status, isError }: ReturnType<typeof record>): boolean {
  const name = text(toolName);
  return (isFileEdit(name) || PATCH_TOOLS.has(name.trim().toLowerCase())) && status !== 'error' && isError !== true;
}

function pathsOfCall({ toolName, toolInput }: ReturnType<typeof record>): readonly string[] {
  const input = record(toolInput);
  const named =
    pathInputs(text(toolName))
      .map((key) => text(input[key]))
      .find(isPath) ?? '';
  const patch = text(input.patch, text(input.input));
  const patched = [...patch.matchAll(PATCH_HEADER)].map(([, path = '']) => path);
  return [named, ...patched.filter(isPath)].map((path) => path.trim());
}

const isPath = (value: string): boolean => value.trim() !== '' && value.length <= MAX_PATH;
