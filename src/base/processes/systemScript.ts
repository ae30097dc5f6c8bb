// Runs small scripts in the system's own script host: on macOS in JavaScript, on Windows in PowerShell. Names and other data
// go in as arguments or variables, never into the script's text.

import { spawn } from 'node:child_process';

export interface SystemScriptOptions {
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** It is killed then. */
  readonly timeoutMs: number;
}

/** What it printed, trimmed; empty when it can't be started. Never fails. */
export const runMacScript = (script: string, { args = [], ...options }: SystemScriptOptions): Promise<string> =>
  outputOf('/usr/bin/osascript', ['-l', 'JavaScript', '-e', script, ...args], options);

/** Such a script finds its data in `$env:`. */
export const runPowerShell = (script: string, options: Omit<SystemScriptOptions, 'args'>): Promise<string> =>
  outputOf(
    'powershell.exe',
    [
      ...['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-EncodedCommand'],
      Buffer.from(`[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${script}`, 'utf16le').toString('base64'),
    ],
    options,
  );

export function outputOf(
  program: string,
  args: readonly string[],
  { env, timeoutMs }: Omit<SystemScriptOptions, 'args'>,
): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>();
  const child = spawn(program, args, {
    stdio: ['ignore', 'pipe', 'ignore'],
    env: { ...process.env, ...env },
    timeout: timeoutMs,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  let output = '';
  child.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
  });
  child.on('error', () => resolve(''));
  child.on('close', () => resolve(output.trim()));
  return promise;
}
