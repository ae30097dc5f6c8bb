// The program of a connector, as the protocol's library speaks with it: one message a line. It gets a few usual variables
// and what it is given, none of ours besides. It ends with all that it started, and never outlives us.

import type { ChildProcess } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { stripVTControlCharacters } from 'node:util';
import { type JSONRPCMessage, ReadBuffer, serializeMessage, type Transport } from '@modelcontextprotocol/client';
import { endWithUs, launchManaged } from './processes/managed.ts';
import { endTree, terminateChild, waitExit } from './processes/tree.ts';
import { findOnPath } from './programOnPath.ts';

export interface Program {
  readonly command: string;
  readonly args: readonly string[];
  /** Besides the usual ones. Those that are null go. */
  readonly variables: Variables;
  /** What the guard of its installer adds, above all else. */
  readonly guard?: Variables;
  readonly folder?: string;
}

type Variables = Readonly<Record<string, string | null>>;

/** What programs need to find their files and each other. */
const USUAL_VARIABLES =
  process.platform === 'win32'
    ? [
        ...['APPDATA', 'COMSPEC', 'HOMEDRIVE', 'HOMEPATH', 'LOCALAPPDATA', 'PATH', 'PATHEXT', 'PROCESSOR_ARCHITECTURE'],
        ...['PROGRAMDATA', 'PROGRAMFILES', 'PROGRAMFILES(X86)', 'PROGRAMW6432', 'SYSTEMDRIVE', 'SYSTEMROOT', 'TEMP'],
        ...['USERNAME', 'USERPROFILE', 'WINDIR'],
      ]
    : ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'TERM', 'TMPDIR', 'USER'];
/** How the person's network is reached: a company's proxy, and the certificates by which it is known. */
const NETWORK_VARIABLES = [
  ...['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'NO_PROXY'],
  ...['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR', 'REQUESTS_CA_BUNDLE', 'CURL_CA_BUNDLE'],
];
const PASSED_ON = new Set([...USUAL_VARIABLES, ...NETWORK_VARIABLES]);
/** Without input most end by themselves at once, others when they are asked to. */
const INPUT_GRACE_MS = 500;
const GRACE_MS = 1000;
const LAST_WORDS_MS = 1000;
const MAX_ERROR_OUTPUT = 4000;

export function programEnvironment(
  { variables, guard = {} }: Pick<Program, 'variables' | 'guard'>,
  own: NodeJS.ProcessEnv = process.env,
): Record<string, string> {
  const passedOn = Object.entries(own).filter(([name]) => PASSED_ON.has(name.toUpperCase()));
  // What was reached without a proxy stays so: the guard only adds itself.
  const isDirect = (name: string) => /no_?proxy$/i.test(name);
  const hosts = [guard, variables, own]
    .flatMap((each) => Object.entries(each))
    .flatMap(([name, value]) => (isDirect(name) && value ? value.split(',') : []));
  const direct = Object.keys(guard)
    .filter(isDirect)
    .map((name) => [name, [...new Set(hosts)].join()]);
  const all = { ...Object.fromEntries(passedOn), ...variables, ...guard, ...Object.fromEntries(direct) };
  return Object.fromEntries(
    Object.entries(all).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
  );
}

export class ProgramTransport implements Transport {
  onclose?: Transport['onclose'];
  onerror?: Transport['onerror'];
  onmessage?: Transport['onmessage'];
  readonly #program: Program;
  readonly #received = new ReadBuffer();
  #child: ChildProcess | undefined;
  #errorOutput = '';
  readonly #closed = Promise.withResolvers<void>();

  constructor(program: Program) {
    this.#program = program;
  }

  /** The end of what the program has complained about. */
  get errorOutput(): string {
    return stripVTControlCharacters(this.#errorOutput).trim();
  }

  async start(): Promise<void> {
    const { command, args, folder } = this.#program;
    const env = programEnvironment(this.#program);
    // Windows itself would find no batch file, and "npx" is one.
    const program = (process.platform === 'win32' && findOnPath(command, env)) || command;
    const child = launchManaged(program, args, {
      env,
      stdio: 'pipe',
      ...(folder !== undefined && { cwd: folder }),
    });
    this.#child = child;
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    child.on('spawn', resolve).on('error', reject);
    const letGo = endWithUs(child);
    child.on('close', () => {
      letGo();
      this.#closed.resolve();
      this.onclose?.();
    });
    child.stdin?.on('error', (error) => this.onerror?.(error));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#errorOutput = (this.#errorOutput + text).slice(-MAX_ERROR_OUTPUT);
    });
    child.stdout?.on('data', (chunk: Buffer) => this.#take(chunk));
    await promise;
  }

  #take(chunk: Buffer): void {
    try {
      this.#received.append(chunk);
    } catch (error) {
      // More than a message may hold: nothing after it can be understood.
      this.onerror?.(error as Error);
      void this.close();
      return;
    }
    for (;;) {
      try {
        const message = this.#received.readMessage();
        if (!message) return;
        this.onmessage?.(message);
      } catch (error) {
        // Some programs write other lines as well.
        this.onerror?.(error as Error);
      }
    }
  }

  send(message: JSONRPCMessage): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const input = this.#child?.stdin;
    if (!input?.writable) throw new Error('The program has ended');
    input.write(serializeMessage(message), (error) => (error ? reject(error) : resolve()));
    return promise;
  }

  async close(): Promise<void> {
    const child = this.#child;
    if (!child) return;
    child.stdin?.end();
    await waitExit(child, INPUT_GRACE_MS);
    await terminateChild(child, { graceMs: GRACE_MS });
    await endTree(child);
    // What it has written last still arrives.
    await Promise.race([this.#closed.promise, wait(LAST_WORDS_MS, undefined, { ref: false })]);
  }
}
