// What the output of a failed command line says about the failure.

import { stripVTControlCharacters } from 'node:util';
import { commandLineFor } from '../../../base/childProcess.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Command } from './ruzuridaLaunch.ts';

const TAIL = 1024;
const SHOWN_ARGUMENTS = 6;
const LONGEST_ARGUMENT = 80;

const sandboxFailures = [
  'bridge process may have died',
  'reinitializing the sandbox',
  'reinitialize the sandbox',
  'bridge socket does not exist',
  '@anthropic-ai/sandbox-runtime',
  'sandboxing is not available',
];

/** The sandbox of the program is out of order, not the network or the key. */
export function isSandboxBridgeFailure(output: string): boolean {
  const said = stripVTControlCharacters(output).replace(/\s+/g, ' ').toLowerCase();
  return (
    sandboxFailures.some((sign) => said.includes(sign)) ||
    (said.includes('[sandbox]') && (said.includes('blocked') || said.includes('denied')))
  );
}

const debuggerNotice =
  /^(?:debugger attached\.?|waiting for the debugger to disconnect\.{2,3}|debugger listening on ws:\/\/.*|for help,? see: https?:\/\/nodejs\.org\/.*)$/i;

/** Without what a debugger of the application made the program say. */
export const stripInspectorNoise = (errorOutput: string): string =>
  errorOutput
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !debuggerNotice.test(line))
    .join('\n');

/** For a program that failed without a word about it. */
export function buildEmptyStderrDiag(code: number | null, output: string, started: Command): string {
  const { command, args } = commandLineFor(started.command, started.args);
  const preview = args
    .slice(0, SHOWN_ARGUMENTS)
    .map((argument) => (argument.length > LONGEST_ARGUMENT ? `${argument.slice(0, LONGEST_ARGUMENT - 3)}…` : argument))
    .join(' ');
  const tail = output.slice(-TAIL).trim();
  return [
    t('进程退出码: {code}（stderr 无输出）', { code }),
    t('执行命令: {p0} {argvPreview}', { p0: command, argvPreview: preview }),
    ...(tail ? [t('stdout 末尾：'), tail] : [t('stdout 也为空')]),
  ].join('\n');
}
