// The command rules that a project brings along. Whoever wrote the project wrote them too, so they count only once the user
// has trusted exactly their content.

import { readFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { parseJsonFile } from '../../../base/files/jsonFile.ts';
import { audit } from '../../../base/log/auditTrail.ts';
import { isRecord, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ProjectExecPolicyDto } from '../../../bridge/requests/commandRules.ts';
import { AccountFile } from '../../accounts/accountFile.ts';
import type { AccountScope } from '../../accounts/accountScope.ts';
import { Look } from '../gate/look.ts';
import { validateExecPolicyRules } from './validate.ts';

/**
 * Expected refusals come back as a translated sentence instead of an exception, so a caller has to
 * look at `ok`.
 */
export type TrustOutcome = { readonly ok: true } | { readonly ok: false; readonly message: string };

/**
 * Holds one digest per path, so trusting new content of a file replaces the trust in its former
 * content.
 */
interface Trust {
  readonly version: 1;
  /** The digest of the trusted content by path. */
  readonly trusted: Readonly<Record<string, string>>;
}

export const PROJECT_EXEC_POLICY_FILE = join('.quorvane', 'exec-policy.json');
/** What the gate reads of a file at most. */
const PROJECT_FILE_MAX_BYTES = 256 * 1024;
const MAX_FOLDERS_UP = 64;
/**
 * Stands for "no rule file here". A file that exists but can't be used keeps its `path` and
 * carries an error instead.
 */
const NOTHING: ProjectExecPolicyDto = { path: null, contentHash: null, trusted: false, rules: [], errors: [] };

export class ProjectRules {
  readonly #trust: AccountFile<Trust>;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    // Entries without a digest text are dropped one by one, so a damaged entry doesn't cost the
    // other files their trust.
    this.#trust = new AccountFile(scope, 'exec-policy-trust.json', (stored) => ({
      version: 1,
      trusted: Object.fromEntries(
        Object.entries(record(record(stored).trusted)).filter(
          (entry): entry is [string, string] => text(entry[1]) !== '',
        ),
      ),
    }));
  }

  readTrust(): Trust['trusted'] {
    return this.#trust.read().trusted;
  }

  /** Fails when the disk doesn't answer. */
  async readProjectExecPolicy(workingDirectory: unknown): Promise<ProjectExecPolicyDto> {
    // A relative folder would be resolved against the directory of this process, not the project,
    // so it counts as having no rules.
    const folder = text(workingDirectory).trim();
    if (!isAbsolute(folder)) return NOTHING;
    using look = new Look();
    const path = await fileFor(folder, look);
    if (path === undefined) return NOTHING;
    const unusable = (error: string): ProjectExecPolicyDto => ({ ...NOTHING, path, errors: [error] });
    // The size is asked before the content is loaded. If the file has vanished since it was found,
    // Number(undefined) is NaN, the comparison fails and the read below reports it.
    if (Number(await look.sizeOf(path)) > PROJECT_FILE_MAX_BYTES) return unusable(t('项目命令规则文件过大，未生效'));
    const bytes = await look.content(path);
    if (!bytes) return unusable(t('项目命令规则文件无法读取，未生效'));
    const contentHash = sha256Hex(bytes);
    // One changed byte gives another digest and ends the trust. A path that was never trusted
    // yields undefined, which equals no digest.
    const found = { path, contentHash, trusted: this.readTrust()[path] === contentHash };
    try {
      const stored = parseJsonFile(bytes.toString());
      const { rules, errors } = validateExecPolicyRules(isRecord(stored) ? (stored.rules ?? []) : stored);
      // Rules are returned even while `trusted` is false, so whoever applies them must check that
      // flag first.
      if (errors.length === 0) return { ...found, rules, errors };
      // One faulty rule voids the whole list, prohibitions included, unlike `rulesStillHolding`,
      // which keeps those that ask or forbid.
      return { ...found, rules: [], errors: [t('项目命令规则文件有误，未生效'), ...errors] };
    } catch {
      return { ...found, rules: [], errors: [t('项目命令规则文件无法读取，未生效')] };
    }
  }

  /** `contentHash` is that of the content which the user was shown. */
  async trustProjectExecPolicy(filePath: unknown, contentHash: unknown, actor = 'user'): Promise<TrustOutcome> {
    const path = text(filePath);
    // Only the last two parts of the path count: "/a/.quorvane/exec-policy.json" passes,
    // "/a/b/exec-policy.json" doesn't.
    if (!isAbsolute(path) || join(basename(dirname(path)), basename(path)) !== PROJECT_EXEC_POLICY_FILE) {
      return { ok: false, message: t('不是项目命令规则文件') };
    }
    const bytes = await readFile(path).catch(() => undefined);
    if (!bytes) return { ok: false, message: t('项目命令规则文件无法读取，未生效') };
    const digest = sha256Hex(bytes);
    const action = 'execPolicy.projectTrust';
    // The file is read anew here, so an edit made after the user saw it is refused and audited
    // instead of being trusted unseen.
    if (digest !== contentHash) {
      audit({ actor, action, result: 'deny', subject: path, reason: 'hash-mismatch' });
      return { ok: false, message: t('文件内容已变化，请刷新后重新确认') };
    }
    try {
      this.#trust.write({ version: 1, trusted: { ...this.readTrust(), [path]: digest } });
    } catch (error) {
      const p0 = userFacingError(error, t('请检查磁盘空间或文件权限后重试'));
      return { ok: false, message: t('保存失败：{p0}', { p0 }) };
    }
    // Comes after the write, so a trust that couldn't be saved is never audited as "ok".
    audit({ actor, action, result: 'ok', subject: path, reason: digest });
    return { ok: true };
  }
}

/** In the folder itself, else at the root of its project. */
async function fileFor(folder: string, look: Look): Promise<string | undefined> {
  // The set drops the second look when the folder is itself the root. With ".git" in /p, the
  // folder /p/sub is tried first, then /p. The first file found wins, even a damaged one.
  for (const place of new Set([resolve(folder), await projectRoot(folder, look)])) {
    const path = join(place, PROJECT_EXEC_POLICY_FILE);
    if ((await look.sizeOf(path)) !== undefined) return path;
  }
  return undefined;
}

/** The nearest folder around that git knows; without one the folder itself. */
async function projectRoot(workingDirectory: string, look: Look): Promise<string> {
  const start = resolve(workingDirectory);
  let folder = start;
  for (let step = 0; step < MAX_FOLDERS_UP; step++) {
    if (await look.isThere(join(folder, '.git'))) return folder;
    const above = dirname(folder);
    // At the top of the file system `dirname` returns its own argument, which ends the climb.
    if (above === folder) break;
    folder = above;
  }
  // Returns the start and not the topmost folder reached, so without git no rules from outer
  // folders are picked up.
  return start;
}
