// What travels when tasks are taken elsewhere: their steps and employees, the order in which they follow each other, and
// what they need on the other side. Runs, chats and chosen folders stay.

import type { ConnectorDef } from '../../connectors/definition/connectorDef.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../workflow/document/definition.ts';

export const SUPER_TASK_PACKAGE_KIND = 'quorvane-super-task';
export const SUPER_TASK_PACKAGE_VERSION = 1;
export const SUPER_TASK_PACKAGE_MAX_TASKS = 50;
export const MAX_TASK_CONNECTORS = 10;

export interface SuperTaskPackage {
  readonly kind: typeof SUPER_TASK_PACKAGE_KIND;
  readonly version: typeof SUPER_TASK_PACKAGE_VERSION;
  /** Milliseconds since 1970. */
  readonly exportedAt: number;
  readonly appVersion: string;
  /** There when some of the tasks follow each other. */
  readonly chain?: { readonly title: string };
  readonly tasks: readonly PackagedTask[];
  readonly refs: PackageRefs;
  /** With their secrets: only in files with a password. */
  readonly connectors?: readonly PackagedConnector[];
}

export interface PackagedTask {
  /** By which the package speaks of it. */
  readonly key: string;
  readonly name: string;
  readonly workflowDef: PackedWorkflow;
  readonly members: readonly string[];
  readonly connectorIds?: readonly string[];
  readonly chain?: {
    /** Counted from 0. */
    readonly index: number;
    /** Keys of the tasks that come before. */
    readonly dependsOn: readonly string[];
    readonly manualStart?: true;
  };
}

export interface PackedWorkflow extends Pick<WorkflowDefinition, 'name' | 'version' | 'inputs'> {
  readonly description: string;
  readonly nodes: PackedNode[];
  readonly agentMode?: 'single' | 'multi';
  readonly triggers?: readonly PackedTrigger[];
  readonly triggerQueue?: { readonly maxQueued?: number; readonly onFull?: string };
}

export interface PackedNode extends WorkflowNode {
  readonly position?: { readonly x: number; readonly y: number };
}

export interface PackedTrigger {
  readonly id: string;
  readonly kind: string;
  readonly enabled?: boolean;
  readonly [field: string]: unknown;
}

/** What the tasks refer to, by the names of the computer that they come from. */
export interface PackageRefs {
  readonly connectors: readonly {
    readonly id: string;
    readonly name: string;
    /** Names of its fields that hold secrets. */
    readonly secretFields?: readonly string[];
  }[];
  readonly roles: readonly { readonly id: string; readonly name: string }[];
}

export interface PackagedConnector {
  readonly def: ConnectorDef;
  /** By the names to which the definition refers. */
  readonly secrets: Readonly<Record<string, string>>;
  /** People sign in anew on the other side. */
  readonly needsSignIn?: true;
}
