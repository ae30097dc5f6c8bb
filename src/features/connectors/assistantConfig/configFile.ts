// Reads the settings files of other assistants: JSON, in which people leave remarks and commas too many, and TOML.

import { readFileSync, statSync } from 'node:fs';
import { parse } from 'smol-toml';
import stripJsonComments from 'strip-json-comments';
import { type Loose, record } from '../../../base/loose.ts';

const MAX_FILE_BYTES = 2 * 1024 * 1024;

/** Nothing when it is no file, too large, or can't be read. */
export function defaultReadText(path: string, maxBytes = MAX_FILE_BYTES): string | undefined {
  try {
    const file = statSync(path);
    if (!file.isFile() || file.size > maxBytes) return undefined;
    return readFileSync(path, 'utf8').replace(/^\ufeff/, '');
  } catch {
    return undefined; // whoever asks says that the file couldn't be read
  }
}

/** Fails when the text is neither. */
export const parseConfig = (path: string, content: string): Loose =>
  record(
    path.endsWith('.toml')
      ? parse(content, { integersAsBigInt: 'asNeeded' })
      : JSON.parse(stripJsonComments(content, { trailingCommas: true })),
  );
