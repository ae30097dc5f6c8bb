// Surrounds a run with all that accompanies it: what its steps are held to, what they lack, what only the customer has. A
// step first waits for the customer, then for its limits, then for what it needs, and then works.

import { t } from '../../base/texts/translate.ts';
import type { StartTaskRunRequest } from '../tasks/runs/runControl.ts';
import { isDynamicWorkflowTask } from '../tasks/superTasks.ts';
import type { WorkflowNode } from '../workflow/document/definition.ts';
import type { WorkflowEngine } from '../workflow/engine/engine.ts';
import type { WorkflowExecutors } from '../workflow/engine/executors.ts';
import { VARIABLE } from '../workflow/engine/run.ts';
import type { CreateTurnHooks } from '../workflow/turns/turnHooks.ts';
import { type AllowConnectorNeeds, allowConnector } from './allowConnector.ts';
import {
  CUSTOMER_INPUT_CARD_ID,
  customerInputLines,
  customerInputRound,
  customerInputStore,
  customerInputsFile,
  withCustomerInputWait,
} from './dependencies/customerInputs.ts';
import { withDependencyGate } from './dependencies/executor.ts';
import type { DependencyGate } from './dependencies/gate.ts';
import type { StepServices } from './dependencies/services.ts';
import { summarizeRunRequirements } from './dependencies/summary.ts';
import { buildAnchorBlock } from './goal/anchor.ts';
import type { RunRequirements } from './goal/runRequirements.ts';
import { RunGovernance, withNodeGovernance } from './governance/runGovernance.ts';
import type { GroupRelayOptions } from './nodes/options.ts';
import type { TaskRun } from './taskRun.ts';
import { humanDecisionLines } from './verdict/decisions.ts';

/**
 * Everything the composition takes from its surroundings. The functions are called at different
 * times: the services once per composition, a role's name or a cancellation only when something
 * asks for it.
 */
export interface CompositionNeeds extends AllowConnectorNeeds {
  readonly engine: Pick<WorkflowEngine, 'setRunVariable' | 'noteGovernance'>;
  readonly depGate: DependencyGate;
  readonly dependencyServices: () => StepServices;
  /** Does the steps. */
  readonly nodeExecutors: (options: GroupRelayOptions) => WorkflowExecutors;
  /**
   * Takes the governance of the run being composed, so the hooks of its turns work on that run's
   * state.
   */
  readonly turnGovernance: (governance: RunGovernance) => CreateTurnHooks;
  /** Asks the model one question whose answer has a fixed form. */
  readonly askModel: (purpose: string, prompt: string, signal?: AbortSignal) => Promise<string>;
  readonly resolveRoleName: (roleId: string) => string;
  readonly utterancesOf: (run: TaskRun) => Parameters<typeof humanDecisionLines>[0];
  readonly cancelRun: (runId: string) => unknown;
}

/**
 * The parts belong together: the executors report to this very governance and wait on the same
 * round of questions that `askCustomer` starts. Executors and governance of different compositions
 * must not be mixed.
 */
export interface ComposedRun {
  readonly governance: RunGovernance;
  readonly executors: WorkflowExecutors;
  readonly saveGovernance: (important: boolean) => void;
  /** Asks for what only the customer has, and says what steps will ask for. */
  readonly askCustomer: () => void;
}

/**
 * The order matters: the options for the steps' executors read `governance` as they are built, so
 * it has to exist before them. The functions below the return are hoisted, which lets the
 * callbacks above name them.
 */
