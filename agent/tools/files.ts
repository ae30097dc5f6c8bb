// Tools that read and write single files. An edit names text that stands exactly once in the file, or changes nothing.

import { existsSync, readFileSync, statSync } from 'node:fs';
import { chmod, readFile, realpath } from 'node:fs/promises';
import { decodeTextBytes } from '../../src/base/documents/textDecoding.ts';
import { writeFileAtomic } from '../../src/base/files/atomicWrite.ts';
import { type Loose, number, text } from '../../src/base/loose.ts';
import { diffOf } from './change.ts';
import { fields, pathIn, type Tool } from './tool.ts';

const MAX_LINES = 2000;
const MAX_BYTES = 20 * 1024 * 1024;
const BYTE_ORDER_MARK = '\ufeff';

export const readTool: Tool = {
  name: 'read_file',
  toolset: 'file',
  access: 'read',
  description: `Reads a text file. At most ${MAX_LINES} lines at a time: use "offset" to read on.`,
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    'offset?': ['number', 'First line to read, counted from 1'],
    'limit?': ['number', 'Number of lines'],
  }),
  async run(input, context) {
    const lines = decoded(await readBytes(pathIn(input, context))).text.split('\n');
    const first = Math.max(1, Math.floor(number(input.offset, 1)));
    const last = Math.min(lines.length, first - 1 + Math.min(MAX_LINES, Math.max(1, number(input.limit, MAX_LINES))));
    const isWhole = first === 1 && last === lines.length;
    const shown = lines.slice(first - 1, last).join('\n');
    if (isWhole) return shown || '[The file is empty.]';
    return `${shown}\n[Lines ${first} to ${last} of ${lines.length}.]`;
  },
};

export const writeTool: Tool = {
  name: 'write_file',
  toolset: 'file',
  access: 'write',
  description: 'Creates a text file, or replaces the whole content of one. Missing folders are created.',
  parameters: fields({
    path: ['string', 'File, absolute or relative to the working folder'],
    content: ['string', 'The whole new content'],
  }),
  preview(input, context) {
    const path = pathIn(input, context);
    return [
      { path, diff: diffOf(existsSync(path) ? decodeTextBytes(readFileSync(path)).text : '', text(input.content)) },
    ];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    await replaceFile(path, text(input.content));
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
  preview(input, context) {
    const path = pathIn(input, context);
    const before = decodeTextBytes(readFileSync(path)).text;
    return [{ path, diff: diffOf(before, edited(before, input)) }];
  },
  async run(input, context) {
    const path = pathIn(input, context);
    const bytes = await readBytes(path);
    const { text: before, encoding } = decoded(bytes);
    if (encoding !== 'utf-8') {
      throw new Error(`${path} is encoded in ${encoding}: read it and write it anew with write_file, as UTF-8.`);
    }
    const mark = bytes.subarray(0, 3).toString() === BYTE_ORDER_MARK ? BYTE_ORDER_MARK : '';
    await replaceFile(path, mark + edited(before, input));
    return `Changed ${path}.`;
  },
};

async function readBytes(path: string): Promise<Buffer> {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found) throw new Error(`${path} doesn't exist.`);
  if (found.isDirectory()) throw new Error(`${path} is a folder: use list_directory.`);
  if (found.size > MAX_BYTES) throw new Error(`${path} is too large (${found.size} bytes): use a command on it.`);
  return readFile(path);
}

function decoded(bytes: Buffer): ReturnType<typeof decodeTextBytes> {
  const found = decodeTextBytes(bytes);
  if (found.text.includes('\0')) throw new Error('This is not a text file.');
  return found;
}

/** Links and permissions stay as they are. */
async function replaceFile(path: string, content: string): Promise<void> {
  const existing = statSync(path, { throwIfNoEntry: false });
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
