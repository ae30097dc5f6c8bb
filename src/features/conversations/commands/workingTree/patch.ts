// Reads the text of "git diff": which files it changes, and how many lines of each.

import type { GitDiffFile } from '../../../../bridge/requests/chatCommands.ts';

const escapes: Readonly<Record<string, number>> = { n: 10, t: 9, r: 13, b: 8, f: 12, v: 11, a: 7 };

export const parseGitPatch = (patch: string): GitDiffFile[] =>
  patch
    .split(/^(?=diff --git )/m)
    .filter((part) => part.startsWith('diff --git '))
    .flatMap((part) => fileIn(part) ?? []);

function fileIn(part: string): GitDiffFile | undefined {
  const lines = part.split('\n');
  const hunks = lines.findIndex((line) => line.startsWith('@@'));
  const head = hunks < 0 ? lines : lines.slice(0, hunks);
  const changed = hunks < 0 ? [] : lines.slice(hunks);
  const named = (sign: string, prefix: string) => {
    const line = head.find((each) => each.startsWith(sign));
    const path = line === undefined ? '/dev/null' : unquoteGitPath(withoutTab(line.slice(sign.length)));
    return path === '/dev/null' ? undefined : withoutPrefix(path, prefix);
  };
  const path = named('+++ ', 'b/') ?? named('rename to ', '') ?? named('--- ', 'a/') ?? pathIn(head[0] ?? '');
  if (!path) return undefined;
  return {
    path,
    diff: `${part.replace(/\n+$/, '')}\n`,
    added: changed.filter((line) => line.startsWith('+')).length,
    removed: changed.filter((line) => line.startsWith('-')).length,
    binary: head.some((line) => /^Binary files .* differ$|^GIT binary patch/.test(line)),
  };
}

/** Git ends a path with blanks in it by a tab. */
const withoutTab = (path: string) => path.replace(/\t$/, '');
const withoutPrefix = (path: string, prefix: string) => (path.startsWith(prefix) ? path.slice(prefix.length) : path);

/** Of a file of which only the mode has changed: its name stands there twice. */
function pathIn(line: string): string | undefined {
  const names = line.slice('diff --git '.length);
  const middle = (names.length - 1) / 2;
  const [one, other] = [names.slice(0, middle), names.slice(middle + 1)].map(unquoteGitPath);
  const path = withoutPrefix(other ?? '', 'b/');
  return names[middle] === ' ' && withoutPrefix(one ?? '', 'a/') === path ? path : undefined;
}

/** Paths with unusual characters stand in quotes, in bytes. */
export function unquoteGitPath(written: string): string {
  const path = written.trim();
  if (path.length < 2 || !path.startsWith('"') || !path.endsWith('"')) return written;
  const bytes = [...path.slice(1, -1).matchAll(/\\([0-7]{1,3})|\\(.)|([^\\]+)/gsu)].flatMap(
    ([, octal, escaped, plain = '']) => {
      if (octal !== undefined) return [Number.parseInt(octal, 8) % 256];
      return escaped === undefined ? [...Buffer.from(plain)] : (escapes[escaped] ?? [...Buffer.from(escaped)]);
    },
  );
  return Buffer.from(bytes).toString();
}
