// Tries whether one form of the agent runs, by asking for its version. Never fails and leaves no process behind.

import { once } from 'node:events';
import { createChunkDecoder } from '../../../base/documents/textDecoding.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Environment } from '../../../base/processes/environment.ts';
import { forceKillTree, startAgentProcess } from './agentProcess.ts';
import { type AgentLaunch, cliLaunchCandidates, type LaunchForm } from './forms.ts';

const TIMEOUT_MS = 60_000;
/**
 * Characters of stderr that are kept, counted from its end.
 */
const MAX_ERROR_TAIL = 2000;

export interface ProbeOptions {
  /** Path of the launcher script. */
  readonly launcher: string;
  /** The best one that is there when absent. */
  readonly form?: LaunchForm;
  readonly exists?: (path: string) => boolean;
  readonly env?: Readonly<Environment>;
  readonly timeoutMs?: number;
}

export interface ProbeResult {
  readonly ok: boolean;
  readonly form: LaunchForm;
  /** Empty when the layout has no such form. */
  readonly exe: string;
  /** Absent when it didn't start or didn't end. */
  readonly code?: number;
  /**
   * Why the probe failed; absent when `ok` is true.
   */
  readonly error?: string;
}

/**
 * Takes the requested form, or else the first candidate; the form set with `setPreferredCliForm`
 * plays no part here. Start errors and the timeout end up in `error` as well.
 */
export async function probeAgentLaunch(options: ProbeOptions): Promise<ProbeResult> {
  const { launcher, form, exists, env = process.env, timeoutMs = TIMEOUT_MS } = options;
  const candidates = cliLaunchCandidates({ launcher, ...(exists && { exists }) });
  const pick = form ? candidates.find((candidate) => candidate.form === form) : candidates[0];
  // The candidates end with the launcher even if its file is missing, so this happens only when a
  // form was asked for.
  if (!pick) return { ok: false, form: form ?? 'launcher', exe: '', error: 'ENOENT: layout not present' };
  const tried = { form: pick.form, exe: pick.exe };
  try {
    const { code, error } = await askVersion(pick, env, timeoutMs);
    return code === 0 ? { ...tried, ok: true, code } : { ...tried, ok: false, ...(code !== null && { code }), error };
  } catch (error) {
    return { ...tried, ok: false, error: messageOf(error) };
  }
}

/**
 * Only stderr is read; stdout is ignored, so its output can't fill a pipe and block the child.
 */
async function askVersion(launch: AgentLaunch, env: Readonly<Environment>, timeoutMs: number) {
  const child = startAgentProcess(launch, ['--version'], { env, stdio: ['ignore', 'ignore', 'pipe'], stage: 'probe' });
  const decode = createChunkDecoder(true);
  let errors = '';
  child.stderr?.on('data', (chunk: Uint8Array) => {
    // Cutting after each chunk keeps memory bounded however much the child writes.
    errors = (errors + decode(chunk)).slice(-MAX_ERROR_TAIL);
  });
  const timeout = AbortSignal.timeout(timeoutMs);
  try {
    // "close" comes after the exit and once stderr is closed, so the last error text is in. `once`
    // also rejects on an "error" event, as when the file is missing.
    const [code, signal]: (number | string | null)[] = await once(child, 'close', { signal: timeout });
    const exitCode = typeof code === 'number' ? code : null;
    return { code: exitCode, error: errors.trim() || `exit code ${exitCode ?? signal}` };
  } catch (error) {
    // Tells the time limit from a failed start, which is passed on as it is.
    if (!timeout.aborted) throw error;
    // Awaited before throwing, so that the caller gets its result only after the kill has been
    // carried out.
    await forceKillTree(child);
    throw new Error(`probe timed out after ${timeoutMs}ms`);
  }
}
