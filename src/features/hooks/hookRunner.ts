// Runs hooks, and none that nobody has confirmed as it is now. The application calls these functions; agents start the same
// file as a program, from a copy in their home. Therefore it needs nothing but Node.
//
// A hook gets a JSON object on its standard input. It refuses with exit code 2 and the reason on its error output, or
// answers with a JSON object on its standard output: {"decision": "allow" | "deny", "reason", "context", "input"}. One that
// can't be understood counts as a failure.

import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { appendFileSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, normalize } from 'node:path';
import type { HookDef, HookEvent, HookOutcome, HookRun } from '../../bridge/requests/hooks.ts';

export interface HookEntry {
  readonly def: HookDef;
  /** `computeHookHash` of what somebody has confirmed. */
  readonly trustedHash: string | null;
  /** The company's own. */
  readonly managed: boolean;
}

/** Sentences for people; "{name}" stands for the hook's name, "{reason}" for what it said. */
export interface HookMessages {
  readonly denied: string;
  readonly failed: string;
  readonly timedOut: string;
  readonly changed: string;
  readonly unanswered: string;
}

/** What a hook gets. */
export interface HookPayload {
  readonly toolName?: string;
  readonly toolInput?: unknown;
  readonly sessionId?: string;
  readonly conversationId?: string;
  readonly cwd?: string;
  readonly [more: string]: unknown;
}

export interface HookContext {
  readonly hookId: string;
  readonly name: string;
  readonly text: string;
}

export interface HookVerdict {
  readonly decision: 'allow' | 'deny';
  readonly reason: string;
  /** The hook that said yes by its own word. */
  readonly allowedBy?: string;
  /** What the tool gets instead. */
  readonly input?: Readonly<Record<string, unknown>>;
  readonly contexts: readonly HookContext[];
  readonly runs: readonly HookRun[];
}

export interface RunnerOptions {
  readonly messages: HookMessages;
  /** For all hooks together. */
  readonly deadlineMs?: number;
  readonly environment?: NodeJS.ProcessEnv;
}

/** Beside the copy of this file: `hooks.json`. */
export interface RunnerSpecification {
  readonly version: 1;
  readonly deadlineMs: number;
  readonly approvalDeadlineMs: number;
  readonly messages: HookMessages;
  readonly hooks: readonly HookEntry[];
  readonly connectorApprovals: unknown;
  readonly toolPolicy: { readonly enabled: boolean; readonly ask: boolean };
}

const REFUSED = 2;
const MAX_OUTPUT = 1024 * 1024;
const MAX_MESSAGE = 2000;
const MAX_QUOTED = 200;
const DECISIONS: readonly unknown[] = ['allow', 'deny', undefined, null, ''];
/** Output that is still on its way when the hook has ended. */
const LAST_OUTPUT_MS = 100;
const USUAL_DEADLINE_MS = 280_000;
const MAX_RUNS_BYTES = 512 * 1024;
const KEPT_RUNS = 200;

type Loose = Readonly<Record<string, unknown>>;
const record = (value: unknown): Loose =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Loose) : {};
const text = (value: unknown): string => (typeof value === 'string' ? value : '');

// What a hook is made of

const SCRIPT = /\.(?:[cm]?[jt]s|py|rb|pl|php|lua|sh|bash|zsh|fish|ps1|bat|cmd|vbs|jar)$/i;
const WRITTEN = /\.(?:log|jsonl)$/i;
const RUNS_FILES =
  /^(?:\S*[\\/])?(?:(?:ba|c|da|fi|k|z)?sh|python[\d.]*|node|deno|bun|perl|ruby|php|lua|pwsh|powershell|cmd|env|sudo|nohup|exec|source|\.)(?:\.exe)?$/i;
