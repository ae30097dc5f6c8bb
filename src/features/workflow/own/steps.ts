// Does the steps of the account's own workflows. One set serves one attempt at a run. There is no group chat: each step hands its
// result on, and pages see it grow.

import { isAbsolute, join } from 'node:path';
import { CodedError } from '../../../base/codedError.ts';
import type { Log } from '../../../base/log/log.ts';
import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { ConversationMode } from '../../../core/approvals/modes.ts';
import { classifyWorkflowNodeTask } from '../../../core/models/settings/thinking.ts';
import { isModelTier, type ModelTiers } from '../../../core/models/tiers/tierState.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import { parseWaitHuman } from '../../conversations/replies/waitHuman.ts';
import type { LoadedRole } from '../../conversations/roles/catalogue.ts';
import { isPmRoleId } from '../../conversations/roles/projectManager.ts';
import { changedFilesOfUtterance } from '../../conversations/turns/reply/changedFiles.ts';
import { nameOf, type WorkflowDefinition } from '../document/definition.ts';
import type { ScaleOutMembers, SharingRun } from '../dynamic-runs/members.ts';
import {
  type ErrorMarks,
  marksOf,
  type RunningStep,
  type StepContext,
  type WorkflowExecutors,
} from '../engine/executors.ts';
import type { RunVariables } from '../engine/run.ts';
import { runToolStep, type ToolStepNeeds } from '../tools/register.ts';
import { judgeBranch } from '../turns/branchJudge.ts';
import { buildStepBriefing } from '../turns/briefing.ts';
import { CompletedTools, onlyReads } from '../turns/completedTools.ts';
import { doneBefore, givesOutsideData, prevFor, upstreamBlock } from '../turns/handedOn.ts';
import { collaborate, delegateWork, type OwnEngineWork, type WorkOfRun } from '../turns/ownEngineWork.ts';
import { answerMessage, askPersonInStep, whenToAsk } from '../turns/personQuestion.ts';
import { nodePickedResourcesNote } from '../turns/pickedResources.ts';
import { condenseRolePromptForWorkflowNode } from '../turns/rolePrompt.ts';
import { directUpstreamIds, endCarried } from '../turns/sessionCarry.ts';
import { type StepToolNeeds, stepToolsets, toolsetsFor, usablePicked } from '../turns/stepTools.ts';
import { workAsTeam } from '../turns/team.ts';
import type { RoleTurnRequest, RoleTurnResult, TurnProgress, TurnTag } from '../turns/turn.ts';
import { resultText } from './results.ts';
import { buildRunFactsTable } from './runFacts.ts';

export interface OwnStepNeeds extends StepToolNeeds, ToolStepNeeds {
  readonly runRoleTurn: (request: RoleTurnRequest) => Promise<RoleTurnResult>;
  readonly resolveRoleById: (roleId: string) => LoadedRole;
  readonly modelTiers: Pick<ModelTiers, 'tierModel' | 'tierFallbackModel'>;
  /** How much employees may do unasked, in a chat or, with an empty id, outside of them. */
  readonly modeOf: (conversationId: string) => ConversationMode;
  readonly ownEngine: () => OwnEngineWork | undefined;
  /** Lets helpers of an employee share its step. Without it each works alone. */
  readonly shareWork?: ((run: SharingRun) => ScaleOutMembers) | undefined;
  readonly log: Pick<Log, 'info' | 'warn'>;
}

/** Outside of chats nobody has asked for reading alone. */
export function modeOfRun({ modeOf }: Pick<OwnStepNeeds, 'modeOf'>, conversationId = ''): ConversationMode {
  // Without a chat the empty id is asked for, and from that answer 'expert' alone is kept;
  // whatever else comes back becomes 'craft'. Within a chat its mode is used exactly as it stands.
  const mode = modeOf(conversationId);
  return conversationId || mode === 'expert' ? mode : 'craft';
}

/** A run, as its steps know it. */
export interface OwnAttempt {
  readonly workflow: WorkflowDefinition;
  /** Known once the engine has the run, which is before its first step. */
  readonly runId: () => string;
  /** What people wanted this time. */
  readonly request: string;
  /** Where the run works; it is there. */
  readonly folder: () => Promise<string>;
  /** Its entry among the chats, whose mode and grants count. */
  readonly conversationId?: string | undefined;
  /** As they are now. */
  readonly variables: () => Readonly<RunVariables>;
  /**
   * A function like `variables`, since steps finish while the attempt goes on and a list taken at
   * the start would go stale.
   */
  readonly completedNodes: () => readonly string[];
  /**
   * Becomes the engine's `humanConfirm` untouched; steps that ask in the middle of their work use
   * `waitForHumanInput` of their own instead.
   */
  readonly ask: WorkflowExecutors['humanConfirm'];
  /**
   * Hears of the progress of model turns and of what a tool step says. The turn of a branch judge
   * does not report here.
   */
  readonly onProgress: (nodeId: string, progress: TurnProgress) => void;
}

