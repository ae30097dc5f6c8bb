// Runs commands of the agent, each in a process group of its own. It ends whole when the turn is stopped, when its time is
// up and when the agent dies. What a command leaves in the background goes on, is registered and named to the model.

import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createChunkDecoder } from '../../src/base/documents/textDecoding.ts';
import { type Loose, number, text } from '../../src/base/loose.ts';
import { processesInGroup, registerBackgroundProcesses } from '../../src/base/processes/backgroundPids.ts';
import { endWithUs } from '../../src/base/processes/managed.ts';
import { endTree, treeOwned } from '../../src/base/processes/tree.ts';
import { type Confinement, commandSandbox, type Program } from './sandbox.ts';
import { fields, pathIn, type Tool, type ToolContext } from './tool.ts';

const DEFAULT_SECONDS = 300;
const MAX_SECONDS = 1500;
/** Output that is still on its way when the command has ended. */
const LAST_OUTPUT_MS = 100;
const MAX_KEPT_CHARS = 1_000_000;

const onWindows = process.platform === 'win32';
const shellName = onWindows ? 'cmd.exe' : existsSync('/bin/bash') ? 'bash' : 'sh';

export const terminalTool: Tool<'terminal'> = {
  name: 'terminal',
  description: `Runs a command line in ${shellName} and gives its output. Each call begins anew: folder and variables of the call before are forgotten. The command gets no input, so pass whatever it would ask for. It is stopped after ${DEFAULT_SECONDS} seconds unless "timeout" says otherwise; start what should stay running, such as a server, in the background with its output in a file.`,
  parameters: fields({
    command: ['string', 'The command line'],
    'cwd?': ['string', 'Folder to run it in; the working folder when absent'],
    'timeout?': ['number', `Seconds until it is stopped, at most ${MAX_SECONDS}`],
    'outside_sandbox?': ['boolean', 'Only after the sandbox kept the same command from its work: runs it without'],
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
    const confinement = confinementFor(input, context);
    const child = start(command, cwd, context.environment, confinement);
    const letGo = endWithUs(child);
    let output = '';
    for (const stream of ['stdout', 'stderr'] as const) {
      const decode = createChunkDecoder(true);
      child[stream]?.on('data', (chunk: Buffer) => {
        const piece = decode(chunk);
        output += piece;
        // Not with every piece: a flood of them would take minutes.
        if (output.length > 2 * MAX_KEPT_CHARS) output = output.slice(-MAX_KEPT_CHARS);
        context.onOutput(stream, piece);
      });
    }
    const stop = AbortSignal.any([context.signal, timeUp]);
    const kill = () => void endTree(child);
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
      output += await leftRunning(child, { command, folder: cwd, isConfined: confinement !== undefined }, context);
      if (ending !== 'exit code 0') throw new Error(`${output}\n[${ending}]${sandboxNote(output, confinement)}`);
      return output || '[No output.]';
    } finally {
      letGo();
      stop.removeEventListener('abort', kill);
      // A process left in the background may write on; nobody listens, but it mustn't wait for that.
      for (const stream of [child.stdout, child.stderr]) stream?.removeAllListeners('data').resume();
    }
  },
};

/** Whoever may only read stays in it, whatever he asks for. */
function confinementFor({ outside_sandbox }: Loose, { confinement }: ToolContext): Confinement | undefined {
  const mayLeave = outside_sandbox === true && confinement?.writable.length;
  return confinement && !mayLeave && commandSandbox() ? confinement : undefined;
}

function start(
  command: string,
  cwd: string,
  env: NodeJS.ProcessEnv,
  confinement: Confinement | undefined,
): ChildProcess {
  const options: SpawnOptions = { cwd, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true };
  // In the usual code pages of Windows, names in other scripts become question marks.
  if (onWindows) return spawn(`chcp 65001>nul&${command}`, [], { ...options, shell: true });
  const free: Program = { file: `/bin/${shellName}`, args: ['-c', command], cwd };
  const program = (confinement && commandSandbox()?.confine(free, confinement)) ?? free;
  const child = spawn(program.file, [...program.args], { ...options, detached: true });
  treeOwned.add(child);
  return child;
}

/** What the sandbox refuses looks like a fault of the machine. */
function sandboxNote(output: string, confinement: Confinement | undefined): string {
  const isRefusal = /read-only file system|operation not permitted|permission denied/i.test(output);
  if (!isRefusal || !confinement?.writable.length) return '';
  return `\n[Commands run in a sandbox that lets them write only in ${confinement.writable.join(', ')} and temporary folders. If the task needs more, call it again with "outside_sandbox": true; the user may be asked.]`;
}

/** Registers what goes on beyond the command, and says how to end it. */
async function leftRunning(
  { pid }: ChildProcess,
  { command, folder, isConfined }: { readonly command: string; readonly folder: string; readonly isConfined: boolean },
  { home, sessionId }: ToolContext,
): Promise<string> {
  const left = pid === undefined || onWindows ? [] : await processesInGroup(pid);
  if (left.length === 0) return '';
  // Of a sandbox one sees only the outside.
  const processes = isConfined ? left.map((process) => ({ ...process, command })) : left;
  try {
    registerBackgroundProcesses(home, processes, { sessionId, folder });
  } catch (error) {
    console.error(`Background processes are not registered: ${error}`);
  }
  // From inside of one, nobody reaches what another call has started, and its first process minds no mere request.
  const ending = (pid: number) => (isConfined ? `"kill -9 ${pid}" with "outside_sandbox": true` : `"kill ${pid}"`);
  return processes
    .map(({ pid, command }) => `\n[Goes on in the background, until ${ending(pid)}: ${command}]`)
    .join('');
}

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
