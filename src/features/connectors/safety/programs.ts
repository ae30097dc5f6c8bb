// Which program or code an interpreter is told to run: "bash -c …", "python -m …", "deno run --allow-net main.ts".

import { win32 } from 'node:path';

const INTERPRETER =
  /^(?:node|python[\d.]*|pythonw|py|bash|sh|zsh|dash|ksh|deno|bun|perl|ruby|powershell|pwsh|wscript|cscript|cmd)(?:\.exe)?$/i;
/** Some programs take a long dash for a short one. */
const SWITCH = /^(?:[-–—―]|\/[a-z]$)/i;
const NEXT_IS_PROGRAM = /^(?:[-–—―](?:f|file|command|e|ec|enc[a-z]*|m|p|-?eval|-?print|[a-z]{0,3}c)|\/[ck])$/i;
/** Their values are loaded as code before the program. */
const CODE_VALUE = /^(?:-r|--require|--import|--loader|--experimental-loader)$/;
const PATHLIKE = /[\\/]|\.[a-z\d]{1,5}$/i;

/** Both kinds of slashes separate, wherever we run. */
export const isInterpreter = (command: string): boolean => INTERPRETER.test(win32.basename(command));

export const isSwitch = (argument: string): boolean => SWITCH.test(argument);

export function interpretedPrograms(args: readonly string[]): readonly string[] {
  const programs: string[] = [];
  let mayBeValue = false;
  let isFirst = true;
  for (let at = 0; at < args.length; at++) {
    const argument = args[at] ?? '';
    const next = args[at + 1];
    if (NEXT_IS_PROGRAM.test(argument) && next !== undefined && !isSwitch(next)) return [...programs, next];
    if (CODE_VALUE.test(argument)) {
      if (next !== undefined) programs.push(next);
      at += 1;
      mayBeValue = false;
    } else if (isSwitch(argument)) {
      mayBeValue = !argument.includes('=');
    } else if (mayBeValue && !PATHLIKE.test(argument)) {
      mayBeValue = false;
    } else if (isFirst && /^(?:run|x)$/.test(argument)) {
      isFirst = false;
    } else {
      return [...programs, argument];
    }
  }
  return programs;
}
