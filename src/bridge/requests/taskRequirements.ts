// What a task's goal demands: a checklist that people may edit. Runs are judged by it.

export interface TaskRequirementRequests {
  /** Null when the task has none. */
  WORKSPACE_TASK_REQUIREMENTS_GET: {
    asks: { readonly taskId: string; readonly includeSource?: boolean };
    gets: (RequirementChecklist & { readonly sourceText?: string }) | null;
  };
  /** Refused with "VERSION_CONFLICT" when somebody changed it meanwhile: read it again. */
  WORKSPACE_TASK_REQUIREMENTS_UPDATE: {
    asks: { readonly taskId: string; readonly baseVersion: number; readonly items: readonly RequirementItem[] };
    gets: { readonly ok: true; readonly version: number } | { readonly ok: false; readonly error: string };
  };
}

export const REQUIREMENT_KINDS = ['need', 'constraint', 'deliverable', 'acceptance', 'step'] as const;
export type RequirementKind = (typeof REQUIREMENT_KINDS)[number];

export interface RequirementItem {
  /** "R001", "R002", … */
  readonly id: string;
  readonly kind: RequirementKind;
  readonly text: string;
  readonly priority: 'must' | 'should';
  /** Nobody said it: it follows from the rest. */
  readonly presumed?: true;
  /** Of a goal that several tasks share. */
  readonly phase?: string;
  readonly source: readonly RequirementSource[];
  /** The steps that see to it. */
  readonly nodeIds: readonly string[];
  /** Items that contradict it. */
  readonly conflictsWith?: readonly string[];
}

/** Where people said it. */
export interface RequirementSource {
  /** "trigger": the goal itself. */
  readonly doc: 'trigger' | 'attachment' | 'plan';
  readonly file?: string;
  readonly section?: string;
  /** Counted from 1 in the whole text, attachments included; as `lineTo`, which is the last one. */
  readonly lineFrom?: number;
  readonly lineTo?: number;
  /** Only in texts without headings. */
  readonly paragraph?: number;
}

/**
 * How the items came about: read from a short text or in several pieces, from a plan, or late, at the first run. "fallback":
 * nothing was found.
 */
export type ChecklistOrigin = 'short' | 'extracted' | 'fallback' | 'plan' | 'legacy';

export interface RequirementChecklist {
  /** From 1. */
  readonly version: number;
  readonly taskId: string;
  readonly origin: ChecklistOrigin;
  /** SHA-256 of the text that it was made from. */
  readonly sourceHash: string;
  readonly sourcePath?: string;
  readonly items: readonly RequirementItem[];
  /** Milliseconds since 1970. A run works by it, so that this version changes no more. */
  readonly frozenAt?: number;
  /** Ids of the items that no step sees to. */
  readonly uncovered?: readonly string[];
  readonly omittedSections?: readonly OmittedSection[];
}

/** The reason of a section that was read, but was too long for whoever planned the steps. */
export const TOO_LONG_FOR_STEPS = 'fitRequirement';

/** A part of the text that was left out. */
export interface OmittedSection {
  readonly title: string;
  /** `TOO_LONG_FOR_STEPS`, or why nobody could read it, in the language of that moment. */
  readonly reason: string;
}
