// Tools that read and write single files. An edit names text that stands exactly once in the file, or changes nothing. What
// others write meanwhile is never lost: an edit is made anew, and a whole file is replaced only by whoever knows it.

import { lstatSync, type Stats, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { relative } from 'node:path';
import { sha256Hex } from '../../src/base/digest.ts';
import { writeFileAtomic } from '../../src/base/files/atomicWrite.ts';
import { replaceText as replaceSharedText } from '../../src/base/files/sharedFile.ts';
import { type Loose, number, text } from '../../src/base/loose.ts';
import { MASK } from '../home/secretMask.ts';
import { diffOf } from './change.ts';
import { documentText, isReadableDocument } from './documentText.ts';
import { edited } from './edit.ts';
import { inStyleOf, linesOf, replaceText, type TextFile, textOf } from './textFile.ts';
import { fields, pathIn, type Tool, type ToolContext } from './tool.ts';

const MAX_LINES = 2000;
const MAX_CHARS = 36_000;
/** A larger file isn't changed, and read only as far as it is shown. */
const MAX_BYTES = 20 * 1024 * 1024;
/** So often somebody else may write between a look at the file and its change. */
const MAX_ATTEMPTS = 50;
/** A text under such a name would be a file that nobody can open. */
const DOCUMENT = /\.(?:docx|xlsx|pptx|odt|ods|odp|pdf)$/i;
/** In the agent's home. The desktop changes them, too. */
const SHARED_SETTINGS = ['config.yaml', '.env'];
const NOT_TEXT =
  'This is not a text file. Documents of Word, Excel or PowerPoint, PDFs and pictures are made and changed by a program: look with a command for what is installed, such as Python with its libraries or LibreOffice.';

export const readTool: Tool<'read_file'> = {
  name: 'read_file',
  description:
    'Reads a text file, or the text of a PDF, Word, Excel, PowerPoint or mail file. A long one comes in parts: use "offset", and "column" in a long line, to read on.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    'offset?': ['number', 'First line to read, counted from 1'],
    'limit?': ['number', 'Number of lines'],
    'column?': ['number', 'Character at which the first line begins, counted from 1'],
  }),
  async run(input, context) {
    const path = pathIn(input, context);
    const isDocument = isReadableDocument(path);
    const { size } = isDocument ? existing(path, fileAt) : existing(path);
    const first = Math.max(1, Math.floor(number(input.offset, 1)));
    const column = Math.max(1, Math.floor(number(input.column, 1)));
    const count = Math.min(MAX_LINES, Math.max(1, number(input.limit, MAX_LINES)));
    if (size > MAX_BYTES && !isDocument) {
      return shown(await someLines(path, first - 1, count), { first, column, isMore: true });
    }
    const lines = (isDocument ? await documentText(path) : await wholeText(path, context)).split('\n');
    const part = lines.slice(first - 1, first - 1 + count);
    return shown(part, { first, column, total: lines.length, isMore: first - 1 + part.length < lines.length });
  },
};

async function wholeText(path: string, context: ToolContext): Promise<string> {
  const file = await readText(path);
  remember(file, context);
  return file.text;
}

async function someLines(path: string, skipped: number, count: number): Promise<readonly string[]> {
  const lines: string[] = [];
  let size = 0;
  let position = 0;
  for await (const piece of linesOf(path)) {
    for (const line of piece.slice(Math.max(0, skipped - position))) {
      lines.push(line);
      size += line.length;
      if (lines.length === count || size > MAX_CHARS) return lines;
    }
    position += piece.length;
  }
  if (position === 0) throw new Error(NOT_TEXT);
  return lines;
}

interface Part {
  readonly first: number;
  readonly column: number;
  readonly total?: number;
  readonly isMore: boolean;
}

/** As many lines as a reply to the model holds, or a part of one, and how to read on. */
function shown([line = '', ...others]: readonly string[], { first, column, total, isMore }: Part): string {
  const ofAll = total === undefined ? '' : ` of ${total}`;
  if (total !== undefined && first > total) return `[The file has only ${total} lines.]`;
  const rest = line.slice(column - 1);
  if (rest.length > MAX_CHARS) {
    const end = column - 1 + MAX_CHARS;
    return `${rest.slice(0, MAX_CHARS)}\n[Line ${first}${ofAll}, characters ${column} to ${end} of ${line.length}. Read on with "offset": ${first}, "column": ${end + 1}.]`;
  }
  const fitting = [rest];
  let size = rest.length;
  for (const other of others) {
    size += other.length + 1;
    if (size > MAX_CHARS) break;
    fitting.push(other);
  }
  const isWhole = first === 1 && column === 1 && !isMore && fitting.length === others.length + 1;
  if (isWhole) return fitting.join('\n') || '[The file is empty.]';
  return `${fitting.join('\n')}\n[Lines ${first} to ${first - 1 + fitting.length}${ofAll}.]`;
}

