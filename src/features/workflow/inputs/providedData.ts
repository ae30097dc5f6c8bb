// What data somebody gave along with a request: files named by their paths or added to the message, and pasted tables. A run
// works with these and no others.

import { existsSync } from 'node:fs';
import { splitAttachedTexts } from '../../../base/documents/attachedText.ts';
import { expandHome } from '../../../base/places/expandHome.ts';
import { withoutAttachments } from '../../../bridge/vocabulary/attachments.ts';
import { DATA_FILE_RE, mentionedDataFiles } from './mentionedFiles.ts';
import { countPastedTables } from './pastedTables.ts';

export interface ProvidedData {
  /** As they were named. */
  readonly files: readonly string[];
  /** Named, but not there. */
  readonly missingFiles: readonly string[];
  /** Names of files that came with the message. */
  readonly attachments: readonly string[];
  readonly tables: number;
}

/** Nothing where somebody gave none. */
export function detectProvidedData(
  text: string,
  { exists = isThere }: { readonly exists?: (path: string) => boolean } = {},
): ProvidedData | undefined {
  const { said, names } = splitAttachedTexts(text);
  const { text: words, attachments: added } = withoutAttachments(said);
  const addedFiles = added.map(({ path }) => path).filter((path) => DATA_FILE_RE.test(path));
  const named = [...new Set([...mentionedDataFiles(words), ...addedFiles])];
  const { files = [], missingFiles = [] } = Object.groupBy(named, (path) => (exists(path) ? 'files' : 'missingFiles'));
  const attachments = [...new Set([...added.map(({ name }) => name), ...names])];
  const tables = countPastedTables(words);
  return named.length + attachments.length + tables > 0 ? { files, missingFiles, attachments, tables } : undefined;
}

const isThere = (path: string) => existsSync(expandHome(path));
