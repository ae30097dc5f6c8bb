// What the user switched on or off in the agent itself, kept with the account. Agents read it when they start.

import { record } from '../../base/loose.ts';
import { AccountFile } from '../accounts/accountFile.ts';
import type { AccountScope } from '../accounts/accountScope.ts';

export const DEFAULT_AGENT_RUNTIME_FLAGS = { toolOutputRiskScan: true, taskSuggestions: true, mcpApps: true } as const;
export type AgentRuntimeFlag = keyof typeof DEFAULT_AGENT_RUNTIME_FLAGS;
export type AgentRuntimeFlags = Readonly<Record<AgentRuntimeFlag, boolean>>;

export const AGENT_RUNTIME_FLAG_ENV: Readonly<Record<AgentRuntimeFlag, string>> = {
  toolOutputRiskScan: 'QUORVANE_TOOL_OUTPUT_RISK_SCAN',
  taskSuggestions: 'QUORVANE_TASK_SUGGESTIONS',
  mcpApps: 'QUORVANE_MCP_APPS',
};

/** Of no concern to the user. */
export const AGENT_FIXED_RUNTIME_ENV = { QUORVANE_MCP_LAZY_START: '1' } as const;

const flagNames = Object.keys(DEFAULT_AGENT_RUNTIME_FLAGS) as AgentRuntimeFlag[];

export interface AgentRuntimeFlagsState {
  readonly flags: AgentRuntimeFlags;
  /** Agents that were running at the first change don't know it. */
  readonly changedSinceStart: boolean;
}

export class AgentRuntimeFlagStore {
  readonly #file: AccountFile<AgentRuntimeFlags>;
  #changedSinceStart = false;

  constructor(scope: Pick<AccountScope, 'accountPath'>) {
    this.#file = new AccountFile(scope, 'agent-runtime-flags.json', (stored) =>
      withPatch(DEFAULT_AGENT_RUNTIME_FLAGS, stored),
    );
  }

  state(): AgentRuntimeFlagsState {
    return { flags: this.#file.read(), changedSinceStart: this.#changedSinceStart };
  }

  /** Whatever in the patch isn't a flag set to true or false is passed over. Fails when it can't be saved. */
  setAgentRuntimeFlags(patch: unknown): AgentRuntimeFlagsState {
    const previous = this.#file.read();
    const next = withPatch(previous, patch);
    if (flagNames.some((name) => next[name] !== previous[name])) {
      this.#file.write(next);
      this.#changedSinceStart = true;
    }
    return this.state();
  }

  /** The flags as an agent reads them. */
  variables(): Record<string, string> {
    const flags = this.#file.read();
    const switches = flagNames.map((name) => [AGENT_RUNTIME_FLAG_ENV[name], flags[name] ? '1' : '0'] as const);
    return { ...AGENT_FIXED_RUNTIME_ENV, ...Object.fromEntries(switches) };
  }
}

function withPatch(flags: AgentRuntimeFlags, patch: unknown): AgentRuntimeFlags {
  const given = Object.entries(record(patch)).filter(
    ([name, value]) => Object.hasOwn(flags, name) && typeof value === 'boolean',
  );
  return { ...flags, ...Object.fromEntries(given) };
}
