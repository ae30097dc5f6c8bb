// Tools that read and write single files. An edit names text that stands exactly once in the file, or changes nothing.

import { type Stats, statSync } from 'node:fs';
import { chmod, readFile, realpath } from 'node:fs/promises';
import { relative } from 'node:path';
import { decodeTextBytes } from '../../src/base/documents/textDecoding.ts';
import { writeFileAtomic } from '../../src/base/files/atomicWrite.ts';
import { replaceText } from '../../src/base/files/sharedFile.ts';
import { type Loose, number, text } from '../../src/base/loose.ts';
import { MASK } from '../home/secretMask.ts';
import { diffOf } from './change.ts';
import { fields, pathIn, type Tool, type ToolContext } from './tool.ts';

const MAX_LINES = 2000;
const MAX_CHARS = 36_000;
const MAX_BYTES = 20 * 1024 * 1024;
const BYTE_ORDER_MARK = '\ufeff';
/** A text under such a name would be a file that nobody can open. */
const DOCUMENT = /\.(?:docx|xlsx|pptx|odt|ods|odp|pdf)$/i;
/** In the agent's home. The desktop changes them, too. */
const SHARED_SETTINGS = ['config.yaml', '.env'];
const NOT_TEXT =
  'This is not a text file. Documents of Word, Excel or PowerPoint, PDFs and pictures are read and made by a program: look with a command for what is installed, such as Python with its libraries, pdftotext or LibreOffice.';

export const readTool: Tool = {
  name: 'read_file',
  toolset: 'file',
  access: 'read',
  description: 'Reads a text file. A long one comes in parts: use "offset" to read on.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    'offset?': ['number', 'First line to read, counted from 1'],
    'limit?': ['number', 'Number of lines'],
  }),
  async run(input, context) {
    const lines = decoded(await readBytes(pathIn(input, context))).text.split('\n');
    const first = Math.max(1, Math.floor(number(input.offset, 1)));
    const count = Math.min(MAX_LINES, Math.max(1, number(input.limit, MAX_LINES)));
    const shown = fitting(lines.slice(first - 1, first - 1 + count));
    if (shown.length === lines.length) return shown.join('\n') || '[The file is empty.]';
    if (shown.length === 0) return `[The file has only ${lines.length} lines.]`;
    return `${shown.join('\n')}\n[Lines ${first} to ${first - 1 + shown.length} of ${lines.length}.]`;
  },
};

/** At least one line, and no more of them than a reply to the model holds. */
function fitting(lines: readonly string[]): readonly string[] {
  let size = 0;
  const end = lines.findIndex((line, index) => {
    size += line.length + 1;
    return index > 0 && size > MAX_CHARS;
  });
  return end < 0 ? lines : lines.slice(0, end);
}

export const writeTool: Tool = {
  name: 'write_file',
  toolset: 'file',
  access: 'write',
  description: 'Creates a text file, or replaces the whole content of one. Missing folders are created.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    content: ['string', 'The whole new content'],
  }),
  async preview(input, context) {
    const path = pathIn(input, context);
    const before = statsOf(path) ? decodeTextBytes(await readBytes(path)).text : '';
    const content = text(input.content);
    if (content.includes(MASK) && context.mask(before) !== before) {
      throw new Error(
        `${path} holds keys, which you see as "${MASK}". Written back like that they would be lost. Nothing was done. Change single lines with edit_file.`,
      );
    }
    return [{ path, diff: diffOf(before, content) }];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    const before = statsOf(path) ? await readBytes(path) : Buffer.alloc(0);
    // Without its mark Excel misreads a table that had one.
    await replaceFile(path, markOf(before) + text(input.content), before, context);
    return `Wrote ${path}.`;
  },
};

export const editTool: Tool = {
  name: 'edit_file',
  toolset: 'file',
  access: 'write',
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
    const before = decoded(await readBytes(path)).text;
    return [{ path, diff: diffOf(before, edited(before, input)) }];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    const bytes = await readBytes(path);
    const { text: before, encoding } = decoded(bytes);
    if (encoding !== 'utf-8') {
      throw new Error(`${path} is encoded in ${encoding}: read it and write it anew with write_file, as UTF-8.`);
    }
    await replaceFile(path, markOf(bytes) + edited(before, input), bytes, context);
    return `Changed ${path}.`;
  },
};

const markOf = (bytes: Buffer) => (bytes.subarray(0, 3).toString() === BYTE_ORDER_MARK ? BYTE_ORDER_MARK : '');

/** Nothing when there is none yet. */
function statsOf(path: string): Stats | undefined {
  if (DOCUMENT.test(path)) throw new Error(NOT_TEXT);
  const found = statSync(path, { throwIfNoEntry: false });
  if (found?.isDirectory()) throw new Error(`${path} is a folder: use list_directory.`);
  // Reading a pipe or a device may never end, and no file may take its place.
  if (found && !found.isFile()) throw new Error(`${path} is a pipe or a device, not a file.`);
  return found;
}

async function readBytes(path: string): Promise<Buffer> {
  const found = statsOf(path);
  if (!found) throw new Error(`${path} doesn't exist.`);
  if (found.size > MAX_BYTES) throw new Error(`${path} is too large (${found.size} bytes): use a command on it.`);
  return readFile(path);
}

function decoded(bytes: Buffer): ReturnType<typeof decodeTextBytes> {
  const found = decodeTextBytes(bytes);
  if (found.text.includes('\0')) throw new Error(NOT_TEXT);
  return found;
}

/** Links and permissions stay as they are. */
async function replaceFile(path: string, content: string, before: Buffer, { home }: ToolContext): Promise<void> {
  if (SHARED_SETTINGS.includes(relative(home, path))) {
    if (replaceText(path, content, before.toString())) return;
    throw new Error(`${path} was changed by the application meanwhile. Nothing was written. Read it again first.`);
  }
  const existing = statsOf(path);
  if (!existing) return writeFileAtomic(path, content, { mode: 0o666 });
  const target = await realpath(path);
  await writeFileAtomic(target, content);
  await chmod(target, existing.mode & 0o7777);
}

function edited(content: string, input: Loose): string {
  const hasWindowsLines = content.includes('\r\n');
  const inFileStyle = (part: string) => (hasWindowsLines ? part.replace(/\r?\n/g, '\r\n') : part);
  const old = inFileStyle(text(input.old_text));
  const parts = old ? content.split(old) : [];
  if (parts.length < 2) throw new Error(notFound(content, old));
  if (parts.length > 2 && input.replace_all !== true) {
    throw new Error(
      `"old_text" stands ${parts.length - 1} times in the file. Nothing was changed. Take in more lines around the place you mean, or set "replace_all".`,
    );
  }
  return parts.join(inFileStyle(text(input.new_text)));
}

/** Most failed edits differ in blanks only: then the file's own lines are the answer. */
function notFound(content: string, old: string): string {
  const wanted = old
    .trim()
    .split('\n')
    .map((line) => line.trim());
  const lines = content.split('\n');
  const at = lines.findIndex((_, index) => wanted.every((line, offset) => lines[index + offset]?.trim() === line));
  const nothing = '"old_text" doesn\'t stand in the file. Nothing was changed.';
  if (!old || at < 0) return `${nothing} Read the file again and copy the text exactly.`;
  return `${nothing} These lines differ from it only in blanks:\n${lines.slice(at, at + wanted.length).join('\n')}`;
}
