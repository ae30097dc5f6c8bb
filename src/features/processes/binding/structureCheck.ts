// Tries a process before it is published: with several numbers of seats it must become a workflow that compiles, is the same
// each time, keeps to its seats and reaches its end. Nobody works in these runs.

import { canonicalJson } from '../../../base/canonicalJson.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import { compileCheckWorkflow } from '../../workflow/document/compileCheck.ts';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { autofixWorkflow } from '../../workflow/document/repairs.ts';
import { WorkflowEngine } from '../../workflow/engine/engine.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import type { ProcessDefinition } from '../definition/definition.ts';
import { defaultSelection } from '../definition/instanceSteps.ts';
import { instantiateProcess } from '../definition/instantiate.ts';
import { bindProcessRoles } from './bind.ts';
import type { ProcessRole } from './roleScore.ts';

const SEAT_CAPS = [1, 2, 3, 5];
const LONGEST_RUN_MS = 5000;

export interface StructureCase {
  readonly seatCap: number;
  /** False where the process needs more employees: then nothing is wrong. */
  readonly available: boolean;
  readonly compileOk: boolean;
  readonly compileErrors: readonly string[];
  readonly deterministic: boolean;
  /**
   * Stays 0 where nothing was run, either for want of seats or because the workflow doesn't
   * compile.
   */
  readonly maxInUse: number;
  readonly seatCompliant: boolean;
  readonly ranToEnd: boolean;
}

export interface StructureEvaluation {
  readonly processId: string;
  readonly version: string;
  readonly cases: readonly StructureCase[];
  /** Shares of the available cases, from 0 to 1. */
  readonly consistency: number;
  /**
   * A case counts here only if it compiles and its trial run also reaches the end.
   */
  readonly compilePass: number;
  readonly seatCompliance: number;
  readonly ok: boolean;
}

/**
 * Tries the numbers of seats one after another and sums the cases up as shares. Cases with too few
 * seats are listed but left out of the shares, and a single failing available case makes ok false.
 */
export async function evaluateProcessStructure(
  definition: ProcessDefinition,
  { seatCaps = SEAT_CAPS }: { readonly seatCaps?: readonly number[] } = {},
): Promise<StructureEvaluation> {
  const cases: StructureCase[] = [];
  for (const seatCap of seatCaps) cases.push(await tryWith(definition, seatCap));
  const available = cases.filter((one) => one.available);
  // With no available case the share is 1, which avoids dividing by zero. That alone must not pass
  // a process, so ok asks for an available case as well.
  const share = (isFine: (one: StructureCase) => boolean) =>
    available.length === 0 ? 1 : available.filter(isFine).length / available.length;
  const consistency = share(({ deterministic }) => deterministic);
  const compilePass = share(({ compileOk, ranToEnd }) => compileOk && ranToEnd);
  const seatCompliance = share(({ seatCompliant }) => seatCompliant);
  const ok = available.length > 0 && [consistency, compilePass, seatCompliance].every((one) => one === 1);
  const { id: processId, version } = definition;
  return { processId, version, cases, consistency, compilePass, seatCompliance, ok };
}

/**
 * Binds the posts to roles made up from the definition, so the outcome doesn't depend on which
 * employees are installed. Then it builds the workflow, compiles it, runs it with stubs and builds
 * it again to compare.
 */
