// Asks the programs that people and the desktop have registered as hooks, at fixed moments of an employee's work. Whoever
// refuses first has the last word. A hook that can't be asked doesn't stop the work, unless the desktop keeps it.

import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import { isRecord, jsonIn, type Loose, list, number, record, text } from '../../src/base/loose.ts';
import { endWithUs } from '../../src/base/processes/managed.ts';
import { endTree, treeOwned } from '../../src/base/processes/tree.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import {
  APPROVED_HOOKS,
  DESKTOP_HOOK_MARK,
  type HookAnswer,
  type HookEntry,
  type HookMoment,
  type HookQuestion,
  POLICY_FOLDER,
} from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';

const USUAL_SECONDS = 60;
/**
 * About 24.8 days, the longest delay that Node's timers hold: with a greater one they would fire
 * almost at once.
 */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

type Home = Pick<AgentHome, 'folder' | 'config' | 'variables' | 'commandEnvironment'>;

/**
 * Asks one hook after the other, since each must see the input as those before it left it. With no
 * hook for the moment the answer is empty, which callers take as no objection.
 */
export async function askHooks(
  home: Home,
  moment: HookMoment,
  question: HookQuestion,
  signal: AbortSignal,
): Promise<HookAnswer> {
  let whole: HookAnswer = {};
  for (const hook of hooksFor(home, moment, question.toolName)) {
    const told = whole.input ? { ...question, toolInput: whole.input } : question;
    const answer = await ask(hook, told, home, signal);
    const contexts = [...(whole.contexts ?? []), ...(answer.contexts ?? [])];
    // A later answer wins field by field, and what it leaves out stays from earlier ones. Only
    // contexts add up: if the first hook changes the input and the second just allows, the whole
    // holds both.
    whole = { ...whole, ...answer, contexts };
    // An empty output is a result too, so the comparison is with undefined. Hooks after this one
    // aren't asked.
    if (answer.decision === 'deny' || answer.output !== undefined) break;
  }
  return whole;
}

/** What they have to say to the model, below what it gets anyway. */
export const withContexts = (output: string, { contexts = [] }: HookAnswer): string =>
  [output, ...contexts.map(({ name, text: said }) => `[${name}]\n${said}`)].join('\n\n');

function hooksFor(home: Home, moment: HookMoment, toolName = ''): readonly HookEntry[] {
  const listed = list(record(home.config.hooks)[moment]).map(record);
  if (listed.length === 0) return [];
  // Approvals and policy are read from disk anew for each question, but only once a hook is listed
  // for the moment.
  const approved = approvedCommands(home, moment);
  const onlyManaged = isOnlyManaged(home.folder);
  return listed
    .map(({ command, matcher, timeout }) => ({
      ...{ command: text(command), matcher: text(matcher), timeout: number(timeout) },
    }))
    .filter(({ command, matcher }) => {
      const isAllowed = isDesktops(command) || !onlyManaged;
      // An undefined set lets all commands through, an empty one none. Approval is asked of the
      // desktop's hooks as well; the mark only gets them past the policy.
      return command !== '' && isAllowed && (approved?.has(command) ?? true) && fits(matcher, toolName);
    });
}

const isDesktops = (command: string) => command.includes(DESKTOP_HOOK_MARK);

function fits(matcher: string, toolName: string): boolean {
  try {
    // The group keeps alternatives together: without it `read|write` would become `^read|write$`
    // and fit "read_file" too.
    return matcher === '' || new RegExp(`^(?:${matcher})$`).test(toolName);
  } catch {
    // It is no pattern: rather one question too many.
    return true;
  }
}

/** Nothing when all may run. */
function approvedCommands({ folder, variables }: Home, moment: HookMoment): ReadonlySet<string> | undefined {
  if (variables.QUORVANE_ACCEPT_HOOKS === '1') return undefined;
  const { approvals } = record(jsonIn(readIfThere(join(folder, APPROVED_HOOKS))));
  const ofMoment = list(approvals)
    .map(record)
    .filter(({ event }) => event === moment);
  // Approval holds for the exact text of a command at this moment: once edited, it must be
  // approved again.
  return new Set(ofMoment.map(({ command }) => text(command)));
}

