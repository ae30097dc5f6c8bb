// How far a tool call reaches: it only reads, writes on this machine, acts on the outside world, or destroys.

import type { Loose } from '../../../base/loose.ts';

export const CONSEQUENCE_CLASSES = ['read', 'local_write', 'external', 'destructive'] as const;
export type ConsequenceClass = (typeof CONSEQUENCE_CLASSES)[number];

export const isConsequenceClass = (value: unknown): value is ConsequenceClass =>
  CONSEQUENCE_CLASSES.some((name) => name === value);

/** What the agent says about a call that waits for permission. */
export interface PermissionMarking {
  readonly severity?: string;
  readonly requestKind?: string;
  readonly description?: string;
  readonly fileChanges?: readonly { readonly path: string }[];
}

export interface ConsequenceInput {
  readonly toolName?: string;
  readonly toolInput?: unknown;
  /** A class that the agent stated itself. */
  readonly consequence?: unknown;
  readonly permission?: PermissionMarking;
  readonly toolset?: string;
  readonly dataAccess?: { readonly access?: 'read' | 'write' };
  /** The folder that the agent may write to. */
  readonly writableRoot?: string;
}

export interface ConsequenceAssessment {
  readonly cls: ConsequenceClass;
  readonly reason: string;
  readonly source:
    | 'runtime-frame'
    | 'runtime-catastrophic'
    | 'must-confirm'
    | 'toolset'
    | 'browser-intent'
    | 'data-access'
    | 'read-only-table'
    | 'default';
  /** With "local_write": the first written path outside the writable folder. */
  readonly outsideRoot?: true;
  readonly outsidePath?: string;
}

export const isRuntimeCatastrophic = (permission: PermissionMarking | undefined): boolean =>
  permission?.severity === 'extreme' || permission?.requestKind === 'catastrophic';

export function classifyConsequence(_input: ConsequenceInput): ConsequenceAssessment {
  return { cls: 'local_write', reason: 'write or execute', source: 'default' };
}

export interface ConnectorToolPolicy {
  readonly connectorId: string;
  readonly tool: string;
  readonly access?: 'read' | 'write';
  /** The connector's approval setting for the tool, such as "auto". */
  readonly decision?: string;
}

/** Whether a connector's own settings spare a tool the treatment as an outward action. */
export function connectorToolRelief(
  _toolName: string,
  _toolInput: unknown,
  _policy: ConnectorToolPolicy | undefined,
): 'read' | 'auto' | undefined {
  return undefined;
}