async function tryWith(definition: ProcessDefinition, seatCap: number): Promise<StructureCase> {
  const selection = defaultSelection(definition);
  const binding = bindProcessRoles(definition, selection, perfectRoles(definition), {
    seatCap,
    fallbackRoleId: GENERAL_ASSISTANT,
  });
  if (!binding.available) {
    const nothingWrong = {
      compileOk: true,
      compileErrors: [],
      deterministic: true,
      seatCompliant: true,
      ranToEnd: true,
    };
    return { seatCap, available: false, maxInUse: 0, ...nothingWrong };
  }
  // The id and the time are fixed, so they can't cause differences between two builds. Missing
  // parameters get a filler text, as nobody has filled anything in.
  const made = () => {
    const options = { workflowId: 'eval', now: 0, missingParamText: () => 'x' };
    return autofixWorkflow(instantiateProcess(definition, selection, binding.slotRoles, options)).workflow;
  };
  const workflow = made();
  // The keys of the process's parameters are declared as variables that exist at run time.
  const { ok, errors } = compileCheckWorkflow(workflow, {
    seatCap,
    runtimeVariables: definition.params.map(({ key }) => key),
  });
  // A workflow that doesn't compile isn't started. It then counts as not run to the end, yet keeps
  // to its seats, since 0 are in use.
  const { maxInUse, ranToEnd } = ok ? await dryRun(workflow, seatCap) : { maxInUse: 0, ranToEnd: false };
  return {
    ...{ seatCap, available: true, maxInUse, ranToEnd },
    compileOk: ok,
    compileErrors: errors.map(({ message }) => message),
    deterministic: graph(workflow) === graph(made()),
    seatCompliant: maxInUse <= seatCap,
  };
}

/** One for each post, made for it. */
const perfectRoles = ({ slots }: ProcessDefinition): ProcessRole[] =>
  slots.map(({ capability, keywords = [], departments = [] }, at) => ({
    id: `role_${at}`,
    name: capability,
    description: keywords.join(' '),
    department: departments[0] ?? '',
  }));

/** The same text for the same structure. */
const graph = ({ nodes, inputs }: WorkflowDefinition): string => canonicalJson({ nodes, inputs });

/**
 * Each stub answers at once with something plain. A person always agrees, waiting is over
 * immediately, and a judged branch takes the first of its next nodes, so the other branches aren't
 * chosen in a trial run.
 */
const STUBS: WorkflowExecutors = {
  llmCall: async () => '{"ok":true}',
  toolCall: async () => ({ rows: [], rowCount: 0 }),
  multiAgent: async () => '',
  humanConfirm: async () => true,
  branchJudge: async ({ nextIds }) => nextIds[0] ?? '',
  checkWaitCondition: () => true,
  scaleOutEnabled: () => false,
};

/** Runs the workflow without anybody's work, and so without its demands on data. */
export async function dryRun(
  workflow: WorkflowDefinition,
  seatCap: number,
): Promise<{ readonly maxInUse: number; readonly ranToEnd: boolean }> {
  const nodes = workflow.nodes.map((node) => {
    // These settings are taken out because the stubs' answers aren't real data and can't be
    // expected to meet them. The nodes are copied, so the caller's workflow keeps its settings.
    const { involvesData, acceptance, outputSchema, scalable, ...config } = node.config ?? {};
    return { ...node, config };
  });
  let maxInUse = 0;
  const engine = new WorkflowEngine({
    maxConcurrentRuns: 1,
    getSeatCap: () => seatCap,
    onSeatEvent: (_runId, { inUse }) => {
      // Keeps the highest number seen, since seats are given back during the run and the last
      // number would say little.
      maxInUse = Math.max(maxInUse, inUse);
    },
  });
  // The listeners are in place before the run starts, so an early end isn't missed. Only the first
  // event settles the promise; later ones change nothing.
  const ended = Promise.withResolvers<boolean>();
  engine.on('run:completed', () => ended.resolve(true));
  for (const event of ['run:failed', 'run:cancelled'] as const) engine.on(event, () => ended.resolve(false));
  // Inputs without a default value get 'x'.
  const inputs = (workflow.inputs ?? []).map(({ key, defaultValue = 'x' }) => [key, defaultValue]);
  const run = engine.startRun({ ...workflow, nodes }, STUBS, Object.fromEntries(inputs));
  // Cancelling makes the engine report an end, which settles the promise with false. Without this
  // limit a stuck run would leave the caller waiting forever.
  const timer = setTimeout(() => engine.cancelRun(run.id), LONGEST_RUN_MS);
  const ranToEnd = await ended.promise;
  // A timer left running could keep the process alive for up to five seconds and would cancel a
  // run that is already over.
  clearTimeout(timer);
  return { maxInUse, ranToEnd };
}
