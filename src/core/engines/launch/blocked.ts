// Finds out why Windows refused to start the agent's program. The failed start itself only says "UNKNOWN"; the system's
// command interpreter gets the reason in words and as an exit code. Nothing here fails.

import { spawn } from 'node:child_process';
import { win32 } from 'node:path';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { type BlockKind, blockedStartGuidance, blockKindIn } from '../../../base/errors/engineStart.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { record, text } from '../../../base/loose.ts';

export interface SpawnBlock {
  readonly kind: BlockKind;
  /** The state of Windows' own Smart App Control. */
  readonly smartAppControl: 'on' | 'evaluating' | 'off' | 'unknown';
  /** Of the interpreter that tried the program. */
  readonly exitCode?: number;
}

export interface Probe {
  readonly command: string;
  readonly args: readonly string[];
  readonly timeoutMs: number;
  /** The arguments are quoted already. */
  readonly verbatim?: boolean;
}

export interface ProbeResult {
  /** Absent when the program did not run to its end. */
  readonly code?: number;
  readonly stdout: string;
  readonly stderr: string;
}

type RunProbe = (probe: Probe) => Promise<ProbeResult>;

const CACHE_MS = 60_000;
const MAX_OUTPUT = 8192;
const INTERPRETER_MS = 15_000;
const REGISTRY_MS = 5000;
/** Errors of Windows, which the interpreter ends with. */
const kindsByCode: Readonly<Record<number, BlockKind>> = {
  4551: 'app_control',
  1260: 'app_control',
  225: 'antivirus',
  226: 'antivirus',
};
const smartAppControlStates = ['off', 'on', 'evaluating'] as const;

const known = new Map<string, { readonly at: number; readonly block: SpawnBlock }>();

/** Whether a failed start looks like a refusal of the system. */
export function isWinSpawnBlocked(error: unknown, platform: NodeJS.Platform = process.platform): boolean {
  if (platform !== 'win32' || !error) return false;
  const { code, syscall } = record(error);
  if (code === 'UNKNOWN' && (!syscall || text(syscall).startsWith('spawn'))) return true;
  return /\bspawn\b.*\bUNKNOWN\b/.test(messageOf(error));
}

/** What people should do about a start that the system refused; nothing for any other failure. */
export async function explainBlockedStart(failure: unknown, exePath: string): Promise<string | undefined> {
  if (!isWinSpawnBlocked(failure)) return undefined;
  const { kind, smartAppControl } = await diagnoseWinSpawnBlock(exePath);
  return blockedStartGuidance(kind, displayRuntimeDir(exePath) ?? win32.dirname(exePath), smartAppControl);
}

/** What was found in the last minute is not looked for again. */
export async function diagnoseWinSpawnBlock(
  exePath: string,
  run: RunProbe = runProbe,
  now: () => number = Date.now,
): Promise<SpawnBlock> {
  const last = known.get(exePath);
  if (last && now() - last.at < CACHE_MS) return last.block;
  // The system may refuse to start these as well.
  const attempt = (probe: Probe) => run(probe).catch((): ProbeResult => ({ stdout: '', stderr: '' }));
  const [tried, registry] = await Promise.all([
    attempt({
      command: process.env.ComSpec || 'cmd.exe',
      args: ['/d', '/s', '/c', `""${exePath}" --version"`],
      timeoutMs: INTERPRETER_MS,
      verbatim: true,
    }),
    attempt({
      command: 'reg.exe',
      args: [
        ...['query', String.raw`HKLM\SYSTEM\CurrentControlSet\Control\CI\Policy`],
        ...['/v', 'VerifiedAndReputablePolicyState'],
      ],
      timeoutMs: REGISTRY_MS,
    }),
  ]);
  const block: SpawnBlock = {
    kind: blockKindOf(tried),
    smartAppControl: smartAppControlIn(registry),
    ...(tried.code !== undefined && { exitCode: tried.code }),
  };
  known.set(exePath, { at: now(), block });
  return block;
}

function blockKindOf({ code, stdout, stderr }: ProbeResult): BlockKind {
  if (code === undefined) return 'unknown';
  return kindsByCode[code] ?? blockKindIn(`${stderr}\n${stdout}`) ?? 'unknown';
}

function smartAppControlIn({ code, stdout }: ProbeResult): SpawnBlock['smartAppControl'] {
  if (code === undefined) return 'unknown';
  const [, value] = /VerifiedAndReputablePolicyState\s+REG_DWORD\s+0x([0-9a-f]+)/i.exec(stdout) ?? [];
  return smartAppControlStates[Number.parseInt(value ?? '', 16)] ?? 'unknown';
}

function runProbe({ command, args, timeoutMs, verbatim = false }: Probe): Promise<ProbeResult> {
  return new Promise((resolve) => {
    const output = { stdout: '', stderr: '' };
    const end = (code?: number | null) => {
      clearTimeout(timer);
      resolve({ ...output, ...(typeof code === 'number' && { code }) });
    };
    const child = spawn(command, [...args], {
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    const timer = setTimeout(() => {
      child.kill();
      end();
    }, timeoutMs);
    for (const name of ['stdout', 'stderr'] as const) {
      const decode = createWinConsoleDecoder();
      child[name].on('data', (chunk: Buffer) => {
        const piece = decode(chunk);
        if (output[name].length < MAX_OUTPUT) output[name] += piece;
      });
    }
    child.once('error', () => end());
    child.once('close', (code) => end(code));
  });
}

/** Programs of a Chinese Windows write in its own character set. */
export const createWinConsoleDecoder = (platform: NodeJS.Platform = process.platform) =>
  createChunkDecoder(platform === 'win32', platform);

/** The folder that people let their security software trust, as they can paste it; nothing outside the user's own data. */
export function displayRuntimeDir(exePath = '', localAppData = process.env.LOCALAPPDATA): string | undefined {
  const path = exePath.replaceAll('/', '\\');
  const root = localAppData?.replaceAll('/', '\\').replace(/\\+$/, '');
  if (!root || !path.toLowerCase().startsWith(`${root.toLowerCase()}\\`)) return undefined;
  const rest = path.slice(root.length);
  const runtimes = '\\runtimes\\';
  const at = rest.toLowerCase().indexOf(runtimes);
  const folder = at < 0 ? rest.slice(0, rest.lastIndexOf('\\')) : rest.slice(0, at + runtimes.length - 1);
  return folder ? `%LOCALAPPDATA%${folder}` : undefined;
}