const NAMES_RECORD = /^--?\w*(?:log|out|record|file)/i;
const ADDRESS = /^[a-z][\w+.-]*:\/\//i;
/** Only administrators change what lies there, and updates of the system do so often. */
const SYSTEM_PROGRAM = /^(?:\/usr\/(?!local\/)|\/s?bin\/|\/System\/|[a-z]:[\\/]windows[\\/])/i;
const MAX_HASHED_BYTES = 5 * 1024 * 1024;

const isWholePath = (token: string) => /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(token);

/** "relative" names a script whose content depends on the folder in which it is started. */
export function tokenKind(token: string, isCommand: boolean): 'abs' | 'relative' | 'word' {
  if (isWholePath(token)) return 'abs';
  if (isCommand) return /[\\/]/.test(token) ? 'relative' : 'word';
  if (ADDRESS.test(token) || /[*?]/.test(token)) return 'word';
  return /^\.{1,2}[\\/]/.test(token) || SCRIPT.test(token) || WRITTEN.test(token) ? 'relative' : 'word';
}

/** Those in some parts of a hook's command. Records that it writes change with each run, so they don't count. */
function wordsRead(parts: readonly string[], { command, args = [] }: Pick<HookDef, 'command' | 'args'>) {
  // A command line among the arguments begins anew; what follows are its values.
  const lines = args.map((arg) => (/\s/.test(arg) && !isOnePath(arg) ? `\n${arg} \0` : arg));
  const whole = [command, ...lines].join(' ');
  return parts.flatMap(wordsIn).filter((word) => !WRITTEN.test(word) || isRun(word, whole));
}