export function composeRun(needs: CompositionNeeds, run: TaskRun, requirements: RunRequirements): ComposedRun {
  const { prepared, workflow } = run;
  const { folders, rootTriggerMessage: rootGoal, task } = prepared;
  // No plan file is given, so the chain's id alone makes tasks share answers; without a chain they
  // are filed for this task only.
  const answers = customerInputStore(customerInputsFile(folders.workingRoot, task.id, undefined, task.chain?.id));
  // The gate, the summary and the customer's card all get this one object, so an answer stored
  // through any of them is seen by the others and by the round.
  const services = { ...needs.dependencyServices(), customerInputs: answers };
  // Asked for at each use, so that governance and anchors get the checklist as it stands then.
  const checklist = () => requirements.checklist();

  const governance = new RunGovernance({
    ...run.cardIo,
    workflow,
    runDir: () => run.runDir,
    sourceRunDirs: () => folders.sourceRunDirs,
    sharedDataDirs: [...(folders.sharedDataDir ? [folders.sharedDataDir] : []), ...prepared.requestedOutput.dirs],
    requestedOutput: prepared.requestedOutput,
    chat: (prompt, signal) => needs.askModel('run-orchestrator', prompt, signal),
    checklist,
    originalRequest: rootGoal,
    // Read at each call, because answers and decisions can arrive while the run goes on. Answers
    // are cut to 500 characters here; the step that needs them gets them whole through the round.
    customerInputFacts: (node) => [
      ...customerInputLines(node.config, answers.get()),
      ...humanDecisionLines(needs.utterancesOf(run), workflow, node.id),
    ],
    anchor: (node, notes) => anchorOf(node, notes),
    // The state is kept as a variable of the run. `void` means that nobody here waits for it to be
    // stored.
    persist: (state, important) => void needs.engine.setRunVariable(run.runId, VARIABLE.governance, state, important),
    recordVerdicts: (nodeVerdicts) => run.patch({ nodeVerdicts }),
    recordBreaker: (breaker) => run.patch({ breaker }),
    traceFlag: (nodeId, flag) => needs.engine.noteGovernance(run.runId, nodeId, flag),
    note: (nodeId, content, i18nLines) => run.note(content, nodeId, i18nLines),
    cancelRun: () => void needs.cancelRun(run.runId),
    autoHealHardGaps: true,
  });
  run.follow(governance);

  // Creating the round asks nothing yet. The card comes with `askCustomer` or with the first step
  // that needs an answer, whichever is earlier; a second start does nothing.
  const round = customerInputRound({ store: answers, nodes: workflow.nodes, ask: askCustomer });
  const steps = withDependencyGate(needs.nodeExecutors(relayOptions()), needs.depGate, {
    runId: () => run.runId,
    workflow,
    services,
    toolCalls: (nodeId) => run.toolCallsOf(nodeId),
    resetToolCalls: (nodeId) => run.forgetToolCallsOf(nodeId),
    note: (nodeId, text) => run.note(text, nodeId),
    allowConnector: (id) => allowConnector(needs, task.id, id),
    // The gate works inside governance, so a step that it leaves out has to be reported outwards.
    onSkipped: (nodeId, note) => governance.markSkipped(nodeId, note),
  });
  // The outermost wrapper is entered first, so nesting these calls differently would change the
  // order in which a step waits. As the customer's lines are added outermost, governance and the
  // gate already get the prompt that holds them.
  return {
    governance,
    executors: withCustomerInputWait(withNodeGovernance(steps, governance), round),
    saveGovernance: (important) => governance.persist(important),
    askCustomer() {
      round.start();
      // Not awaited, so the summary holds up neither the card nor the run; where nothing is
      // lacking, no note is written.
      summarizeRunRequirements(workflow.nodes, services)
        .then((lacking) => lacking && run.note(lacking))
        .catch(() => {}); // each step asks for itself
    },
  };

  function anchorOf(node: WorkflowNode, notes: ReadonlyMap<string, string>): string | undefined {
    return buildAnchorBlock({ rootGoal, workflow, checklist: checklist() }, node.id, { upstreamNotes: notes })?.content;
  }

  function relayOptions(): GroupRelayOptions {
    const { request } = prepared;
    const { sharedDataDir, outputDir, workingRoot } = folders;
    return {
      ...run.cardIo,
      groupSessionId: run.groupSessionId,
      conversationId: run.conversationId,
      workingDirectory: workingRoot,
      ...(sharedDataDir && { sharedDataDir }),
      ...(outputDir && { outputDir }),
      requestedOutputDirs: prepared.writableOutputDirs,
      // Looked up in the store at each call instead of taken from `task`, so connectors chosen
      // after the start count too. A task that is gone gives undefined.
      chosenConnectors: () => needs.tasks.findTaskLocation(task.id)?.task.connectorIds,
      connectorDirectory: isDynamicWorkflowTask(task),
      triggerMessage: request.triggerMessage,
      transcriptFrom: prepared.transcriptFrom,
      rerunOfRunId: request.rerunFrom?.runId ?? request.resume?.parked.rerunOfRunId,
      workflow,
      resumeChoice: resumedChoice(request),
      resolveRoleName: needs.resolveRoleName,
      onUtterance: (utterance) => run.showUtterance(utterance),
      // Once the run is no longer active, a session that reports late is not entered.
      registerActiveSession: (id, provider) => void (run.isActive() && run.sessions.set(id, provider)),
      unregisterActiveSession: (id) => void run.sessions.delete(id),
      // The run's id can be ignored, as the set belongs to this run alone.
      registerRerunAbort: (_runId, handle) => void run.turns.add(handle),
      unregisterRerunAbort: (_runId, handle) => void run.turns.delete(handle),
      turnGovernance: needs.turnGovernance(governance),
      onUnattended: (nodeId, text) => run.recordUnattended(nodeId, text),
    };
  }

  /** While the run goes on: only steps that need it wait. */
  async function askCustomer(items: readonly string[]): Promise<void> {
    const named = (missing: readonly string[]) => ({ items: missing.join(t('、')) });
    run.note(
      t(
        '开跑前向你要一次客户资料：{items}。不挡运行：用不到这些资料的步骤照常进行；用到的步骤等你填写，没人填就到点按「客户未提供」如实继续。',
        named(items),
      ),
    );
    // The card stands under an id of its own instead of a step's, since the question is for the
    // whole run. Its signal is the run's, not that of a single waiting step.
    const at = {
      runId: run.runId,
      nodeId: CUSTOMER_INPUT_CARD_ID,
      nodeName: t('客户资料（本任务开跑时问一次）'),
      signal: run.signal,
    };
    // All items go into one requirement, so that the person gets one card and not one for each
    // item.
    const wanted = [{ kind: 'customer_input', id: 'run', items }] as const;
    // The gate's own notes are dropped, because the notes around this call already tell the person
    // what happens.
    const outcome = await needs.depGate.ensure(at, wanted, services, { note: () => {} });
    const given = answers.get();
    // A blank answer counts as missing. With two items asked and the answers "C-1" and " ", one is
    // missing, so the last note below names just that one; with both blank, the middle note is
    // written.
    const missing = items.filter((item) => !given[item]?.trim());
    if (outcome === 'ready' && missing.length === 0) run.note(t('已收到客户资料，用到它们的步骤接着执行。'));
    else if (missing.length === items.length) {
      run.note(t('客户资料一项都没填，用到它们的步骤按「客户未提供」继续，不会跳过。'));
    } else {
      const told = named(missing);
      run.note(t('客户资料没有提供：{items}。用到它们的步骤按「客户未提供」如实继续，不会跳过。', told));
    }
  }
}

/**
 * Undefined unless the request resumes a parked run; then the decision is tied to the step at
 * which the run was parked.
 */
const resumedChoice = ({ resume }: StartTaskRunRequest): GroupRelayOptions['resumeChoice'] =>
  resume && { nodeId: resume.parked.nodeId, decision: resume.decision };
