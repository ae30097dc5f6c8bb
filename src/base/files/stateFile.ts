// A component's state in one JSON file. It is read once; a change is on disk before memory shows it. A damaged file is
// set aside, and a file that can't be read now is never written over.

import { readFileSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import { CodedError } from '../codedError.ts';
import { t } from '../texts/translate.ts';
import { writeFileAtomicSync } from './atomicWrite.ts';
import { parseJsonFile, quarantineCorruptFile } from './jsonFile.ts';
import { newRetryBudget, retryOnLock } from './lockRetry.ts';

export interface StateFileOptions {
  /** Each value on a line of its own, for people who edit the file by hand. */
  readonly isForPeople?: boolean;
}

export class StateFile<T> {
  readonly #path: string;
  readonly #parse: (stored: unknown) => T;
  readonly #indent: number;
  /** One for the file's whole life: a file that stays locked must not stop the application again at each look. */
  readonly #budget = newRetryBudget();
  #known: { readonly value: T; readonly stamp: string } | undefined;
  #unreadable = false;
  #damaged = false;

  /** `parse` gets undefined when nothing is stored. When it throws, the file counts as damaged. */
  constructor(path: string, parse: (stored: unknown) => T, { isForPeople = false }: StateFileOptions = {}) {
    this.#path = path;
    this.#parse = parse;
    this.#indent = isForPeople ? 2 : 0;
  }

  /** While the file can't be read this is the state of an empty one, and the next call tries again. */
  read(): T {
    if (this.#known) return this.#known.value;
    this.#unreadable = false;
    const stamp = this.#stamp();
    const value = this.#load();
    if (!this.#unreadable) this.#known = { value, stamp };
    return value;
  }

  /** For files that people edit by hand: what they changed counts. An edit that can't be understood is set aside. */
  readAgain(): T {
    const known = this.#known;
    const stamp = this.#stamp();
    if (!known || stamp === '' || stamp === known.stamp) return this.read();
    this.#known = undefined;
    this.#damaged = false;
    const value = this.read();
    if (this.#unreadable) return known.value;
    if (!this.#damaged) return value;
    this.write(known.value);
    return known.value;
  }

  /** False while the file is there but can't be read. */
  isReadable(): boolean {
    this.read();
    return !this.#unreadable;
  }

  /** True when the file's content was set aside, and this is the state of an empty one since then. */
  wasDamaged(): boolean {
    this.read();
    return this.#damaged;
  }

  write(value: T): void {
    // What was read as an empty state may have become the start of this one.
    const mayLoseContent = this.#unreadable;
    this.read();
    if (mayLoseContent || this.#unreadable) {
      // Pages show no whole paths.
      const path = basename(this.#path);
      const message = t('暂时无法读取 {path}，为避免覆盖原有内容，这次修改没有保存', { path });
      throw new CodedError('STATE_FILE_UNREADABLE', message);
    }
    writeFileAtomicSync(this.#path, JSON.stringify(value, undefined, this.#indent));
    this.#known = { value, stamp: this.#stamp() };
  }

  /** Another one after each change; empty when there is no file, or nobody can tell. */
  #stamp(): string {
    try {
      const { ctimeMs, mtimeMs, size } = statSync(this.#path);
      return `${mtimeMs} ${ctimeMs} ${size}`;
    } catch {
      return '';
    }
  }

  #load(): T {
    let text: string;
    try {
      text = retryOnLock(() => readFileSync(this.#path, 'utf8'), { budget: this.#budget });
    } catch (error) {
      this.#unreadable = (error as NodeJS.ErrnoException).code !== 'ENOENT';
      return this.#parse(undefined);
    }
    try {
      return this.#parse(parseJsonFile(text));
    } catch (error) {
      const warn = (warning: string) => process.emitWarning(warning, 'StateFileWarning');
      this.#damaged = quarantineCorruptFile(this.#path, (error as Error).message, warn) !== undefined;
      this.#unreadable = !this.#damaged;
      return this.#parse(undefined);
    }
  }
}
