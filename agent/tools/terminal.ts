// Runs commands of the agent. Whatever a command started ends with it when the turn is stopped or its time is up.

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createChunkDecoder } from '../../src/base/documents/textDecoding.ts';
import { number, text } from '../../src/base/loose.ts';
import { killTreeSync } from '../../src/base/processes/tree.ts';
import { fields, pathIn, type Tool } from './tool.ts';

const DEFAULT_SECONDS = 300;
const MAX_SECONDS = 1500;
/** Output that is still on its way when the command has ended. */
const LAST_OUTPUT_MS = 100;
const MAX_KEPT_CHARS = 1_000_000;

const onWindows = process.platform === 'win32';
const shell = !onWindows && existsSync('/bin/bash') ? '/bin/bash' : true;
const shellName = onWindows ? 'cmd.exe' : shell === true ? 'sh' : 'bash';

export const terminalTool: Tool = {
  name: 'terminal',
  toolset: 'terminal',
  access: 'exec',
  description: `Runs a command line in ${shellName} and gives its output. Each call begins anew: folder and variables of the call before are forgotten. The command gets no input, so pass whatever it would ask for. It is stopped after ${DEFAULT_SECONDS} seconds unless "timeout" says otherwise; start what should stay running, such as a server, in the background with its output in a file.`,
  parameters: fields({
    command: ['string', 'The command line'],
    'cwd?': ['string', 'Folder to run it in; the working folder when absent'],
    'timeout?': ['number', `Seconds until it is stopped, at most ${MAX_SECONDS}`],
  }),
  async run(input, context) {
    context.signal.throwIfAborted();
    const seconds = Math.min(MAX_SECONDS, number(input.timeout) > 0 ? number(input.timeout) : DEFAULT_SECONDS);
    const timeUp = AbortSignal.timeout(seconds * 1000);
    const command = text(input.command);
    const cwd = pathIn(input, context, 'cwd');
    // The system would say that the shell is missing.
    if (!existsSync(cwd)) throw new Error(`The folder ${cwd} doesn't exist.`);
    if (onWindows) refuseForCmd(command, cwd);
    // In the usual code pages of Windows, names in other scripts become question marks.
    const child = spawn(onWindows ? `chcp 65001>nul&${command}` : command, {
      cwd,
      env: context.environment,
      shell,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    let output = '';
    for (const stream of ['stdout', 'stderr'] as const) {
      const decode = createChunkDecoder(true);
      child[stream].on('data', (chunk: Buffer) => {
        const piece = decode(chunk);
        output += piece;
        // Not with every piece: a flood of them would take minutes.
        if (output.length > 2 * MAX_KEPT_CHARS) output = output.slice(-MAX_KEPT_CHARS);
        context.onOutput(stream, piece);
      });
    }
    const stop = AbortSignal.any([context.signal, timeUp]);
    const kill = () => child.pid && killTreeSync(child.pid, 'SIGKILL');
    stop.addEventListener('abort', kill);
    try {
      const ending = await new Promise<string>((resolve, reject) => {
        child.on('error', reject);
        child.on('close', (code, signal) => resolve(signal ?? `exit code ${code}`));
        // A process left in the background may hold the output open for ever.
        child.on('exit', (code, signal) => setTimeout(resolve, LAST_OUTPUT_MS, signal ?? `exit code ${code}`));
      });
      context.signal.throwIfAborted();
      if (timeUp.aborted) throw new Error(`${output}\n[Stopped after ${seconds} seconds.]`);
      if (ending !== 'exit code 0') throw new Error(`${output}\n[${ending}]`);
      return output || '[No output.]';
    } finally {
      stop.removeEventListener('abort', kill);
      // A process left in the background may write on; nobody listens, but it mustn't wait for that.
      for (const stream of [child.stdout, child.stderr]) stream.removeAllListeners('data').resume();
    }
  },
};

/** cmd.exe would leave out all lines but the first, and go to the system's folder from one of the network. */
function refuseForCmd(command: string, cwd: string): void {
  if (command.trim().includes('\n')) {
    throw new Error(
      'cmd.exe takes a single line. Nothing was run. Join the commands with "&&", or write them into a .cmd file and run that.',
    );
  }
  if (cwd.startsWith('\\\\')) {
    throw new Error(
      `cmd.exe can't start in the network folder ${cwd}. Nothing was run. Give a local folder as "cwd" and begin the command with: pushd "${cwd}" &&`,
    );
  }
}
