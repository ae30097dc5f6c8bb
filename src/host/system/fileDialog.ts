// Asks for files and folders through the system's own dialogs, each in a process of its own: what other programs have
// hooked into such dialogs can't take the application down. At most one is open at a time. No text passes through a shell.

import { execFile } from 'node:child_process';
import { statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute } from 'node:path';
import type { Fail } from '../failure.ts';
import type { Window } from '../index.ts';
import { type DialogProgram, dialogPrograms, type Place, SEPARATOR } from './dialogPrograms.ts';

export interface FileFilter {
  readonly name: string;
  /** Without dots; "*" is any file. */
  readonly extensions: readonly string[];
}

/** Asks for files to open, for a folder, or where to save a file. */
export interface FileQuestion {
  readonly kind: 'open' | 'folder' | 'save';
  /** The window that waits for the answer. */
  readonly parent?: Window;
  readonly title?: string;
  /** Where the dialog begins: a folder, a file, or the mere name of a file that is to be saved. */
  readonly at?: string;
  readonly filters?: readonly FileFilter[];
  /** Several files may be opened. */
  readonly many?: boolean;
}

export class FileDialogs {
  readonly #fail: Fail;
  /** The questions that are open or wait for their turn. */
  readonly #asked = new Set<string>();
  #last: Promise<unknown> = Promise.resolve();

  constructor(fail: Fail) {
    this.#fail = fail;
  }

  /** The chosen paths; none when the user cancels, or when the same dialog is open already. */
  async ask({ parent, ...question }: FileQuestion): Promise<readonly string[]> {
    const key = JSON.stringify([parent?.id, question]);
    if (this.#asked.has(key)) return [];
    this.#asked.add(key);
    const answer = this.#last.then(() => this.#ask(question));
    this.#last = answer.catch(() => {});
    return answer.finally(() => this.#asked.delete(key));
  }

  async #ask(question: FileQuestion): Promise<readonly string[]> {
    const place = placeOf(question);
    let reason = '';
    for (const program of dialogPrograms(process.platform)) {
      const { paths, failure = '' } = await run(program(question, place));
      if (paths) return paths;
      reason = failure;
    }
    throw this.#fail('DIALOG_UNAVAILABLE', reason);
  }
}

function placeOf({ kind, at = '' }: FileQuestion): Place {
  if (isFolder(at)) return { folder: at, name: '' };
  const name = kind === 'folder' ? '' : basename(at);
  return { folder: isAbsolute(at) && isFolder(dirname(at)) ? dirname(at) : homedir(), name };
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function run({ program, args, env, cancelled }: DialogProgram) {
  const { promise, resolve } = Promise.withResolvers<{ paths?: readonly string[]; failure?: string }>();
  // Else Windows would hide what the program shows.
  const options = { env: { ...process.env, ...env }, windowsHide: false };
  const dialog = execFile(program, args, options, (error, output, complaints) => {
    process.off('exit', end);
    if (!error || cancelled(error.code, complaints)) {
      const paths = error ? '' : output.replace(/\r?\n$/, '');
      return resolve({ paths: paths.split(SEPARATOR).filter(Boolean) });
    }
    resolve({ failure: complaints.trim() || error.message });
  });
  const end = () => dialog.kill();
  process.once('exit', end);
  return promise;
}
