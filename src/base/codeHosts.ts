// The vendor publishes its repositories on two public code hosts that mirror each other: where one can't be reached, the
// other serves the same file. Which of them served last is remembered for a while.

import { literally } from './literally.ts';

export type CodeHost = 'gitee' | 'github';

export const CODE_HOSTS = {
  gitee: { main: 'gitee.com', owner: 'quorvane' },
  github: {
    main: 'github.com',
    raw: 'raw.githubusercontent.com',
    archives: 'codeload.github.com',
    api: 'api.github.com',
    owner: 'quorvane',
  },
} as const;

export const STICKY_TTL_MS = 5 * 60_000;

const { gitee, github } = CODE_HOSTS;
const [onGitee, onGithub] = [`https://${gitee.main}/${gitee.owner}`, `https://${github.main}/${github.owner}`];
const rawOnGithub = `https://${github.raw}/${github.owner}`;
const archivesOnGithub = `https://${github.archives}/${github.owner}`;

/**
 * The group names are those that the templates are filled by. A repo or a ref holds no slash, a
 * path may, and none of them takes in a query or a fragment. The ref is lazy, so v1.2.tar.gz gives
 * v1.2.
 */
const partPatterns: Readonly<Record<string, string>> = {
  ':repo': String.raw`(?<repo>[\w.-]+?)`,
  ':ref': '(?<ref>[^/?#]+?)',
  '*path': '(?<path>[^?#]+)',
};

/** The same resource on both hosts. */
const counterparts: readonly { readonly gitee: string; readonly github: string }[] = [
  { gitee: `${onGitee}/:repo.git`, github: `${onGithub}/:repo.git` },
  { gitee: `${onGitee}/:repo/raw/:ref/*path`, github: `${rawOnGithub}/:repo/:ref/*path` },
  {
    gitee: `${onGitee}/:repo/repository/archive/:ref.tar.gz`,
    github: `${archivesOnGithub}/:repo/tar.gz/:ref`,
  },
  { gitee: `${onGitee}/:repo/releases/download/*path`, github: `${onGithub}/:repo/releases/download/*path` },
];
/**
 * Not among the pairs, because here the ref is in the query and not in the path.
 */
const apiRawOnGitee = patternOf(`https://${gitee.main}/api/v5/repos/${gitee.owner}/:repo/raw/*path`);

const rows = counterparts.flatMap((pair) => [
  { pattern: patternOf(pair.gitee), counterpart: pair.github },
  { pattern: patternOf(pair.github), counterpart: pair.gitee },
]);

/**
 * Splitting by a group keeps the placeholders among the pieces, so each can become its named group
 * while the text between them goes through literally. Both ends are anchored: only a whole address
 * matches.
 */
function patternOf(template: string): RegExp {
  const pieces = template.split(/(:repo|:ref|\*path)/);
  return new RegExp(`^${pieces.map((piece) => partPatterns[piece] ?? literally(piece)).join('')}$`, 'i');
}

/**
 * The replacement is a function, so a $ within a part is put in as it stands.
 */
const filled = (template: string, parts: Readonly<Record<string, string>>) =>
  template.replace(/[:*](repo|ref|path)\b/g, (_, name: string) => parts[name] ?? '');

/** Nothing for an address that isn't one of the vendor's own repositories. */
export function mirrorUrlOf(url: string): string | undefined {
  const [address = '', query = ''] = url.split('?');
  const throughApi = apiRawOnGitee.exec(address)?.groups;
  if (throughApi) {
    // Nothing but the ref is taken from the query, so an access token goes no further. A missing
    // or empty ref becomes master.
    const ref = encodeURIComponent(new URLSearchParams(query).get('ref') || 'master');
    return filled(`${rawOnGithub}/:repo/:ref/*path`, { ...throughApi, ref });
  }
  for (const { pattern, counterpart } of rows) {
    const parts = pattern.exec(url)?.groups;
    if (parts) return filled(counterpart, parts);
  }
  return undefined;
}

/**
 * One for the whole process and for every repository; a newer one replaces it.
 */
let sticky: { readonly host: CodeHost; readonly until: number } | undefined;

/**
 * Host names are compared whole, so gitee.com.example is neither. An address that can't be parsed
 * has no host.
 */
function codeHostOf(url: string): CodeHost | undefined {
  const name = URL.parse(url)?.hostname ?? '';
  const { main, raw, archives, api } = github;
  if ([main, raw, archives, api].some((each) => each === name)) return 'github';
  return name === gitee.main ? 'gitee' : undefined;
}

/** After an address has served. */
export function preferMirrorOf(url: string, now = Date.now()): void {
  const host = codeHostOf(url);
  if (host) sticky = { host, until: now + STICKY_TTL_MS };
}

const preferredHost = (now: number) => (sticky && now < sticky.until ? sticky.host : undefined);

export const prefersGithubMirror = (now = Date.now()): boolean => preferredHost(now) === 'github';

/** Where to try, in this order. */
export function mirrorUrls(url: string, now = Date.now()): readonly string[] {
  const mirror = mirrorUrlOf(url);
  if (mirror === undefined) return [url];
  // The mirror is on a known host, so without a preference this comparison fails and the given
  // address goes first.
  return preferredHost(now) === codeHostOf(mirror) ? [mirror, url] : [url, mirror];
}

export interface MirrorFallbackOptions {
  /** False for a failure that another host can't mend. */
  readonly shouldFallback?: (error: unknown) => boolean;
  readonly onFallback?: (from: string, to: string, error: unknown) => void;
}

/** The first success; when all fail, the last failure. */
export async function withMirrorFallback<Result>(
  url: string,
  run: (candidate: string) => Promise<Result>,
  { shouldFallback = () => true, onFallback }: MirrorFallbackOptions = {},
): Promise<Result> {
  const candidates = mirrorUrls(url);
  for (const [at, candidate] of candidates.entries()) {
    try {
      const result = await run(candidate);
      // A success at the first address renews nothing: a preferred mirror keeps its place for five
      // minutes from the switch, then the given address is tried first again.
      if (at > 0) preferMirrorOf(candidate);
      return result;
    } catch (error) {
      // After the last address its error is thrown as it is, and shouldFallback isn't asked.
      const next = candidates[at + 1];
      if (next === undefined || !shouldFallback(error)) throw error;
      onFallback?.(candidate, next, error);
    }
  }
  // There is at least one candidate, and the last one returns or throws, so the loop doesn't end
  // by itself.
  throw new Error('no address to try');
}
