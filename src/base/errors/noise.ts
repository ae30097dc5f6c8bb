// Takes out of a text what only developers can use: stack frames, paths, process ids, exit codes.

const unixRoots = '(?:Users|home|opt|private|var|Applications|tmp|Library|Volumes)';
const windowsRoot = String.raw`(?:\\\\\?\\)?[A-Za-z]:[\\/]`;
const pathEnd = String.raw`[^\s"'<>|，。；：！？（）()「」“”‘’]*`;
/** Names in quotes may hold blanks. */
const quoted = (path: string) =>
  new RegExp(['""', "''", '“”', '「」'].map(([open, close]) => `${open}${path}[^${close}\\n]*${close}`).join('|'), 'g');

const noise: readonly (readonly [pattern: RegExp, kept: string])[] = [
  [/(^|[:：]\s*)(?:Error:\s*)+/g, '$1'],
  [/Traceback \(most recent call last\)[\s\S]*/gi, ''],
  [/File "[^"\n]*", line \d+/g, ''],
  // Nothing but a path: only here may its names hold blanks.
  [new RegExp(`^${windowsRoot}[^:*?"<>|\\n]*\\.\\w{1,5}$`), ''],
  [quoted(windowsRoot), ''],
  [new RegExp(`(?<![A-Za-z])${windowsRoot}(?:Program Files(?: \\(x86\\))?[\\\\/])?${pathEnd}`, 'g'), ''],
  [quoted(`/${unixRoots}/`), ''],
  [new RegExp(`(^|[\\s(=:："'“（])/${unixRoots}/${pathEnd}`, 'g'), '$1'],
  [/\bat\s+(?:async\s+|new\s+)?[\w$.<>]+(?:\s+\[as \w+\])?\s+\([^()\n]*(?::\d+|<anonymous>|native)\)/g, ''],
  [/(?<![\w.-])[\w.-]+\.(?:tsx?|[mc]?js|py|vue):\d+(?::\d+)?/g, ''],
  [/\bPID\s*:?\s*\d+/gi, ''],
  [/(?:\bexit code|退出码)\s*[:：]?\s*-?\d+/gi, ''],
  [/\berrno\s*:?\s*-?\d+/gi, ''],
];

export function withoutNoise(text: string): string {
  return noise
    .reduce((rest, [pattern, kept]) => rest.replace(pattern, kept), text)
    .replace(/\(\s*\)|（\s*）|\[\s*\]|""|''|“”|「」/g, '')
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n\s*/g, '\n')
    .replace(/[\s:：,，;；、(（[—-]+$/, '')
    .trim();
}
