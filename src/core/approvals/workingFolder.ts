// Edits inside the working folder are what an AI employee is there for: they needn't be asked about one by one.

import { resolveWithinRoot } from '../../base/files/insideRoot.ts';
import { record, text } from '../../base/loose.ts';
import type { ToolCallAssessment } from './call/assess.ts';
import { WRITTEN_RUNS_LATER } from './command/filesRunLater.ts';
import { isFileEdit } from './toolNames.ts';

export interface FileCall {
  readonly toolName: string;
  readonly toolInput: unknown;
  readonly subjects: ToolCallAssessment['subjects'];
  readonly fileChanges?: readonly { readonly path: string }[];
}

const CWD_KEYS = ['cwd', 'workdir', 'work_dir', 'working_directory', 'workingDirectory', 'working_dir'];

/** The folder that a call's own arguments name. */
export const folderNamedBy = (toolInput: unknown): string | undefined =>
  CWD_KEYS.map((key) => text(record(toolInput)[key]).trim()).find((folder) => folder !== '');

/** True when the call edits files and all of them lie in the folder, also behind links. */
export function editsOnlyInside(
  folder: string,
  { toolName, toolInput, subjects, fileChanges = [] }: FileCall,
): boolean {
  // Its paths would start from a folder that the agent chose.
  if (!isFileEdit(toolName) || folderNamedBy(toolInput) !== undefined) return false;
  const named = subjects.filter(({ category }) => category === 'path').map((subject) => subject.text);
  // "~" is the user's home for some tools.
  const isInside = (path: string) => {
    const found = resolveWithinRoot(folder, path);
    return !path.startsWith('~') && found.ok && !WRITTEN_RUNS_LATER.test(found.realPath);
  };
  return named.length > 0 && [...named, ...fileChanges.map(({ path }) => path)].every(isInside);
}