/**
 * Creates one `OwnSteps`, whose notes of finished tools and written files are thereby shared by
 * all steps of this attempt. Calling it again starts with empty notes, so it must not be called
 * for each step.
 */
export function ownExecutors(needs: OwnStepNeeds, attempt: OwnAttempt): WorkflowExecutors {
  const steps = new OwnSteps(needs, attempt);
  const { modelTiers, resolveRoleById } = needs;
  return {
    llmCall: steps.llmCall,
    toolCall: steps.toolCall,
    multiAgent: steps.multiAgent,
    collab: steps.collab,
    delegate: steps.delegate,
    branchJudge: steps.branchJudge,
    humanConfirm: attempt.ask,
    ...needs.shareWork?.({
      workflow: attempt.workflow,
      conversationId: () => attempt.conversationId,
      // For a run in a chat no mode is given, as the chat's own one counts. Outside of chats
      // `modeOfRun` settles it at the time of asking.
      permissionMode: () => (attempt.conversationId ? undefined : modeOfRun(needs)),
      workFolder: attempt.folder,
    }),
    // A name that is no tier gives undefined and never reaches the tier settings. The fallback
    // below keeps the same rule.
    tierModel: (tier) => (isModelTier(tier) ? modelTiers.tierModel(tier) : undefined),
    tierFallbackModel: (tier, failed) => (isModelTier(tier) ? modelTiers.tierFallbackModel(tier, failed) : undefined),
    // Helpers get the shortened role prompt, and a helper without a role works as the general
    // assistant.
    helperSpec(roleId = GENERAL_ASSISTANT) {
      const { name, systemPrompt } = resolveRoleById(roleId);
      return { roleName: name, persona: condenseRolePromptForWorkflowNode(systemPrompt) };
    },
  };
}

/**
 * Model steps, team members and single turns all come together in `#turn`, which gathers files and
 * progress; tool steps, shared work and delegated work go their own ways. The fields are arrow
 * functions because `ownExecutors` hands them out detached from the object, where a plain method
 * would lose `this`.
 */
class OwnSteps {
  readonly #needs: OwnStepNeeds;
  readonly #attempt: OwnAttempt;
  readonly #completedTools = new CompletedTools();
  /** What each step wrote. */
  readonly #files = new Map<string, readonly string[]>();

  constructor(needs: OwnStepNeeds, attempt: OwnAttempt) {
    this.#needs = needs;
    this.#attempt = attempt;
  }

