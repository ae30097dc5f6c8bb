// The user's text files, which are also somebody else's: read in the encoding that they have, and changed so that
// encoding, line breaks, links, rights and group stay. A file takes a new text only while it still holds the old one.

import {
  chmodSync,
  chownSync,
  closeSync,
  openSync,
  readFileSync,
  realpathSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { open, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import iconv from 'iconv-lite';
import { sha256Hex } from '../../src/base/digest.ts';
import { guessText } from '../../src/base/documents/messages/languageDecoding.ts';
import { decodeTextBytes } from '../../src/base/documents/textDecoding.ts';
import { temporaryBeside, writeFileAtomicSync } from '../../src/base/files/atomicWrite.ts';
import { takeTurn } from '../../src/base/files/sharedFile.ts';
import { formatterLocale } from '../../src/base/texts/uiLocale.ts';

const PIECE_BYTES = 1024 * 1024;
const MAX_LINE_CHARS = 16 * 1024 * 1024;

export interface TextFile {
  readonly path: string;
  readonly bytes: Buffer;
  /** Without a byte order mark. */
  readonly text: string;
  readonly encoding: string;
  readonly hasMark: boolean;
  /** Which language the encoding belongs to is a guess: only its ASCII characters are sure. */
  readonly isGuess: boolean;
}

/** Nothing when the bytes are no text. */
export function textOf(bytes: Buffer, path = ''): TextFile | undefined {
  const { text, encoding } = decodeTextBytes(bytes);
  if (text.includes('\0')) return undefined;
  const read = encoding === 'gb18030' ? guessText(bytes, [formatterLocale()]) : { text, encoding };
  return {
    ...{ path, bytes, ...read, isGuess: read.encoding !== encoding },
    hasMark: /^(?:efbbbf|fffe|feff)/.test(bytes.subarray(0, 3).toString('hex')),
  };
}

const encoded = (text: string, { encoding, hasMark }: Pick<TextFile, 'encoding' | 'hasMark'>): Buffer =>
  iconv.encode(text, encoding, { addBOM: hasMark });

/** As the file would have it: its line breaks, if it has one kind. */
export function inStyleOf(text: string, before: string): string {
  const isWindows = before.includes('\r\n') && !/(?<!\r)\n/.test(before);
  return isWindows ? text.replace(/\r?\n/g, '\r\n') : text;
}

/**
 * Gives what the file now holds; nothing when it has changed since it was read: then it stays as it is. Throws when the
 * text can't be kept in it.
 */
export function replaceText(file: TextFile, next: string): Buffer | undefined {
  const { path, bytes, text, encoding, isGuess } = file;
  const isKept = encoded(text, file).equals(bytes);
  if (!isKept || (isGuess && hasForeignLetters(next, text))) {
    throw new Error(
      `Nobody knows for certain how ${path} is encoded (perhaps ${encoding}). Nothing was written, since letters with accents could be lost. Ask the user, then convert it with a command.`,
    );
  }
  const written = encoded(next, file);
  return replaceBytes(path, written, bytes) ? written : undefined;
}

/** Letters beyond ASCII that the old text doesn't have. */
const hasForeignLetters = (next: string, text: string) => {
  const known = new Set(text);
  return [...new Set(next)].some((letter) => letter > '\x7f' && !known.has(letter));
};

function replaceBytes(path: string, next: Buffer, base: Buffer): boolean {
  const target = realpathSync.native(path);
  const { mode, uid, gid } = statSync(target);
  // The system asks only for the folder's rights, and lets an administrator do anything.
  if (!(mode & 0o222) || !isWritable(target)) throw new Error(`${path} is write-protected. Nothing was done.`);
  const changed = new Error('The file was changed meanwhile');
  using turn = new DisposableStack();
  const lookAgain = () => {
    turn.use(takeTurn(join(tmpdir(), `quorvane-${sha256Hex(target).slice(0, 32)}`)));
    if (!readFileSync(target).equals(base)) throw changed;
  };
  let isPrepared = false;
  const beforeCommit = (temporary: string) => {
    if (process.platform !== 'win32') chownSync(temporary, uid, gid);
    chmodSync(temporary, mode & 0o7777);
    isPrepared = true;
    lookAgain();
  };
  try {
    writeFileAtomicSync(target, next, { beforeCommit, tmpPath: temporaryBeside(target, `.tmp-${process.pid}`) });
    return true;
  } catch (error) {
    if (error === changed) return false;
    if (isPrepared || !/^(?:EACCES|EPERM|EROFS)$/.test(String((error as NodeJS.ErrnoException).code))) throw error;
  }
  // No other file can take its place with the same owner and group: it is written where it stands.
  try {
    lookAgain();
    writeFileSync(target, next);
    return true;
  } catch (error) {
    if (error === changed) return false;
    throw error;
  }
}

function isWritable(path: string): boolean {
  try {
    closeSync(openSync(path, 'r+'));
    return true;
  } catch (error) {
    if (/^(?:EACCES|EPERM|EROFS)$/.test(String((error as NodeJS.ErrnoException).code))) return false;
    throw error;
  }
}

export async function readTextFile(path: string): Promise<TextFile | undefined> {
  return textOf(await readFile(path), path);
}

/** The lines of a file of any size, many at a time. Ends at once with a file that is no text. */
export async function* linesOf(path: string): AsyncGenerator<readonly string[]> {
  await using file = await open(path);
  const piece = Buffer.alloc(PIECE_BYTES);
  let decoder: TextDecoder | undefined;
  let rest = '';
  for (;;) {
    const { bytesRead } = await file.read(piece, 0, PIECE_BYTES);
    const bytes = piece.subarray(0, bytesRead);
    if (!decoder) {
      const { text, encoding } = decodeTextBytes(bytes, { truncated: bytesRead === PIECE_BYTES });
      if (text.includes('\0')) return;
      decoder = new TextDecoder(encoding);
    }
    rest += decoder.decode(bytes, { stream: bytesRead > 0 });
    const lines = rest.split('\n');
    rest = bytesRead > 0 && rest.length < MAX_LINE_CHARS ? (lines.pop() ?? '') : '';
    yield lines;
    if (bytesRead === 0) return;
  }
}
