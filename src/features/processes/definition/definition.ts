// A process: the template of recurring work. Chosen for what somebody wants, adapted to it and given employees, it becomes a
// workflow. Its texts are Chinese; other languages stand in `translations`.

import type { ModelTier } from '../../../core/models/tiers/rules.ts';
import type { AcceptanceRule, NodeConfig, OutputSchema, Scalable } from '../../workflow/document/definition.ts';

/** "L1" is a company's own, "L2" a standard one that nobody here changes, "L3" was made from a workflow that worked. */
export const PROCESS_TIERS = ['L1', 'L2', 'L3'] as const;
export type ProcessTier = (typeof PROCESS_TIERS)[number];

export interface ProcessDefinition {
  readonly id: string;
  /** Such as "1.0.12". */
  readonly version: string;
  readonly tier: ProcessTier;
  readonly title: string;
  readonly description?: string;
  /** What people may say when they need it. */
  readonly intents: readonly string[];
  readonly params: readonly ProcessParam[];
  readonly slots: readonly ProcessSlot[];
  readonly steps: readonly ProcessStep[];
  /** Steps that may be added. */
  readonly catalog?: readonly ProcessStep[];
  /** Fewest employees. A draft may lack it, as `scope` and `provenance`. */
  readonly minSeats?: number;
  /** Takes the slots that suit nobody. */
  readonly defaultRoleId?: string;
  readonly scope?: 'general' | 'regional';
  /** Countries, as two capital letters. */
  readonly jurisdiction?: readonly string[];
  /** First and last day, as "2026-01-31". */
  readonly effectiveFrom?: string;
  readonly effectiveTo?: string;
  readonly regulationRefs?: readonly RegulationRef[];
  /** A local expert looked at it. */
  readonly review?: { readonly reviewer: string; readonly role: string; readonly reviewedAt: string };
  /** Rules of a region that steps cite. */
  readonly ruleRefs?: readonly string[];
  readonly provenance?: { readonly source: string; readonly citation?: string };
  readonly translations?: Readonly<Record<string, ProcessTranslation>>;
  readonly triggers?: unknown;
  readonly demo?: boolean;
}

export const PARAM_TYPES = ['string', 'number', 'date', 'enum', 'text'] as const;

export interface ProcessParam {
  /** Word characters: texts name it as `${key}`. */
  readonly key: string;
  readonly label: string;
  readonly type: (typeof PARAM_TYPES)[number];
  readonly description?: string;
  /** Of "enum". */
  readonly options?: readonly string[];
  readonly required?: boolean;
  /** Counts until somebody enters another. */
  readonly defaultValue?: string | number;
}

/** A post that an employee takes. */
export interface ProcessSlot {
  readonly id: string;
  /** What the employee must be able to do. */
  readonly capability: string;
  readonly keywords?: readonly string[];
  readonly departments?: readonly string[];
  readonly preferredRoleIds?: readonly string[];
}

export const STEP_KINDS = ['llm_call', 'human_confirm', 'tool_call', 'wait_until'] as const;

export interface ProcessStep {
  readonly id: string;
  readonly title?: string;
  /** What to do, to decide or to wait for. */
  readonly goal?: string;
  readonly kind: (typeof STEP_KINDS)[number];
  /** Who does an "llm_call". */
  readonly slot?: string;
  /** Ids of the steps that it waits for. */
  readonly after: readonly string[];
  /** May be left out; it is, unless `enabledByDefault`. */
  readonly optional?: boolean;
  readonly enabledByDefault?: boolean;
  /** The clause or source behind it. */
  readonly citation?: string;
  readonly modelTier?: ModelTier;
  readonly involvesData?: boolean;
  readonly outputKey?: string;
  readonly outputSchema?: OutputSchema;
  readonly acceptance?: readonly AcceptanceRule[];
  readonly scalable?: Scalable;
  readonly dataSource?: { readonly kind: string; readonly ref?: string; readonly note?: string };
  readonly toolName?: string;
  /** Its `${…}` are filled when the tool is called. */
  readonly toolInput?: Readonly<Record<string, unknown>>;
  readonly settings?: StepSettings;
}

/** What else a step of a workflow may say, under the same names. */
export const STEP_SETTINGS = [
  ...(['deliverable', 'inputs', 'toolsets', 'sideEffect', 'external'] as const),
  ...(['requireComment', 'approveLabel', 'rejectLabel', 'approveEffect', 'rejectEffect'] as const),
  ...(['timeoutSec', 'timeoutPolicy'] as const),
] as const;
export type StepSettings = Readonly<Pick<NodeConfig, (typeof STEP_SETTINGS)[number]>>;

/** Absent and empty texts stay as the process has them. */
export interface ProcessTranslation {
  readonly title?: string;
  readonly description?: string;
  readonly intents?: readonly string[];
  readonly params?: Readonly<Record<string, { readonly label?: string; readonly description?: string }>>;
  readonly slots?: Readonly<Record<string, { readonly capability?: string }>>;
  /** Also of steps that may be added. */
  readonly steps?: Readonly<Record<string, StepTexts>>;
}

export interface StepTexts {
  readonly title?: string;
  readonly goal?: string;
  readonly citation?: string;
}

export interface RegulationRef {
  readonly issuer: string;
  readonly title: string;
  readonly clause?: string;
  readonly versionDate?: string;
  /** Two letters. */
  readonly language: string;
  /** Its text in that language. */
  readonly originalText?: string;
  readonly translations?: Readonly<Record<string, string>>;
}

/** What was chosen for one workflow. */
export interface ProcessSelection {
  /** As entered. */
  params: Record<string, unknown>;
  /** Ids of optional steps. */
  enabledOptional: string[];
  /** With an empty `after` the step waits for what the process says. */
  added: { catalogStepId: string; after: string[] }[];
}

/** Those that may be added last. */
export const allSteps = ({ steps, catalog = [] }: Pick<ProcessDefinition, 'steps' | 'catalog'>): ProcessStep[] => [
  ...steps,
  ...catalog,
];

const WORKBENCH_TOOL = /^(?:finance-audit|video-publish|ads-publish|store-ops):/;

/** Some step needs one of the workbenches, which only some companies have. */
export const processUsesWorkbenchTool = (definition: Pick<ProcessDefinition, 'steps' | 'catalog'>): boolean =>
  allSteps(definition).some(({ toolName }) => WORKBENCH_TOOL.test(toolName ?? ''));

export const stepTitle = ({ id, title }: Pick<ProcessStep, 'id' | 'title'>): string => title || id;