export const writeTool: Tool<'write_file'> = {
  name: 'write_file',
  description:
    'Creates a text file, or replaces the whole content of one that you have read. Missing folders are created.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    content: ['string', 'The whole new content'],
  }),
  async preview(input, context) {
    const path = pathIn(input, context);
    const content = text(input.content);
    const before = statsOf(path) ? (await knownText(path, context)).text : '';
    if (content.includes(MASK) && context.mask(before) !== before) {
      throw new Error(
        `${path} holds keys, which you see as "${MASK}". Written back like that they would be lost. Nothing was done. Change single lines with edit_file.`,
      );
    }
    return [{ path, diff: diffOf(before, inStyleOf(content, before)) }];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    const content = text(input.content);
    const file = statsOf(path) && (await knownText(path, context));
    const bytes = file ? replace(file, inStyleOf(content, file.text), context) : await create(path, content);
    if (!bytes) throw new Error(changedMeanwhile(path));
    remember({ path, bytes }, context);
    return `Wrote ${path}.`;
  },
};

/** Nothing when somebody else has made it meanwhile. */
async function create(path: string, content: string): Promise<Buffer | undefined> {
  let isFree = true;
  await writeFileAtomic(path, content, { mode: 0o666 }, () => {
    isFree = statsOf(path) === undefined;
    return isFree;
  });
  return isFree ? Buffer.from(content) : undefined;
}

export const editTool: Tool<'edit_file'> = {
  name: 'edit_file',
  description:
    'Replaces a piece of a text file. "old_text" must stand exactly once in the file, with the same indentation: take in enough lines around the change to make it unique.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    old_text: ['string', 'The text to replace, exactly as it stands in the file'],
    new_text: ['string', 'What takes its place'],
    'replace_all?': ['boolean', 'Replace every occurrence'],
  }),
  async preview(input, context) {
    const path = pathIn(input, context);
    const { text: before } = await readText(path);
    return [{ path, diff: diffOf(before, edited(before, editIn(input))) }];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
      const file = await readText(path);
      const bytes = replace(file, edited(file.text, editIn(input)), context);
      if (!bytes) continue;
      // Whoever knew all of it still does.
      if (context.knownFiles.get(path) === sha256Hex(file.bytes)) remember({ path, bytes }, context);
      return `Changed ${path}.`;
    }
    throw new Error(changedMeanwhile(path));
  },
};

const editIn = ({ old_text, new_text, replace_all }: Loose) => ({
  old: text(old_text),
  next: text(new_text),
  replacesAll: replace_all === true,
});

const changedMeanwhile = (path: string) =>
  `${path} was changed by somebody else meanwhile. Nothing was written. Read it again first.`;

/** Nothing when there is none yet. */
function statsOf(path: string): Stats | undefined {
  if (DOCUMENT.test(path)) throw new Error(NOT_TEXT);
  return fileAt(path);
}

function fileAt(path: string): Stats | undefined {
  const found = statSync(path, { throwIfNoEntry: false });
  if (found?.isDirectory()) throw new Error(`${path} is a folder: use list_directory.`);
  // Reading a pipe or a device may never end, and no file may take its place.
  if (found && !found.isFile()) throw new Error(`${path} is a pipe or a device, not a file.`);
  // Perhaps its drive isn't plugged in: a new file in its place would part the user from the old one.
  if (!found && lstatSync(path, { throwIfNoEntry: false }))
    throw new Error(`${path} is a link that leads nowhere now.`);
  return found;
}

function existing(path: string, look = statsOf): Stats {
  const found = look(path);
  if (!found) throw new Error(`${path} doesn't exist.`);
  return found;
}

async function readText(path: string): Promise<TextFile> {
  const { size } = existing(path);
  if (size > MAX_BYTES) throw new Error(`${path} is too large to change (${size} bytes): use a command on it.`);
  const file = textOf(await readFile(path), path);
  if (!file) throw new Error(NOT_TEXT);
  return file;
}

const remember = ({ path, bytes }: Pick<TextFile, 'path' | 'bytes'>, { knownFiles }: ToolContext) =>
  knownFiles.set(path, sha256Hex(bytes));

/** What stands in a file that is to be replaced as a whole: nobody writes over what he hasn't seen. */
async function knownText(path: string, { knownFiles }: ToolContext): Promise<TextFile> {
  const file = await readText(path);
  const known = knownFiles.get(path);
  if (file.bytes.length === 0 || known === sha256Hex(file.bytes)) return file;
  const reason = known ? 'was changed since you last read it' : "exists, and you haven't read it";
  throw new Error(`${path} ${reason}. Nothing was done. Read it first, so that nothing of it gets lost.`);
}

/** What the file now holds; nothing when somebody else was faster. */
function replace(file: TextFile, next: string, { home }: ToolContext): Buffer | undefined {
  if (!SHARED_SETTINGS.includes(relative(home, file.path))) return replaceText(file, next);
  const content = `${file.hasMark ? '\ufeff' : ''}${next}`;
  return replaceSharedText(file.path, content, file.bytes.toString()) ? Buffer.from(content) : undefined;
}
