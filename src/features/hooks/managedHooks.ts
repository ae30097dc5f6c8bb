// Hooks that a company puts on its computers, in a file that only administrators can write: anybody else's file there would
// run programs in the company's name.

import { execFile } from 'node:child_process';
import { readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { canonicalJson } from '../../base/canonicalJson.ts';
import { sha256Hex } from '../../base/digest.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { audit } from '../../base/log/auditTrail.ts';
import type { Log } from '../../base/log/log.ts';
import { isRecord, jsonIn, type Loose, list, record, text } from '../../base/loose.ts';
import type { HookDef } from '../../bridge/requests/hooks.ts';
import { MAX_HOOKS, normalizeHookDef } from './hookDef.ts';

/**
 * Name of the file looked for in the folder that ManagedHooks is given.
 */
const FILE = 'hooks.json';
const LOG_SOURCE = 'hooks';
const ACL_TIMEOUT_MS = 15_000;

/** Everyone, Authenticated Users, Users, Interactive, Guests. */
const ORDINARY_USERS = /^S-1-(?:1-0|5-11|5-32-545|5-4|5-32-546|5-21-.+-513)$/;
/**
 * Matches anywhere in the printed rights, so "Modify, Synchronize" counts as writing. The last
 * choice is for rights that .NET has no names for and prints as a bare number: what can't be read
 * by name is taken for a write right.
 */
const WRITES = /FullControl|Modify|Write|CreateFiles|AppendData|Delete|ChangePermissions|TakeOwnership|^-?\d+$/;

interface Machine {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
}

/**
 * The environment can move the folder only when the caller passes false for isPackagedApp; left
 * out, it is true and the variable is ignored. On Windows trailing slashes are cut before the name
 * is added, so a ProgramData of `D:\Data\` gives `D:\Data\Quorvane`.
 */
export function managedConfigDir({ platform, env }: Machine = process, isPackagedApp = true): string {
  const override = isPackagedApp ? '' : (env.QUORVANE_MANAGED_CONFIG_DIR ?? '').trim();
  if (override !== '') return override;
  if (platform === 'darwin') return '/Library/Application Support/Quorvane';
  if (platform !== 'win32') return '/etc/quorvane';
  return `${(env.ProgramData || env.PROGRAMDATA || 'C:\\ProgramData').replace(/[\\/]+$/, '')}\\Quorvane`;
}

/** What is wrong with the rights of a file; nothing when only administrators can write it. */
export type FileTrust = (file: string) => string | undefined;

/** On other systems than Windows, which has to be asked. */
export function openToOthers(file: string): string | undefined {
  // The folder counts as much as the file: whoever can write in it can move the file away and put
  // another in its place.
  for (const path of [file, dirname(file)]) {
    try {
      const { mode, uid } = statSync(path);
      // 0o022 holds the write bits of group and others. Mode 0o664 leaves 0o020 and is refused,
      // 0o644 leaves 0 and goes on to the owner check.
      if ((mode & 0o022) !== 0) return `group-or-other-writable:${path}`;
      if (uid !== 0) return `not-owned-by-root:${path}`;
    } catch (error) {
      // A path that can't be examined is a problem too, so a failing stat never passes for good
      // rights.
      return `unreadable:${(error as NodeJS.ErrnoException).code ?? messageOf(error)}`;
    }
  }
  return undefined;
}

/** What an access list says, as PowerShell prints it. */
export function problemInAccessList(printed: string): string | undefined {
  // Text that yields neither an object nor an array is reported as a problem instead of being read
  // as a list without writers.
  const rows = jsonIn(printed);
  if (typeof rows !== 'object' || rows === null) return 'acl-unreadable';
  // A single entry may come as a bare object, hence the wrapping. Rows that deny are passed over.
  // A row with sid S-1-5-32-545, rights "Modify, Synchronize" and type "Allow" gives
  // "writable-by-users:S-1-5-32-545".
  const writer = (Array.isArray(rows) ? rows : [rows]).map(record).find(({ rights, sid, type }) => {
    const isAllowed = /^(?:allow|0)$/i.test(String(type));
    return isAllowed && ORDINARY_USERS.test(text(sid)) && WRITES.test(String(rights));
  });
  return writer && `writable-by-users:${text(writer.sid)}`;
}

/**
 * Accounts are translated to SIDs because their names differ with the language of Windows. Rights
 * and type are put in quotes to get their names, since ConvertTo-Json writes enums as numbers. A
 * single quote in the path is doubled, or it would end the PowerShell string.
 */
const readAcl = (path: string) => `$sid = [Security.Principal.SecurityIdentifier]
ConvertTo-Json -Compress -InputObject @((Get-Acl -LiteralPath '${path.replaceAll("'", "''")}').Access | ForEach-Object {
  @{ sid = $_.IdentityReference.Translate($sid).Value; rights = "$($_.FileSystemRights)"; type = "$($_.AccessControlType)" }
})`;

async function openToOthersOnWindows(file: string): Promise<string | undefined> {
  const system = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'WindowsPowerShell', 'v1.0');
  for (const path of [file, dirname(file)]) {
    const args = ['-NoProfile', '-NonInteractive', '-Command', readAcl(path)];
    const options = { timeout: ACL_TIMEOUT_MS, windowsHide: true };
    // A failed start, an error exit or a timeout ends as empty output, not as a rejection:
    // managedFileTrust doesn't wait for this promise and has no catch for it.
    const printed = await promisify(execFile)(join(system, 'powershell.exe'), args, options).catch(() => undefined);
    const problem = problemInAccessList(printed?.stdout ?? '');
    if (problem) return problem;
  }
  return undefined;
}

