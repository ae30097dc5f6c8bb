// Edits inside the working folder are what an AI employee is there for: they needn't be asked about one by one.

import { resolveWithinRoot } from '../../base/files/insideRoot.ts';
import type { ToolCallAssessment } from './call/assess.ts';
import { WRITE_TOOLS } from './toolNames.ts';

export const isFileEdit = (toolName: string): boolean => WRITE_TOOLS.has(toolName.trim().toLowerCase());

/** True when the call edits files and all of them lie in the folder, also behind links. */
export function editsOnlyInside(
  folder: string,
  toolName: string,
  subjects: ToolCallAssessment['subjects'],
  fileChanges: readonly { readonly path: string }[] = [],
): boolean {
  const named = subjects.filter(({ category }) => category === 'path').map(({ text }) => text);
  const paths = [...named, ...fileChanges.map(({ path }) => path)];
  // "~" is the user's home for some tools.
  const isInside = (path: string) => !path.startsWith('~') && resolveWithinRoot(folder, path).ok;
  return isFileEdit(toolName) && named.length > 0 && paths.every(isInside);
}
