// Starts programs, on Windows batch files too. These run through cmd.exe, which would take parts of an argument for
// commands of its own unless everything is quoted.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';

const COMMAND_PREFIX_LENGTH = 'cmd.exe /d /s /c '.length + 2;
/** Two quotes and a blank. */
const QUOTING_LENGTH = 3;

export const isBatchFile = (command: string, platform: NodeJS.Platform = process.platform): boolean =>
  platform === 'win32' && /\.(cmd|bat)$/i.test(command);

/** A line break would end the command. The rest is quoted by `spawnWithWinCmdCompat`, which has to start them. */
export const sanitizeArgsForCmd = (args: readonly string[]): string[] =>
  args.map((argument) => argument.replace(/[\r\n]+/g, ' '));

/**
 * A percent sign stands outside the quotes, escaped, or cmd.exe would put a variable's value in its place. Backslashes
 * before a quote are doubled: the program that gets them would take a single one for a part of that quote.
 */
const quoted = (argument: string) =>
  `"${argument.replace(/(\\*)(["%]|$)/g, (_, slashes, end) => slashes + slashes + (written[end] ?? ''))}"`;
const written: Readonly<Record<string, string>> = { '"': '""', '%': '"^%"' };

/** Length of the line that cmd.exe would get; it takes at most 8191 characters. */
export const estimateCmdLineLength = (command: string, args: readonly string[]): number =>
  [command, ...args].reduce((length, part) => length + part.length + QUOTING_LENGTH, COMMAND_PREFIX_LENGTH);

/** What is really started for a command. */
export function commandLineFor(
  command: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): { readonly command: string; readonly args: readonly string[]; readonly verbatim: boolean } {
  if (!isBatchFile(command, platform)) return { command, args, verbatim: false };
  const line = sanitizeArgsForCmd([command, ...args])
    .map(quoted)
    .join(' ');
  return { command: 'cmd.exe', args: ['/d', '/s', '/c', `"${line}"`], verbatim: true };
}

export function spawnWithWinCmdCompat(
  command: string,
  args: readonly string[],
  options: SpawnOptions = {},
): ChildProcess {
  const line = commandLineFor(command, args);
  return spawn(line.command, [...line.args], {
    ...options,
    windowsHide: true,
    ...(line.verbatim && { windowsVerbatimArguments: true }),
  });
}
