// What an agent reports of itself when it is ready: the company policy that it follows and the sandbox that it runs
// commands in.

import { finiteNumber, isRecord, type Loose, list, present, record, text } from '../../../base/loose.ts';
import { cut } from './fields.ts';

export interface AgentPolicyStatus {
  /** Where its policy comes from. */
  readonly sources: readonly string[];
  readonly issues: readonly string[];
  readonly sandboxRequired?: boolean;
  readonly hooksManagedOnly?: boolean;
  readonly mcpAllowConfigured?: boolean;
  readonly networkEnabled?: boolean;
  readonly preauthorized?: boolean;
  /** The rules for commands. */
  readonly execPolicy?: {
    readonly status?: string;
    readonly version?: string;
    readonly rules?: number;
    readonly failClosed?: boolean;
  };
}

export interface SandboxCapability {
  /** "none" without a sandbox. */
  readonly backend: string;
  readonly guarantees: {
    readonly writeConfined?: boolean;
    readonly noUiInteraction?: boolean;
    readonly networkIsolation?: boolean;
  };
  /** What the sandbox can't do on this computer. */
  readonly degraded: readonly string[];
}

export function mapAgentPolicyStatus({ policy_status: status }: Loose): AgentPolicyStatus | undefined {
  if (!isRecord(status)) return undefined;
  return present({
    sources: boundedStrings(status.sources, 20, 1024),
    issues: boundedStrings(status.issues, 50, 500),
    sandboxRequired: flag(status.sandbox_required),
    hooksManagedOnly: flag(status.hooks_managed_only),
    mcpAllowConfigured: flag(status.mcp_allow_configured),
    networkEnabled: flag(status.network_enabled),
    preauthorized: flag(status.preauthorized),
    execPolicy: isRecord(status.exec_policy) ? execPolicy(status.exec_policy) : undefined,
  });
}

function execPolicy({ status, version, rules, fail_closed }: Loose): NonNullable<AgentPolicyStatus['execPolicy']> {
  const count = finiteNumber(rules);
  return present({
    status: cut(status, 64) || undefined,
    version: cut(finiteNumber(version)?.toString() ?? version, 64) || undefined,
    rules: count === undefined ? undefined : Math.max(Math.floor(count), 0),
    failClosed: flag(fail_closed),
  });
}

/** Nothing when the agent says nothing of a sandbox. */
export function mapSandboxCapability(frame: Loose): SandboxCapability | undefined {
  const caps = record(frame.caps);
  const told = ['sandbox_backend', 'sandbox_guarantees', 'sandbox_degraded'];
  if (!told.some((name) => Object.hasOwn(caps, name))) return undefined;
  const { write_confined, no_ui_interaction, network_isolation } = record(caps.sandbox_guarantees);
  return {
    backend: text(caps.sandbox_backend).trim().slice(0, 64) || 'none',
    guarantees: present({
      writeConfined: flag(write_confined),
      noUiInteraction: flag(no_ui_interaction),
      networkIsolation: flag(network_isolation),
    }),
    degraded: boundedStrings(caps.sandbox_degraded, 50, 1024),
  };
}

const flag = (value: unknown): boolean | undefined => (typeof value === 'boolean' ? value : undefined);

/** The texts of a list without control characters; records and lists in it count as their JSON text. */
export function boundedStrings(value: unknown, maxItems: number, maxLength: number): string[] {
  const texts: string[] = [];
  for (const entry of list(value)) {
    if (texts.length >= maxItems) break;
    const cleaned = entryText(entry)
      .replace(/[\0-\x1f\x7f]+/g, ' ')
      .trim();
    if (cleaned) texts.push(cleaned.slice(0, maxLength));
  }
  return texts;
}

function entryText(entry: unknown): string {
  if (typeof entry !== 'object' || entry === null) return text(entry);
  try {
    return JSON.stringify(entry);
  } catch {
    return ''; // Nested too deep for the serialiser.
  }
}
