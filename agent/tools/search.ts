// Tools that look through folders.

import { glob, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { setFlagsFromString } from 'node:v8';
import { decodeTextBytes } from '../../src/base/documents/textDecoding.ts';
import { text } from '../../src/base/loose.ts';
import { fields, isWithin, pathIn, type Tool } from './tool.ts';

const MAX_ENTRIES = 1000;
const MAX_MATCHES = 200;
const MAX_LINE_CHARS = 300;
const FILES_AT_ONCE = 16;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
/** Nobody looks for their own work in there. */
const skippedFolders = new Set(['.git', '.hg', '.svn', '.venv', '__pycache__', 'node_modules']);

// Some patterns would keep the usual engine busy for hours with a single line. After a while another one takes over.
setFlagsFromString('--enable-experimental-regexp-engine-on-excessive-backtracks');

export const listTool: Tool = {
  name: 'list_directory',
  toolset: 'file',
  access: 'read',
  description: 'Lists a folder: files with their size in bytes, folders with "/" behind their name.',
  parameters: fields({ 'path?': ['string', 'Folder; the working folder when absent'] }),
  async run(input, context) {
    const folder = pathIn(input, context);
    const entries = await readdir(folder, { withFileTypes: true });
    const lines = entries.slice(0, MAX_ENTRIES).map(async (entry) => {
      if (entry.isDirectory()) return `${entry.name}/`;
      const found = await stat(join(folder, entry.name)).catch(() => undefined);
      return found?.isDirectory() ? `${entry.name}/` : `${entry.name} (${found?.size ?? 'broken link'})`;
    });
    const rest = entries.length > MAX_ENTRIES ? [`[${entries.length - MAX_ENTRIES} more]`] : [];
    return [...(await Promise.all(lines)), ...rest].join('\n') || '[The folder is empty.]';
  },
};

export const searchTool: Tool = {
  name: 'search_files',
  toolset: 'file',
  access: 'read',
  description:
    'Finds files by name, or lines in files. Gives "path:line: text" for each match of "pattern"; without a pattern, the paths that match "files".',
  parameters: fields({
    'pattern?': ['string', 'JavaScript regular expression for a line'],
    'files?': ['string', 'Glob for the files to look at, such as "*.md" at any depth or "docs/*.md"'],
    'path?': ['string', 'Folder or file to search; the working folder when absent'],
  }),
  async run(input, context) {
    const pattern = text(input.pattern) ? patternOf(text(input.pattern)) : undefined;
    const found: string[] = [];
    const files = Readable.from(filesIn(pathIn(input, context), text(input.files) || '*'));
    const look = async (path: string) => (pattern ? linesIn(path, pattern) : [path]);
    for await (const matches of files.map(look, { concurrency: FILES_AT_ONCE, signal: context.signal })) {
      found.push(...matches);
      if (found.length > MAX_MATCHES)
        return `${found.slice(0, MAX_MATCHES).join('\n')}\n[More matches: search closer.]`;
    }
    return found.join('\n') || '[Nothing found.]';
  },
};

/** Strict only where names of characters demand it: most patterns are written for laxer engines. */
const patternOf = (written: string) => new RegExp(written, /\\[pu]\{/i.test(written) ? 'u' : '');

async function* filesIn(place: string, pattern: string): AsyncGenerator<string> {
  if ((await stat(place)).isFile()) {
    yield place;
    return;
  }
  const entries = glob(/[\\/]/.test(pattern) ? pattern : `**/${pattern}`, {
    cwd: place,
    withFileTypes: true,
    exclude: (entry) => skippedFolders.has(entry.name),
  });
  for await (const entry of entries) {
    const path = join(entry.parentPath, entry.name);
    // A pattern or a link may lead out of the folder that the call was allowed for.
    if (entry.isFile() && isWithin([place], path)) yield path;
  }
}

async function linesIn(path: string, pattern: RegExp): Promise<string[]> {
  const found = await stat(path).catch(() => undefined);
  if (!found || found.size > MAX_FILE_BYTES) return [];
  // A file that can't be read doesn't stop the search.
  const bytes = await readFile(path).catch(() => Buffer.alloc(0));
  if (bytes.includes(0)) return [];
  return decodeTextBytes(bytes)
    .text.split(/\r?\n/)
    .flatMap((line, index) =>
      pattern.test(line) ? [`${path}:${index + 1}: ${line.trim().slice(0, MAX_LINE_CHARS)}`] : [],
    );
}