/** Of files that haven't changed, the verdict is known. On Windows it takes a moment: until then nothing is trusted. */
export function managedFileTrust(onKnown: () => void, { platform }: Pick<Machine, 'platform'> = process): FileTrust {
  if (platform !== 'win32') return openToOthers;
  const verdicts = new Map<string, string | undefined>();
  return (file) => {
    // Times and sizes of both file and folder form the key, so a change to either asks for a new
    // check. A missing path doesn't throw here; it gives "undefined" in the key.
    const stamp = [file, dirname(file)]
      .map((path) => statSync(path, { throwIfNoEntry: false }))
      .map((found) => `${found?.mtimeMs} ${found?.ctimeMs} ${found?.size}`)
      .join();
    // Asks with has(), because a stored undefined is a verdict too: no problem found.
    if (!verdicts.has(stamp)) {
      // Has to be stored before the check starts, or further calls in the meantime would each
      // start another PowerShell. onKnown then tells the caller that asking again gives the real
      // answer.
      verdicts.set(stamp, 'being-checked');
      void openToOthersOnWindows(file).then((problem) => {
        verdicts.set(stamp, problem);
        onKnown();
      });
    }
    return verdicts.get(stamp);
  };
}

export interface ManagedHooksNeeds {
  readonly folder: string;
  readonly trust: FileTrust;
  readonly log: Log;
}

export class ManagedHooks {
  readonly #needs: ManagedHooksNeeds;
  /**
   * The outcome of the last look, kept so that repeated reads don't repeat the same warning.
   */
  #toldProblem: string | undefined;

  constructor(needs: ManagedHooksNeeds) {
    this.#needs = needs;
  }

  /**
   * Reads the file anew at each call and keeps no hooks between calls. While the rights are still
   * being checked the result is empty, so a caller has to read again once the verdict is known.
   */
  read(): readonly HookDef[] {
    const { folder, log, trust } = this.#needs;
    const file = join(folder, FILE);
    let written: string;
    try {
      written = readFileSync(file, 'utf8');
    } catch {
      return []; // most computers have none
    }
    const problem = trust(file);
    // Called without a problem as well: that clears the remembered one, so if it comes back later
    // it is reported again.
    this.#tell(file, problem);
    if (problem !== undefined) return [];
    // JSON.parse refuses a byte order mark, which some editors put at the start of a file.
    const stored = jsonIn(written.replace(/^\ufeff/, ''));
    if (stored === undefined) log.warn(LOG_SOURCE, 'hooks: managed hooks file cannot be parsed', { file });
    // The file may hold the array itself or an object with the array under `hooks`.
    const hooks = Array.isArray(stored) ? stored : list(record(stored).hooks);
    return companyHooks(hooks, 'hooks: skipped an invalid managed hook', log);
  }

  /** Each problem once. */
  #tell(file: string, problem: string | undefined): void {
    if (problem === this.#toldProblem) return;
    this.#toldProblem = problem;
    if (problem === undefined || problem === 'being-checked') return;
    const warning = 'hooks: managed hooks file is writable by regular users; ignored';
    this.#needs.log.warn(LOG_SOURCE, warning, { file, problem });
    const entry = { actor: 'system', action: 'hook.managed', result: 'deny', source: 'requirements' } as const;
    audit({ ...entry, subject: file, reason: problem });
  }
}

/**
 * Made from the content, so an unchanged hook has the same id at each read, and an edited one gets
 * a new id.
 */
const idFrom = (input: Loose) => `hook_${sha256Hex(canonicalJson(input)).slice(0, 12)}`;

/** The valid ones, each id once. */
export function companyHooks(stored: readonly unknown[], warning: string, log: Log): readonly HookDef[] {
  const hooks = new Map<string, HookDef>();
  // The limit is applied before validation, so invalid entries use up places too.
  for (const input of stored.slice(0, MAX_HOOKS)) {
    try {
      // A hook without an id would get another one at each look.
      const hook = normalizeHookDef(isRecord(input) && !input.id ? { ...input, id: idFrom(input) } : input, 'managed');
      // The first hook with an id wins; later ones are dropped without a warning.
      if (!hooks.has(hook.id)) hooks.set(hook.id, hook);
    } catch (error) {
      // A bad entry costs only itself; the loop goes on with the next.
      log.warn(LOG_SOURCE, warning, { id: text(record(input).id), error: messageOf(error) });
    }
  }
  return [...hooks.values()];
}