/** Whatever its name says, it is a program where one is expected: at the beginning, or behind "sh" and its options. */
function isRun(file: string, whole: string): boolean {
  return whole
    .split(file)
    .slice(0, -1)
    .some((before) => {
      const words =
        before
          .split(/[;&|()\n`]/)
          .at(-1)
          ?.match(/[^\s"']+/g) ?? [];
      const isValue = (at: number) => words[at - 1]?.startsWith('-') && !isWholePath(words[at] ?? '');
      return (
        !NAMES_RECORD.test(words.at(-1) ?? '') &&
        words.every((word, at) => RUNS_FILES.test(word) || /^(?:-(?!m$)|\w+=)/.test(word) || isValue(at))
      );
    });
}

/** An argument may be a command line, or an option with its value. */
function wordsIn(token: string): readonly string[] {
  if (isOnePath(token)) return [token];
  const quoted: string[] = [];
  const others = token
    .replace(/>+\s*(?:"[^"]*"|'[^']*'|[^\s;&|]+)/g, ' ')
    .replace(/"([^"]*)"|'([^']*)'/g, (whole, one = '', other = '') => {
      if (!isOnePath(one || other)) return whole;
      quoted.push(one || other);
      return ' ';
    });
  return [...quoted, ...others.split(/[\s;&|()<>"'`=,]+/)].filter((word) => word !== '');
}

/** With its blanks, also before it lies in place. "/bin/sh guard.sh" is a program and its script. */
function isOnePath(text: string): boolean {
  if (!isWholePath(text)) return false;
  const [start = ''] = text.split(/\s/, 1);
  return existsAsFile(text) || (/^[^;&|<>"'`]+$/.test(text) && SCRIPT.test(text) && !existsAsFile(start));
}

function existsAsFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The first script that is named by a relative path; empty when there is none. */
export function relativeScriptToken(hook: Pick<HookDef, 'command' | 'args'>): string {
  if (tokenKind(hook.command, true) === 'relative') return hook.command;
  return wordsRead(hook.args ?? [], hook).find((word) => tokenKind(word, false) === 'relative') ?? '';
}

/** Another one whenever something else would run: the command, its arguments, or the content of a file named there. */
export function computeHookHash(hook: Pick<HookDef, 'event' | 'command' | 'args'>): string {
  const { event, command, args = [] } = hook;
  const hash = createHash('sha256').update(JSON.stringify([event, command, args]));
  const paths = wordsRead([command, ...args], hook).filter((word) => tokenKind(word, false) === 'abs');
  for (const path of new Set(paths)) hash.update(JSON.stringify([path, contentOf(path)]));
  return hash.digest('hex');
}

function contentOf(path: string): string {
  if (SYSTEM_PROGRAM.test(normalize(path))) return 'system';
  try {
    const found = statSync(path);
    if (!found.isFile()) return 'no file';
    const { ctimeMs, size } = found;
    // Nobody waits for a large program to be read at each step of an employee.
    if (size > MAX_HASHED_BYTES) return `${size} ${ctimeMs}`;
    return createHash('sha256').update(readFileSync(path)).digest('hex');
  } catch {
    return 'missing';
  }
}

// Running

/** "*" stands for anything. */
export function matchesTool(pattern: string, toolName: string): boolean {
  const parts = pattern.toLowerCase().split('*');
  const name = toolName.toLowerCase();
  const [first = '', ...others] = parts;
  const last = others.pop();
  if (last === undefined) return name === first;
  if (!name.startsWith(first)) return false;
  let at = first.length;
  for (const part of others) {
    const found = name.indexOf(part, at);
    if (found < 0) return false;
    at = found + part.length;
  }
  return name.length - last.length >= at && name.endsWith(last);
}

const isMeant = ({ enabled, event, toolMatcher = [] }: HookDef, wanted: HookEvent, { toolName = '' }: HookPayload) =>
  enabled &&
  event === wanted &&
  (toolMatcher.length === 0 || toolMatcher.some((pattern) => matchesTool(pattern, toolName)));

const filled = (sentence: string, name: string, reason = '') =>
  (reason === '' ? sentence.replace(/\s*[:：]\s*\{reason\}/, '') : sentence).replace(
    /\{(name|reason)\}/g,
    (_, field) => (field === 'name' ? name : reason),
  );

interface Answer {
  readonly outcome: HookOutcome;
  readonly message?: string;
  readonly hasAllowed?: boolean;
  readonly context?: string;
  readonly input?: Loose;
}

/** One after the other: the first that refuses has the last word. Never fails. */
export async function runEvent(
  entries: readonly HookEntry[],
  event: HookEvent,
  payload: HookPayload,
  { messages, deadlineMs = USUAL_DEADLINE_MS, environment = process.env }: RunnerOptions,
): Promise<HookVerdict> {
  const endsAt = Date.now() + deadlineMs;
  const runs: HookRun[] = [];
  const contexts: HookContext[] = [];
  let changes: Pick<HookVerdict, 'input' | 'allowedBy'> = {};
  for (const { def, managed, trustedHash } of entries) {
    if (!isMeant(def, event, payload) || (!managed && trustedHash === null)) continue;
    const { id: hookId, name } = def;
    const startedAt = Date.now();
    const isChanged = !managed && trustedHash !== computeHookHash(def);
    const told = { ...payload, event, ...(changes.input && { toolInput: changes.input }) };
    const answer: Answer = isChanged
      ? { outcome: 'changed' }
      : await ask(def, told, Math.min(def.timeoutMs, endsAt - startedAt), environment);
    const { outcome, message = '', context, input, hasAllowed } = answer;
    runs.push({
      ...{ hookId, name, event, startedAt, durationMs: Date.now() - startedAt, outcome },
      ...(message && { message: message.slice(0, MAX_MESSAGE) }),
      ...(payload.conversationId && { conversationId: payload.conversationId }),
      ...(payload.sessionId && { sessionKey: payload.sessionId }),
    });
    const sentence = sentenceFor(outcome, messages);
    if (outcome === 'deny' || (sentence && def.onFailure === 'abort')) {
      return { decision: 'deny', reason: filled(sentence, name, message), contexts, runs };
    }
    if (context) contexts.push({ hookId, name, text: context });
    changes = { ...changes, ...(input && { input }), ...(hasAllowed && { allowedBy: name }) };
  }
  return { decision: 'allow', reason: '', ...changes, contexts, runs };
}

/** Empty when nothing was wrong. */
function sentenceFor(outcome: HookOutcome, messages: HookMessages): string {
  if (outcome === 'deny') return messages.denied;
  if (outcome === 'changed') return messages.changed;
  if (outcome === 'timeout') return messages.timedOut;
  return outcome === 'failed' ? messages.failed : '';
}

interface Ended {
  /** Or the signal that ended it. */
  readonly code: number | string | null;
  readonly output: string;
  readonly errors: string;
}

async function ask(
  def: HookDef,
  payload: HookPayload,
  waitMs: number,
  environment: NodeJS.ProcessEnv,
): Promise<Answer> {
  if (waitMs <= 0) return { outcome: 'timeout' };
  try {
    const ended = await run(def, JSON.stringify(payload), waitMs, environment);
    return ended ? answerIn(ended, payload) : { outcome: 'timeout' };
  } catch (error) {
    return { outcome: 'failed', message: error instanceof Error ? error.message : String(error) };
  }
}

function answerIn({ code, errors, output }: Ended, { event }: HookPayload): Answer {
  const said = output.trim();
  if (code === REFUSED) return { outcome: 'deny', message: errors.trim() || said };
  if (code !== 0) return { outcome: 'failed', message: errors.trim() || `exit code ${code}` };
  const answer = said.startsWith('{') ? (jsonIn(said) as Loose | undefined) : {};
  // Half an answer, or a word that isn't known here, may have been a no.
  if (!answer || !DECISIONS.includes(answer.decision)) {
    return { outcome: 'failed', message: `not understood: ${said.slice(0, MAX_QUOTED)}` };
  }
  const message = text(answer.reason);
  if (answer.decision === 'deny') return { outcome: 'deny', message };
  // At these moments people expect that what a program prints is read.
  const isPlain = said !== '' && !said.startsWith('{') && (event === 'session-start' || event === 'user-prompt-submit');
  const context = isPlain ? said : text(answer.context);
  const input = event === 'pre-tool-use' && answer.input !== undefined ? record(answer.input) : undefined;
  return {
    outcome: input ? 'modified' : context ? 'context' : 'allow',
    hasAllowed: answer.decision === 'allow',
    ...(message && { message }),
    ...(context && { context }),
    ...(input && { input }),
  };
}

function jsonIn(content: string): unknown {
  try {
    return JSON.parse(content);
  } catch {
    return undefined;
  }
}

/** Nothing when its time was up: then it has ended with all that it started. */
function run(
  { command, args = [] }: HookDef,
  input: string,
  waitMs: number,
  environment: NodeJS.ProcessEnv,
): Promise<Ended | undefined> {
  const { promise, resolve, reject } = Promise.withResolvers<Ended | undefined>();
  const isWindows = process.platform === 'win32';
  // Windows starts batch files by its shell only.
  const isBatch = isWindows && /\.(?:bat|cmd)$/i.test(command);
  const line = [command, ...args].map((word) => `"${word}"`).join(' ');
  const child = spawn(isBatch ? 'cmd.exe' : command, isBatch ? ['/d', '/s', '/c', `"${line}"`] : [...args], {
    env: environment,
    detached: !isWindows,
    windowsHide: true,
    windowsVerbatimArguments: isBatch,
  });
  const said = { output: '', errors: '' };
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    said.output = (said.output + piece).slice(0, MAX_OUTPUT);
  });
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    said.errors = (said.errors + piece).slice(0, MAX_OUTPUT);
  });
  // Many hooks don't care for what they are told.
  child.stdin.on('error', () => {}).end(input);
  const timer = setTimeout(() => {
    endWhole(child);
    resolve(undefined);
  }, waitMs);
  child.on('error', reject);
  child.on('close', (code, signal) => resolve({ code: code ?? signal, ...said }));
  // A program left in the background may hold the output open for ever.
  child.on('exit', (code, signal) => setTimeout(() => resolve({ code: code ?? signal, ...said }), LAST_OUTPUT_MS));
  return promise.finally(() => {
    clearTimeout(timer);
    for (const stream of [child.stdout, child.stderr]) stream.destroy();
  });
}

