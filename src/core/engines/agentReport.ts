// What the agent last said of itself when it was ready: the company policy that it follows, and the sandbox that it runs
// commands in.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import { type Loose, record } from '../../base/loose.ts';
import { type AgentPolicyStatus, mapSandboxCapability, type SandboxCapability } from './protocol/policyStatus.ts';

export interface AgentReadiness {
  /** An agent's own process, or a worker of the runtime service. */
  readonly channel: 'engine' | 'worker';
  readonly capabilities: readonly string[];
  readonly policyStatus?: AgentPolicyStatus;
  readonly sandbox?: SandboxCapability;
}

export interface AgentPolicyReport {
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly channel: AgentReadiness['channel'];
  /** The agent takes over changes of the policy while it runs. */
  readonly policySync: boolean;
  readonly status?: AgentPolicyStatus;
}

export interface AgentReportNeeds {
  readonly log: Log;
  /** Hears at every start of an agent whether it takes over changes of the policy. */
  readonly onPolicySupport?: (isSupported: boolean) => void;
}

export class AgentReport {
  readonly #needs: AgentReportNeeds;
  #policy: AgentPolicyReport | undefined;
  #sandbox: { readonly toldBy: 'engine' | 'service'; readonly capability: SandboxCapability } | undefined;

  constructor(needs: AgentReportNeeds) {
    this.#needs = needs;
  }

  noteAgentReady({ channel, capabilities, policyStatus, sandbox }: AgentReadiness, now = Date.now()): void {
    if (channel === 'engine' && sandbox) this.#sandbox = { toldBy: 'engine', capability: sandbox };
    const policySync = capabilities.includes('policy_sync');
    // Workers say nothing of the policy, but follow the same one.
    const status = policyStatus ?? (channel === 'worker' ? this.#policy?.status : undefined);
    this.#policy = { at: now, channel, policySync, ...(status && { status }) };
    try {
      this.#needs.onPolicySupport?.(policySync);
    } catch (error) {
      this.#needs.log.warn('engines', `Policy synchronisation failed: ${messageOf(error)}`);
    }
  }

  /** The runtime service's health answer counts only until an agent has spoken for itself. */
  noteAgentSandboxFromHealth(health: Loose): void {
    if (this.#sandbox?.toldBy === 'engine' || !health.sandbox) return;
    const { backend, guarantees, degraded } = record(health.sandbox);
    const caps = { sandbox_backend: backend, sandbox_guarantees: guarantees, sandbox_degraded: degraded };
    const capability = mapSandboxCapability({ caps });
    if (capability) this.#sandbox = { toldBy: 'service', capability };
  }

  getAgentPolicyReport(): AgentPolicyReport | undefined {
    return this.#policy;
  }

  getAgentSandboxReport(): SandboxCapability | undefined {
    return this.#sandbox?.capability;
  }
}
