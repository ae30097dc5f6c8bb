// The signed-in session of one account, as it lies on disk: tokens and key sealed, readable by the owner only, replaced
// whole. Reading it again costs one look at the file's status.

import { readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { newRetryBudget, retryOnLock } from '../../../base/files/lockRetry.ts';
import { type Loose, number, record } from '../../../base/loose.ts';
import type { SealedFields } from '../sealedFields.ts';
import { diagnose } from './diagnostics.ts';

export interface AuthSession {
  /** For both services. Often a JWT, whose expiry drives the automatic renewal. */
  readonly accessToken: string;
  /** Empty when the service gave none. */
  readonly refreshToken: string;
  /** The service's record of the user. */
  readonly user: Loose;
  /** The account's own model key. */
  readonly defaultApiKey?: string;
  /** Milliseconds since 1970. Renewals keep it. */
  readonly loginAt?: number;
}

const OWNER_ONLY = 0o600;
const sealedNames = ['accessToken', 'refreshToken', 'defaultApiKey'] as const;

export class SessionFile {
  readonly #seals: Pick<SealedFields, 'seal' | 'open'>;
  /** One for all reads: a file that stays locked must not stop the application at each of them. */
  readonly #budget = newRetryBudget();
  #known: { readonly version: string; readonly session: AuthSession } | undefined;

  constructor(seals: Pick<SealedFields, 'seal' | 'open'>) {
    this.#seals = seals;
  }

  /**
   * Nothing without a file. Signed out, or when a secret can't be opened now, the access token is empty. Fails when the
   * file is damaged or can't be read.
   */
  read(path: string): AuthSession | undefined {
    const status = statSync(path, { throwIfNoEntry: false });
    if (!status) return undefined;
    const version = `${status.mtimeMs} ${status.size} ${path}`;
    if (this.#known?.version === version) return this.#known.session;
    const content = retryOnLock(() => readFileSync(path, 'utf8'), { budget: this.#budget });
    const session = this.#opened(record(parseJsonFile(content)));
    // What couldn't be opened is tried again next time.
    if (session.accessToken) this.#known = { version, session };
    return session;
  }

  write(path: string, session: AuthSession): void {
    this.#known = undefined;
    const sealed = sealedNames.map((name) => [name, session[name] && this.#seals.seal(session[name])]);
    writeFileAtomicSync(path, JSON.stringify({ ...session, ...Object.fromEntries(sealed) }, null, 2), OWNER_ONLY);
  }

  /** A file that another program holds is emptied, so that no credential stays on disk. */
  remove(path: string): void {
    this.#known = undefined;
    try {
      rmSync(path, { force: true });
      return;
    } catch (error) {
      diagnose('会话文件删除失败，改为清空内容:', error);
    }
    try {
      writeFileSync(path, '{}', { mode: OWNER_ONLY });
    } catch (error) {
      diagnose('会话文件清空也失败（文件被占用），仅靠进程内登出标记兜底:', error);
    }
  }

  #opened(stored: Loose): AuthSession {
    const [accessToken, refreshToken, defaultApiKey] = sealedNames.map((name) => this.#seals.open(stored[name] ?? ''));
    const isOpen = ![accessToken, refreshToken, defaultApiKey].includes(undefined);
    return {
      ...stored,
      accessToken: (isOpen && accessToken) || '',
      refreshToken: refreshToken ?? '',
      user: record(stored.user),
      defaultApiKey: defaultApiKey || undefined,
      loginAt: number(stored.loginAt) || undefined,
    };
  }
}
