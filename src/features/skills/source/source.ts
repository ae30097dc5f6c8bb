// Where an account's skills come from: a git repository, an archive or a folder. People type an address; here it becomes a
// record that says how to fetch it. Addresses are shown and logged, so none may carry a password.

import { fileURLToPath } from 'node:url';
import { CODE_HOSTS } from '../../../base/codeHosts.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { AccountFile } from '../../../core/accounts/accountFile.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';

export const DEFAULT_BRANCH = 'master';

interface Named {
  readonly branch: string;
  /** For people. */
  readonly label: string;
  /** The vendor's own. Its address may hold the secret of a local cloud, so nobody gets to see it. */
  readonly isBuiltin?: true;
}

export type SkillSource = Named &
  (
    | {
        readonly kind: 'git-https';
        readonly gitUrl: string;
        /** The same branch without git, where the code host offers it. */
        readonly archiveUrl?: string;
      }
    | { readonly kind: 'git-ssh'; readonly gitUrl: string }
    /** A web address or a path. */
    | { readonly kind: 'archive'; readonly archiveUrl: string }
    | { readonly kind: 'local'; readonly localPath: string }
  );

export interface SourceError {
  readonly ok: false;
  readonly message: string;
}

export interface TypedSource {
  readonly raw: string;
  readonly branch: string;
}

const archiveName = /\.(?:zip|tar\.gz|tgz)$/i;
const sshAddress = /^(?:ssh:\/\/)?[a-z\d][\w.-]*@[a-z\d][\w.-]*(?::\d+)?[:/][\w./-]+$/i;
const slug = /^[\w.-]+\/[\w.-]+$/;
/** What git could take for an option, a pattern or another reference. */
const unsafeBranch = /^[-+/]|\.\.|[\s:~^?*[\\]|@\{|\/$/;

export const isSourceError = (source: SkillSource | SourceError): source is SourceError => 'ok' in source;
const refused = (message: string): SourceError => ({ ok: false, message });

/** The vendor's, for whoever chooses none. */
export const builtinSource = (archiveUrl: string): SkillSource => ({
  kind: 'archive',
  archiveUrl,
  branch: '',
  label: t('Quorvane 官方技能库'),
  isBuiltin: true,
});

/** `builtin` is meant when nothing is typed. */
export function resolveSkillSource(typed: Partial<TypedSource>, builtin: SkillSource): SkillSource | SourceError {
  const raw = typed.raw?.trim() ?? '';
  const branch = typed.branch?.trim() || DEFAULT_BRANCH;
  if (raw === '') return builtin;
  if (unsafeBranch.test(branch)) return refused(t('分支名「{branch}」不能用，请检查后重新填写', { branch }));
  if (/^(?:\/|[a-z]:[\\/]|file:\/\/)/i.test(raw)) return localSource(raw, branch);
  if (/^https?:\/\//i.test(raw)) return webSource(raw, branch) ?? unknownAddress(raw);
  if (sshAddress.test(raw)) return { kind: 'git-ssh', gitUrl: raw, branch, label: t('Git 仓库（SSH 部署密钥）') };
  if (!slug.test(raw)) return unknownAddress(raw);
  const host = CODE_HOSTS.gitee.main;
  const gitUrl = `https://${host}/${raw}.git`;
  return { ...gitSource(gitUrl, branch), label: t('{p0}（{p1}）', { p0: raw, p1: host }) };
}

const unknownAddress = (raw: string) =>
  refused(
    t(
      '看不懂这个技能库地址：{p0}。支持 owner/repo、https://…/repo.git、git@host:owner/repo.git、归档直链（.zip/.tar.gz）或本地目录。',
      { p0: raw },
    ),
  );

function localSource(raw: string, branch: string): SkillSource | SourceError {
  let path = raw;
  try {
    if (/^file:/i.test(raw)) path = fileURLToPath(raw);
  } catch {
    return unknownAddress(raw);
  }
  if (archiveName.test(path)) {
    return { kind: 'archive', archiveUrl: path, branch, label: t('本地归档包 {p0}', { p0: path }) };
  }
  return { kind: 'local', localPath: path, branch, label: t('本地目录 {p0}', { p0: path }) };
}

function webSource(raw: string, branch: string): SkillSource | SourceError | undefined {
  const url = URL.parse(raw);
  if (!url) return undefined;
  if (url.username !== '' || url.password !== '') {
    return refused(
      t(
        '地址里不要内联用户名/口令 —— 它会出现在日志与进程列表里。请改用 SSH 部署密钥，或先用 git credential helper 存好凭据。',
      ),
    );
  }
  if (archiveName.test(url.pathname)) return { kind: 'archive', archiveUrl: raw, branch, label: t('归档直链') };
  return gitSource(raw.endsWith('.git') ? raw : `${raw.replace(/\/+$/, '')}.git`, branch);
}

function gitSource(gitUrl: string, branch: string): SkillSource {
  const archiveUrl = archiveUrlFor(gitUrl, branch);
  return {
    kind: 'git-https',
    gitUrl,
    ...(archiveUrl !== undefined && { archiveUrl }),
    branch,
    label: t('Git 仓库（HTTPS）'),
  };
}

/** Nothing for a host whose archives can't be known: no address is made up. */
export function archiveUrlFor(gitUrl: string, branch: string): string | undefined {
  const [, host = '', path = ''] = /^https?:\/\/([^/]+)\/(.+?)(?:\.git)?$/i.exec(gitUrl) ?? [];
  const name = host.toLowerCase();
  const isOn = (domain: string) => name === domain || name.endsWith(`.${domain}`);
  const { gitee, github } = CODE_HOSTS;
  if (isOn(gitee.main)) return `https://${host}/${path}/repository/archive/${branch}.tar.gz`;
  if (isOn(github.main)) return `https://${github.archives}/${path}/tar.gz/refs/heads/${branch}`;
  if (!/(?:^|\.)gitlab\./.test(name)) return undefined;
  return `https://${host}/${path}/-/archive/${branch}/${path.split('/').at(-1)}-${branch}.tar.gz`;
}

/** Where it is fetched from, without what follows a question mark: some put keys there. Empty for the built-in one. */
export function addressOf(source: SkillSource): string {
  if (source.isBuiltin) return '';
  if (source.kind === 'local') return source.localPath;
  return (source.kind === 'archive' ? source.archiveUrl : source.gitUrl).replace(/\?.*$/, '');
}

/** The source that the account has chosen. */
export class ChosenSource {
  readonly #file: AccountFile<Loose>;
  readonly #builtin: () => SkillSource;

  constructor(scope: Pick<AccountScope, 'accountPath'>, builtin: () => SkillSource) {
    this.#file = new AccountFile(scope, 'skill-source.json', record);
    this.#builtin = builtin;
  }

  typed(): TypedSource {
    const { raw, branch } = this.#file.read();
    return { raw: text(raw), branch: text(branch) };
  }

  /** What can't be used means the built-in one. */
  activeSkillSource(): SkillSource {
    const source = resolveSkillSource(this.typed(), this.#builtin());
    return isSourceError(source) ? this.#builtin() : source;
  }

  /** Nothing is saved when it gives an error. */
  choose(typed: TypedSource): SkillSource | SourceError {
    const source = resolveSkillSource(typed, this.#builtin());
    if (!isSourceError(source)) this.#file.write({ raw: typed.raw.trim(), branch: typed.branch.trim() });
    return source;
  }
}
