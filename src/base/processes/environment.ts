// Variables for agent children.

import { record } from '../loose.ts';

export type Environment = Record<string, string | undefined>;

/** Spares an agent work at its start that the application doesn't need from it. The user's own settings go first. */
export const AGENT_PERF_NEUTRAL_ENV: Readonly<Record<string, string>> = {
  QUORVANE_LTM_EMBEDDER: 'hashing',
  QUORVANE_COMPRESSION_PROBE_DISABLED: '1',
  QUORVANE_SKIP_REMOTE_MODEL_METADATA: '1',
};

export interface Machine {
  readonly env: Readonly<Environment>;
  readonly platform: NodeJS.Platform;
  readonly arch: string;
}

/** Changes the record in place and gives it back. `machine` is where the application itself runs. */
export function withAgentPerfNeutralEnv<E extends Environment>(env: E, machine: Machine = process): E {
  const variables: Environment = env;
  for (const [name, value] of Object.entries(AGENT_PERF_NEUTRAL_ENV)) {
    const own = machine.env[name];
    variables[name] = own === undefined ? value : (variables[name] ?? own);
  }
  // Intel Macs have no other embedder.
  if (machine.platform === 'darwin' && machine.arch === 'x64') variables.QUORVANE_LTM_EMBEDDER = 'hashing';
  return env;
}

/** A child's variables that are worked out anew at each start. A provider that fails gives none. */
export function readDynamicEnv(provider?: () => unknown): Record<string, string> {
  try {
    const entries = Object.entries(record(provider?.()));
    return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  } catch {
    return {};
  }
}