  /** One turn, or several when the employee has to ask a person something in between. */
  readonly llmCall: WorkflowExecutors['llmCall'] = async (prompt, roleId = GENERAL_ASSISTANT, step, model) => {
    // `using` closes the notes on each way out of the function, whether by return or by error.
    using tools = this.#completedTools.open(step);
    // Built once, before the first turn. Later turns of this step get the person's answer, and
    // with it this same text if no session could be carried.
    const task = this.#taskOf(prompt, roleId, step);
    // Stands outside the loop so that it covers all turns: a file written before a question still
    // counts when the turn after the answer fails.
    let hasActed = false;
    let carried: RoleTurnResult['carried'];
    try {
      // There is no limit on the number of questions. The loop ends by a turn that asks nothing,
      // by a step that offers no way to ask, or by an error.
      for (let inputText = task; ; ) {
        const turn = await this.#turn(step, roleId, {
          ...{ inputText, model, carried, keepsSession: true, outputSchema: step.outputSchema },
          onProgress: ({ toolCalls = [] }) => {
            tools.note(toolCalls);
            // Once true it stays true. A read followed by a write sets it at the write, and later
            // reads do not clear it.
            hasActed ||= toolCalls.some(({ toolName }) => !onlyReads(toolName));
          },
        });
        // Taken anew from each turn, so the next one goes on from the latest session, or from none
        // if this turn gave none.
        carried = turn.carried;
        const { cleanText: text, options, waitForHuman } = parseWaitHuman(turn.text);
        // If the step has no way to ask a person, the cleaned text is returned as the result even
        // though the employee wanted to wait.
        if (!waitForHuman || !step.waitForHumanInput) {
          // Reported for the closing turn alone; structured data that came along with a question
          // is not passed on.
          if (turn.structuredOutput !== undefined) step.onStructuredOutput?.(turn.structuredOutput);
          // The session was kept open for a possible further turn. None follows now, so it is
          // ended here.
          if (carried) endCarried(carried);
          return text;
        }
        const answer = await askPersonInStep(step, step.waitForHumanInput, { text, options }, carried);
        // A carried session already knows the task and the question, so the answer is enough.
        // Without one the next turn starts blank and needs both again, next to the answer.
        inputText = answerMessage(answer, carried ? undefined : { task, reply: text });
      }
    } catch (error) {
      // Another model would do again what has been done.
      if (hasActed && error instanceof Error && !marksOf(error).__workflowRerun) {
        // The mark goes on the error object itself, so the engine sees it on the one thrown below.
        // Errors that already carry a rerun mark keep their meaning, and a step that has just read
        // things may be tried again.
        Object.assign(error, { __workflowNoRetry: true } satisfies ErrorMarks);
      }
      throw error;
    }
  };

  /**
   * The mode is looked up at each call, so a change made in the chat during the run holds for the
   * next tool step. Pages get `said`, while the engine gets `result`.
   */
  readonly toolCall: WorkflowExecutors['toolCall'] = async (toolName, input, step) => {
    const { conversationId } = this.#attempt;
    const mode = modeOfRun(this.#needs, conversationId);
    const { result, said } = await runToolStep(this.#needs, { toolName, input, step, mode, conversationId });
    this.#attempt.onProgress(step.nodeId, { text: said });
    return result;
  };

  /**
   * All members speak under the node id of the team's step, so their files and progress gather
   * there. Each gets the text that `workAsTeam` makes for it, not the full briefing of `llmCall`,
   * and has no session kept.
   */
  readonly multiAgent: WorkflowExecutors['multiAgent'] = (team) =>
    workAsTeam(team, {
      nameOf: (roleId) => this.#needs.resolveRoleById(roleId).name,
      speak: async (roleId, inputText) => (await this.#turn(team.step, roleId, { inputText })).text,
      onFailure: (error) =>
        this.#needs.log.warn('workflow', 'A member of a team has failed', { nodeId: team.step.nodeId, error }),
    });

  readonly collab: NonNullable<WorkflowExecutors['collab']> = async (options) => {
    // Asked for at each step instead of once per attempt, so an engine that becomes ready during
    // the run can still be used.
    const work = this.#needs.ownEngine();
    if (!work) throw new CodedError('ENGINE_UNAVAILABLE', t('协作节点需要 Quorvane 运行时已就绪'));
    return await collaborate(work, options, await this.#run());
  };

  readonly delegate: NonNullable<WorkflowExecutors['delegate']> = async (options) => {
    const work = this.#needs.ownEngine();
    if (!work) throw new CodedError('ENGINE_UNAVAILABLE', t('子任务委派节点需要 Quorvane 运行时已就绪'));
    // The same picks are used twice: handed on as they are, and to work out the toolsets, so that
    // both speak of the same resources.
    const picked = this.#pickedFor(options.nodeId);
    return await delegateWork(work, {
      ...options,
      picked,
      toolsets: toolsetsFor(options.toolsets, picked),
      run: await this.#run(),
      failed: (p0) => t('子任务执行失败：{p0}', { p0 }),
    });
  };

  /**
   * What collaboration and delegation need to know of the run. The folder is awaited here, so a
   * failure to get it fails the step before any work is given away.
   */
  async #run(): Promise<WorkOfRun> {
    const { conversationId, folder, runId } = this.#attempt;
    const permissionMode = conversationId ? undefined : modeOfRun(this.#needs);
    return { runId: runId(), conversationId, permissionMode, workingDirectory: await folder() };
  }

  /**
   * Shows the judge the results of the steps directly before the branch, each under its name, and
   * then the question. A result further back is not shown.
   */
  readonly branchJudge: WorkflowExecutors['branchJudge'] = (question) => {
    const { nodeId, roleId = GENERAL_ASSISTANT, signal } = question;
    const { variables, workflow } = this.#attempt;
    // An id without a node gives an empty string, which the filter below drops, so no blank block
    // is left in the text.
    const results = directUpstreamIds(workflow.nodes, nodeId).map((id) => {
      const node = this.#node(id);
      return node ? `【${nameOf(node)}】\n${resultText(variables(), id)}` : '';
    });
    return judgeBranch(question, {
      nameOf: (id) => this.#node(id)?.name,
      ask: async (words) => {
        const inputText = [...results, words].filter(Boolean).join('\n\n');
        const tag = await this.#tag({ nodeId, signal });
        // Goes past `#turn` on purpose of the empty toolsets: the judge has nothing but the text
        // to go by, and no files or progress are noted for the branch.
        return (await this.#needs.runRoleTurn({ roleId, inputText, toolsets: [], tag })).text;
      },
    });
  };

  /**
   * Gives undefined for an id that the workflow does not have; callers handle that case
   * themselves.
   */
  readonly #node = (nodeId: string) => this.#attempt.workflow.nodes.find(({ id }) => id === nodeId);

  /**
   * Needs the run id, so it must not be called before the engine has the run.
   */
  #pickedFor(nodeId: string) {
    return usablePicked(this.#needs, { runId: this.#attempt.runId(), nodeId, config: this.#node(nodeId)?.config });
  }

  async #turn(
    step: Pick<RunningStep, 'nodeId' | 'nodeName' | 'signal'>,
    roleId: string,
    turn: Omit<RoleTurnRequest, 'roleId' | 'tag' | 'toolsets'>,
  ): Promise<RoleTurnResult> {
    const { nodeId, nodeName: name } = step;
    // A step without a node or settings is treated as one with empty settings, and still gets its
    // turn.
    const config = this.#node(nodeId)?.config ?? {};
    const tag = await this.#tag(step);
    // The caller's fields are spread first, so role, tag, toolsets and the progress handler set
    // here win over them.
    const result = await this.#needs.runRoleTurn({
      ...turn,
      ...{ roleId, tag, toolsets: stepToolsets({ name, config, picked: this.#pickedFor(nodeId) }) },
      thinkingTask: classifyWorkflowNodeTask({
        ...{ name, isProjectManager: isPmRoleId(roleId) },
        ...present({ goal: config.goal }),
      }),
      onProgress: (progress) => {
        // The step's own handler comes first: `llmCall` has noted the tools by the time pages hear
        // of them.
        turn.onProgress?.(progress);
        this.#attempt.onProgress(nodeId, progress);
      },
    });
    // Relative paths are read from the run's folder, absolute ones are kept: "notes/a.md" in
    // "/work/r1" becomes "/work/r1/notes/a.md". A file named both ways is then counted once below.
    const written = changedFilesOfUtterance(result).map((path) =>
      isAbsolute(path) ? path : join(tag.workingDirectory ?? '', path),
    );
    // Adds to what earlier turns of the step wrote instead of replacing it. With [a, b] known and
    // [b, c] written, the step has [a, b, c].
    this.#files.set(nodeId, [...new Set([...(this.#files.get(nodeId) ?? []), ...written])]);
    // The type asks for three fields only, so the check is made while running. The step gets this
    // turn's files alone, not the whole collection above.
    if ('recordHandoffFiles' in step) (step as StepContext).recordHandoffFiles(written);
    return result;
  }

  /**
   * The signal travels with each turn, which lets a cancelled step reach the model call.
   */
  async #tag({ nodeId, signal }: Pick<RunningStep, 'nodeId' | 'signal'>): Promise<TurnTag> {
    const { conversationId, folder, runId } = this.#attempt;
    return { runId: runId(), nodeId, conversationId, signal, workingDirectory: await folder() };
  }

  /** All that the employee gets to read. */
  #taskOf(goal: string, roleId: string, step: StepContext): string {
    const { request: triggerMessage } = this.#attempt;
    // A node that the workflow does not have is not taken for a source of outside data.
    const isFromOutside = (nodeId: string) => {
      const node = this.#node(nodeId);
      return node !== undefined && givesOutsideData(node);
    };
    // Made before the briefing because `prevFor` needs to know what has been told already. It also
    // comes first in the finished text.
    const told = upstreamBlock(step.upstream, goal, isFromOutside);
    const roleName = this.#needs.resolveRoleById(roleId).name;
    const parts = [
      told,
      buildStepBriefing(
        { ...step, prev: prevFor(step, { told, isFromOutside }) },
        { goal, roleName, triggerMessage, roleLabel: (id) => this.#needs.resolveRoleById(id).name },
      ),
      doneBefore(step.executedTools),
      whenToAsk(),
      isPmRoleId(roleId) ? this.#facts(step.nodeId) : '',
    ];
    // Empty parts are dropped before joining, so no run of blank lines arises. The note on picked
    // resources is attached directly, without a separator from here.
    return parts.filter((part) => part !== '').join('\n\n') + nodePickedResourcesNote(this.#pickedFor(step.nodeId));
  }

  #facts(ownId: string): string {
    const { completedNodes, variables, workflow } = this.#attempt;
    // The asking step and the nodes that produce no work of their own are left out, so the table
    // speaks of other steps' results.
    const steps = workflow.nodes.filter(({ id, type }) => id !== ownId && !['start', 'end', 'branch'].includes(type));
    // Lengths are given instead of the results themselves. Files come from this attempt's notes,
    // so a step done in an earlier attempt shows its output but an empty file list.
    return buildRunFactsTable(
      steps.map((node) => ({
        name: nameOf(node),
        done: completedNodes().includes(node.id),
        outputChars: resultText(variables(), node.id).length,
        files: this.#files.get(node.id) ?? [],
      })),
    );
  }
}
