// The workflow document: a graph of steps from one start to its ends. Editors and repairs change its steps in place, so
// its records are plain and writable; whoever only reads takes them as readonly.

export const ALLOWED_NODE_TYPES = [
  'llm_call',
  'tool_call',
  'branch',
  'human_confirm',
  'parallel',
  'loop',
  'multi_agent',
  'collab',
  'delegate',
  'start',
  'end',
] as const;

/** "wait_until" comes from processes alone: the engine runs it, but no generated workflow may hold it. */
export type NodeType = (typeof ALLOWED_NODE_TYPES)[number] | 'wait_until';

/** The `kind` of origin of a workflow that came in a package: somebody else may have written it. */
export const FROM_PACKAGE = 'package';

export interface WorkflowDefinition {
  id: string;
  name: string;
  description?: string;
  version: number;
  /** How model steps may be split among helpers; absent means "single". */
  agentMode?: 'single' | 'multi' | 'auto';
  nodes: WorkflowNode[];
  inputs?: WorkflowInput[];
  /** Set when the workflow was made from a process. */
  authority?: { processId?: string; [field: string]: unknown };
  templateId?: string;
  origin?: { kind: string; [field: string]: unknown };
  workFolderId?: string;
  /** Milliseconds since 1970, as `updatedAt`. */
  createdAt?: number;
  updatedAt?: number;
}

export interface WorkflowInput {
  key: string;
  defaultValue?: unknown;
  [field: string]: unknown;
}

export interface WorkflowNode {
  /** Word characters, or `${node_…_result}` can't name the step. */
  id: string;
  type: NodeType;
  /** The id stands in where there is none. */
  name?: string;
  /** Ids of the steps that follow. A branch has two slots: the step for true, then the one for false; "" is an empty slot. */
  next: string[];
  config?: NodeConfig;
}

/** What a step does. Which fields count depends on its type; others are kept as they are. */
export interface NodeConfig {
  /** The task of an employee; `prompt` wins where both are set. */
  goal?: string;
  prompt?: string;
  roleId?: string;
  /** `roleId` first. */
  candidateRoleIds?: string[];
  mode?: string;
  /** With a model set, the tier isn't asked. */
  model?: string;
  modelTier?: string;
  toolsets?: string[];
  /** A further name for the result among the run's variables. Counts only when made of word characters. */
  outputKey?: string;
  /** The result comes from outside, as that of every tool does. */
  external?: boolean;
  /** What the step hands on. */
  deliverable?: string;
  paramFill?: ParamFill;
  toolName?: string;
  /** The tool's arguments; their texts may hold `${variable}`. */
  input?: Record<string, unknown>;
  sideEffect?: SideEffect;

  involvesData?: boolean;
  dataSource?: DataSource;
  inputs?: DataInput[];
  outputSchema?: OutputSchema;
  acceptance?: AcceptanceRule[];

  scalable?: Scalable;
  autoScaleOut?: { enabled?: boolean };
  /** False keeps the step with one employee. */
  multiAgent?: boolean;

  question?: string;
  requireComment?: boolean;
  approveLabel?: string;
  rejectLabel?: string;
  approveEffect?: string;
  rejectEffect?: string;
  /** How long a person may take; then the step fails. */
  timeoutSec?: number;
  timeoutPolicy?: TimeoutPolicy;
  /** Put in by a repair, not by a person. */
  systemInserted?: boolean;
  /** The project manager's summary. */
  isSystemPmo?: boolean;

  /** Of a branch: true leads to the first slot of `next`. */
  condition?: string;
  branchJudge?: BranchJudge;
  /** Of a loop, which also knows `result` and `iteration` there. */
  exitCondition?: string;
  maxIterations?: number;
  /** Of "parallel": what is done side by side. */
  tasks?: ParallelTask[];
  /** Of "multi_agent". */
  roleIds?: string[];
  maxConcurrency?: number;

  targetMachine?: string;
  legionId?: string;
  /** Connectors and skills that a person chose for the step. */
  picked?: { connectorIds?: string[]; skillIds?: string[] };
  [field: string]: unknown;
}

/** A text of the step that lacks values of the process's parameters; it is written anew once people have given them. */
export interface ParamFill {
  /** "goal" or "question". */
  field: string;
  /** The whole text, with `${key}` where a value is lacking. */
  template: string;
  /** What stands in the field meanwhile. Another text there is a person's: it stays. */
  filled?: string;
  /** The lacking ones. */
  params?: { key: string; [field: string]: unknown }[];
}

/** The step writes to a system outside. With a key it does so once, whatever is tried again. */
export interface SideEffect {
  /** Names what is written, such as an order's number; may hold `${variable}`. */
  businessKey?: string;
  target?: string;
  description?: string;
  autoApprove?: boolean;
}

export interface DataSource {
  /** "connector", "knowledge", "upload", "tool", "inline", "upstream" or "human". */
  kind: string;
  /** The first of `refs`. */
  ref?: string;
  refs?: string[];
  note?: string;
}

export interface DataInput {
  /** "upstream" or "param" are shown to the model. */
  from?: string;
  key?: string;
  required?: boolean;
  [field: string]: unknown;
}

export interface OutputSchema {
  /** "json", "table" and "number" are checked by the system. */
  type?: string;
  fields?: OutputField[];
}

export interface OutputField {
  /** A path such as `rows[].amount`. */
  name: string;
  type?: string;
  unit?: string;
  required?: boolean;
  description?: string;
}

/** "sum_equals", "required_fields", "range" and "row_count" are checked by the system, "manual" by a person. */
export interface AcceptanceRule {
  kind: string;
  parts?: string | string[];
  total?: string | number;
  fields?: string[];
  field?: string;
  min?: number;
  max?: number;
  [field: string]: unknown;
}

/** How a step's work is cut into pieces for helpers. */
export interface Scalable {
  enabled?: boolean;
  minShards?: number;
  shardBy?: { source?: string; by?: string; field?: string; chunkSize?: number; [field: string]: unknown };
  shardSchema?: Record<string, unknown>;
  verify?: { goal?: string };
  allowPartial?: boolean;
  maxWorkers?: number;
  [field: string]: unknown;
}

export interface TimeoutPolicy {
  remindAfterMin?: number;
  escalateAfterMin?: number;
  escalateTo?: string;
  /** Then the step fails: silence never approves. */
  expireAfterMin?: number;
}

export interface BranchJudge {
  criteria?: string;
  roleId?: string;
  [field: string]: unknown;
}

export interface ParallelTask {
  id?: string;
  roleId?: string;
  goal?: string;
  prompt?: string;
  model?: string;
  [field: string]: unknown;
}

export const nameOf = ({ id, name }: Pick<WorkflowNode, 'id' | 'name'>): string => name || id;

/** Names of variables that `${…}` can say. */
export const isVariableName = (name: unknown): name is string => typeof name === 'string' && /^\w+$/.test(name);

/** Names that begin with two underscores are bookkeeping: no step may write them. */
export const isOutputKey = (name: unknown): name is string => isVariableName(name) && !name.startsWith('__');

/** The variable that holds a step's result. */
export const resultKey = (nodeId: string): string => `node_${nodeId}_result`;
