// Lets git read somebody's repository as it lies there: nothing that its settings name is started, nothing is fetched, and
// the output looks the same everywhere.

import { CodedError } from '../codedError.ts';
import type { Environment } from '../processes/environment.ts';
import { execGit, type GitExecResult, type GitRunOptions } from './run.ts';

const MAX_FILTERS = 200;
/** The only filter that may stay: without it, all large files would look changed. */
const STORAGE_FILTER = /^git-lfs (?:clean -- %f|smudge -- %f|filter-process)$/;

const asArguments = (settings: readonly string[]) => settings.flatMap((setting) => ['-c', setting]);

const safetyArguments: readonly string[] = [
  '--no-optional-locks',
  '--no-pager',
  ...asArguments([
    'core.untrackedCache=false',
    'core.quotepath=false',
    // It may be a file without an end.
    'diff.orderFile=/dev/null',
    'submodule.recurse=false',
    'color.ui=false',
  ]),
];

/** For "diff" and "status": whoever looks into a submodule runs what its own settings name. */
export const IGNORE_SUBMODULES = '--ignore-submodules=dirty';
/**
 * They go behind "diff": no program of the repository or of its submodules makes the text, and no setting gives it another
 * form.
 */
export const DIFF_SAFETY: readonly string[] = [
  '--no-ext-diff',
  '--no-textconv',
  IGNORE_SUBMODULES,
  '--submodule=short',
  '--no-color',
  '--no-relative',
  '--src-prefix=a/',
  '--dst-prefix=b/',
];

/** What a repository lacks, git would get by a program that the repository may name. */
const withoutFetching = (env: Readonly<Environment>): Environment => ({
  ...env,
  GIT_ALLOW_PROTOCOL: 'none',
  GIT_NO_LAZY_FETCH: '1',
});

export type ReadRepository = (args: readonly string[]) => Promise<GitExecResult>;

/** For one look at the repository. Fails for one whose settings can't be made harmless. */
export async function repositoryReader({
  env = process.env,
  ...options
}: GitRunOptions & { readonly cwd: string }): Promise<ReadRepository> {
  const run = { ...options, env: withoutFetching(env) };
  const { stdout: settings } = await execGit([...safetyArguments, 'config', '-z', '--list'], run);
  const safety = [...safetyArguments, ...filterNeutralizeArgs(settings)];
  return (args) => execGit([...safety, ...args], run);
}

/** Switches off the programs through which the repository sends its files, as its settings name them. */
export function filterNeutralizeArgs(listing: string): readonly string[] {
  const programs = new Map<string, string>();
  for (const entry of listing.split('\0')) {
    const [key = '', ...value] = entry.split('\n');
    const driver = /^filter\.(.+)\.(?:clean|smudge|process)$/i.exec(key)?.[1];
    if (driver === undefined || STORAGE_FILTER.test(value.join('\n'))) continue;
    if (/[=\r]/.test(key)) throw new CodedError('UNSAFE_REPOSITORY', 'unsafe filter key');
    programs.set(key, driver);
    if (programs.size > MAX_FILTERS) throw new CodedError('UNSAFE_REPOSITORY', 'too many filters');
  }
  // A filter that must run and can't would make every diff fail.
  const needed = [...new Set(programs.values())].map((driver) => `filter.${driver}.required=false`);
  return asArguments([...[...programs.keys()].map((key) => `${key}=`), ...needed]);
}
