// Small scripts that start a program wherever it lies, for the shell of each system.

const FOLDERS = ['LOCALAPPDATA', 'APPDATA', 'ProgramFiles', 'ProgramFiles(x86)', 'ProgramData', 'USERPROFILE'];

interface Launch {
  readonly program: string;
  /** What follows the program, as each shell reads it. */
  readonly sh: string;
  readonly batch: string;
  /** Lines that come first. */
  readonly shBefore?: readonly string[];
  readonly batchBefore?: readonly string[];
}

interface System {
  readonly platform: NodeJS.Platform;
  readonly env: NodeJS.ProcessEnv;
}

export function launchScript(launch: Launch, { env, platform }: System = process): string {
  const { batch, batchBefore = [], program, sh, shBefore = [] } = launch;
  if (platform !== 'win32') {
    return ['#!/bin/sh', ...shBefore, `exec ${shellQuoted(program)} ${sh}`, ''].join('\n');
  }
  const { expression, isAscii } = batchPathExpr(program, env);
  return [
    '@echo off',
    ...(isAscii ? [] : ['chcp 65001 >nul']),
    'setlocal',
    ...batchBefore,
    `"${expression}" ${batch}`,
    'exit /b %ERRORLEVEL%',
    '',
  ].join('\r\n');
}

/** One word for a POSIX shell, whatever stands in it. */
export const shellQuoted = (word: string): string => `'${word.replaceAll("'", `'\\''`)}'`;

/**
 * A path as batch files hold it: by the variable of the folder that it lies in, since names of people may have letters that
 * such a file doesn't know.
 */
function batchPathExpr(path: string, env: NodeJS.ProcessEnv) {
  let best = { name: '', length: 0 };
  for (const name of FOLDERS) {
    const [, value = ''] = Object.entries(env).find(([key]) => key.toLowerCase() === name.toLowerCase()) ?? [];
    const folder = value.replace(/[\\/]+$/, '').toLowerCase();
    const isInside = folder !== '' && `${path.toLowerCase()}\\`.startsWith(`${folder}\\`);
    if (isInside && folder.length > best.length) best = { name, length: folder.length };
  }
  const rest = path.slice(best.length).replaceAll('%', '%%');
  return { expression: (best.name && `%${best.name}%`) + rest, isAscii: /^[\0-\x7f]*$/.test(rest) };
}