const isOnlyManaged = (folder: string): boolean =>
  record(jsonIn(readIfThere(join(folder, POLICY_FOLDER, 'requirements.json')))).hooks_managed_only === true;

function readIfThere(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Turns failures into answers: a hook of the desktop that fails counts as a refusal, another one
 * as silence.
 */
async function ask(hook: HookEntry, question: HookQuestion, home: Home, signal: AbortSignal): Promise<HookAnswer> {
  try {
    return await run(hook, question, home, signal);
  } catch (error) {
    // Stopped work has to surface as an error here, or it would pass for a failed hook and the
    // call could go on. A hook that merely took too long leaves `signal` alone and gets its answer
    // below.
    signal.throwIfAborted();
    console.error(`A hook can't be asked (${hook.command}): ${messageOf(error)}`);
    return isDesktops(hook.command) ? { decision: 'deny', reason: 'The hooks of the user do not answer.' } : {};
  }
}

async function run(
  { command, timeout = 0 }: HookEntry,
  question: HookQuestion,
  { commandEnvironment: env, config }: Home,
  signal: AbortSignal,
): Promise<HookAnswer> {
  const onWindows = process.platform === 'win32';
  // Outside Windows the shell leads its own process group, so that what it started can be ended
  // along with it.
  const child = spawn(command, { shell: true, detached: !onWindows, windowsHide: true, env, cwd: question.cwd });
  if (!onWindows) treeOwned.add(child);
  const letGo = endWithUs(child);
  let output = '';
  // Decoding in the stream keeps a character whole when its bytes arrive in two pieces.
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    output += piece;
  });
  // For the log.
  child.stderr.pipe(process.stderr, { end: false });
  // A hook may exit without reading its question. The broken pipe then raises an error on stdin,
  // which without a listener would bring down the agent.
  child.stdin.on('error', () => {}).end(JSON.stringify(question));
  // "close" comes after the output has been read to its end, "exit" may come before. A hook ended
  // by a signal gives null, which counts as a failure below.
  const ended = new Promise<number | null>((resolve, reject) => child.on('error', reject).on('close', resolve));
  const patience = AbortSignal.timeout(Math.min(secondsFor(timeout, config) * 1000, LONGEST_TIMER_MS));
  try {
    const code = await untilAborted(ended, AbortSignal.any([signal, patience]));
    if (code !== 0) throw new Error(`exit code ${code}`);
  } finally {
    letGo();
    // After a timeout or a stop the process still runs. Nobody waits for its end, so the answer
    // isn't held up.
    if (child.exitCode === null) void endTree(child);
  }
  const answer = jsonIn(output);
  return isRecord(answer) ? answerIn(answer) : {};
}

/** The settings limit them all; 0 is no limit. */
function secondsFor(wanted: number, config: Loose): number {
  // Without the setting the limit is 60: a hook that wants 300 seconds gets 60. With a limit of 0
  // it gets its 300, and one that wants nothing gets 60.
  const limit = number(record(config.plugins).hook_timeout_seconds, USUAL_SECONDS);
  return Math.min(wanted > 0 ? wanted : USUAL_SECONDS, limit > 0 ? limit : Number.POSITIVE_INFINITY);
}

function answerIn({ decision, reason, allowedBy, input, output, contexts }: Loose): HookAnswer {
  const told = list(contexts).map(record);
  // Missing fields are left out rather than set to undefined, because askHooks spreads this over
  // earlier answers and would wipe them. A decision other than the two known words counts as none.
  return {
    ...((decision === 'deny' || decision === 'allow') && { decision }),
    ...(text(reason) && { reason: text(reason) }),
    ...(text(allowedBy) && { allowedBy: text(allowedBy) }),
    ...(isRecord(input) && { input }),
    ...(typeof output === 'string' && { output }),
    ...(told.length > 0 && { contexts: told.map(({ name, text: said }) => ({ name: text(name), text: text(said) })) }),
  };
}