function endWhole({ pid }: ChildProcess): void {
  if (pid === undefined) return;
  try {
    if (process.platform === 'win32') spawnSync('taskkill', ['/t', '/f', '/pid', `${pid}`], { windowsHide: true });
    else process.kill(-pid, 'SIGKILL');
  } catch {
    // It has just ended.
  }
}

// As the program that agents start, with the kind of their question as its argument

const ASKED_OF_DESKTOP: Readonly<Record<string, string>> = {
  'connector-approval': '/decide',
  'tool-policy': '/decide',
  'tool-cache': '/tool-cache',
};

async function answerAgent(folder: string, kind: string): Promise<unknown> {
  const question = record(jsonIn(await readInput()));
  const specification: RunnerSpecification = JSON.parse(readFileSync(join(folder, 'hooks.json'), 'utf8'));
  const { approvalDeadlineMs, deadlineMs, hooks, messages, toolPolicy } = specification;
  const payload: HookPayload = {
    version: 1,
    channel: 'agent',
    timestamp: Date.now(),
    ...question,
  };
  const road = ASKED_OF_DESKTOP[kind];
  if (road) {
    const { toolInput: input, ...asked } = payload;
    const body = { ...asked, kind, input, ask: toolPolicy.ask };
    const answer = await askDesktop(folder, road, body, approvalDeadlineMs);
    if (kind === 'tool-cache') return { output: answer?.output };
    return answer?.approved === true
      ? { decision: 'allow' }
      : { decision: 'deny', reason: text(answer?.reason) || messages.unanswered };
  }
  const { decision, runs, ...verdict } = await runEvent(hooks, kind as HookEvent, payload, { messages, deadlineMs });
  keepRuns(join(folder, 'runs.jsonl'), runs);
  // Without a word of theirs things go their usual way.
  return { ...verdict, ...((decision === 'deny' || verdict.allowedBy) && { decision }) };
}

