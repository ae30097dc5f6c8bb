// What the engine tells while it runs workflows. Listeners are called at once, in the order of the events.

import type { WorkflowNode } from '../document/definition.ts';
import type { Finding } from '../outsideData.ts';
import type { ScaleOutReport } from '../scale-out/report.ts';
import type { RunVariables, WorkflowRun } from './run.ts';

interface OfRun {
  /** The live record. */
  readonly run: WorkflowRun;
}
interface OfNode extends OfRun {
  readonly node: WorkflowNode;
}

export interface Interjection {
  readonly text: string;
  /** Milliseconds since 1970. */
  readonly at: number;
  readonly runId?: string;
  /** The steps that took it on the spot. */
  readonly nodeIds?: readonly string[];
}

export interface Suspicion extends Finding {
  /** The run's variable in which it stands. */
  readonly variable: string;
}

export interface WorkflowEvents {
  'run:started': OfRun;
  /** Each run ends with exactly one of the next three, after its record moved to the finished ones. */
  'run:completed': OfRun & { readonly finalVariables: RunVariables };
  'run:failed': OfRun & { readonly error: string; readonly finalVariables?: RunVariables };
  'run:cancelled': OfRun & { readonly error: string; readonly finalVariables: RunVariables };
  'run:interjection': OfRun & { readonly interjection: Interjection };

  'node:entered': OfNode & { readonly inputSnapshot: Readonly<RunVariables> };
  'node:completed': OfNode & {
    readonly result: unknown;
    readonly durationMs: number;
    readonly inputSnapshot: Readonly<RunVariables>;
  };
  'node:failed': OfNode & {
    readonly error: string;
    readonly durationMs: number;
    readonly inputSnapshot: Readonly<RunVariables>;
  };
  'node:rerun': OfNode & { readonly reason: string; readonly feedback: string | undefined };
  'node:waiting_human': OfNode & {
    readonly question: string;
    readonly approveLabel: string | undefined;
    readonly rejectLabel: string | undefined;
    readonly approveEffect: string | undefined;
    readonly rejectEffect: string | undefined;
    readonly inputSnapshot: Readonly<RunVariables>;
  };
  'node:human_reminder': OfNode & {
    readonly kind: 'remind' | 'escalate';
    readonly escalateTo: string | undefined;
    readonly question: string;
  };
  'node:side_effect': OfNode & {
    readonly effectKey: string;
    readonly businessKey: string;
    readonly action: 'executed' | 'reused' | 'unknown';
  };
  'node:data_check': OfNode & {
    readonly attempt: 1 | 2;
    readonly ok: boolean;
    readonly problems: readonly { readonly message: string }[];
  };
  /** Outside data hold phrases that try to command a model. */
  'node:suspicious': OfNode & { readonly findings: readonly Suspicion[] };
  'node:model_fallback': OfNode & {
    readonly from: string | undefined;
    readonly to: string;
    readonly tier: string;
    readonly error: string;
  };
  /** `cap`: helpers at once. */
  'node:scale_out': OfNode & ScaleOutReport & { readonly cap: number };
  'node:governance': OfNode & { readonly flag: { readonly code: string; readonly text: string } };
}

export type WorkflowEngineEvent = {
  [Name in keyof WorkflowEvents]: { readonly type: Name } & WorkflowEvents[Name];
}[keyof WorkflowEvents];