async function readInput(): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of process.stdin) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}

/** Nothing when the application doesn't answer. */
async function askDesktop(folder: string, road: string, body: object, waitMs: number): Promise<Loose | undefined> {
  try {
    const { port, token } = record(jsonIn(readFileSync(join(folder, 'bridge.json'), 'utf8')));
    const response = await fetch(`http://127.0.0.1:${port}${road}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(waitMs),
    });
    return response.ok ? record(await response.json()) : undefined;
  } catch {
    return undefined;
  }
}

/** The latest stay. */
function keepRuns(file: string, runs: readonly HookRun[]): void {
  if (runs.length === 0) return;
  try {
    appendFileSync(file, runs.map((one) => `${JSON.stringify(one)}\n`).join(''), { mode: 0o600 });
    if (statSync(file).size < MAX_RUNS_BYTES) return;
    const kept = readFileSync(file, 'utf8').trimEnd().split('\n').slice(-KEPT_RUNS);
    writeFileSync(`${file}.${process.pid}`, `${kept.join('\n')}\n`, { mode: 0o600 });
    renameSync(`${file}.${process.pid}`, file);
  } catch (error) {
    console.error(`The runs of hooks can't be kept: ${error}`);
  }
}

const [, program = '', kind = ''] = process.argv;
if (basename(program).startsWith('hook-runner.')) {
  answerAgent(dirname(program), kind).then(
    (answer) => process.stdout.write(JSON.stringify(answer)),
    (error) => {
      console.error(error);
      process.exitCode = 1;
    },
  );
}
