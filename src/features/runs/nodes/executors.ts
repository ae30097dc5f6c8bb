// Does the steps of a task's run, in the task's group chat. One set serves one attempt at the run. Whether what a step waits for
// has come, a person says: there is no `checkWaitCondition`.

import { CodedError } from '../../../base/codedError.ts';
import { t } from '../../../base/texts/translate.ts';
import { isModelTier } from '../../../core/models/tiers/tierState.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import type { WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { runToolStep } from '../../workflow/tools/register.ts';
import { condenseRolePromptForWorkflowNode } from '../../workflow/turns/rolePrompt.ts';
import { Attempt } from './attempt.ts';
import { branchJudges } from './branch.ts';
import { choiceGates } from './choiceGate.ts';
import { collaborations, delegations } from './delegation.ts';
import { humanCards } from './humanCard.ts';
import { modelCalls } from './modelCall.ts';
import type { NodeNeeds } from './needs.ts';
import type { GroupRelayOptions } from './options.ts';
import { RunParameters } from './runParameters.ts';
import { teams } from './team.ts';

/**
 * The one `Attempt` and the one `RunParameters` made here are shared by the executors they are
 * passed to. That sharing is what lets a value learned at a confirmation card, or from an answer
 * in the middle of a step, count when a later tool step checks its input. A second `RunParameters`
 * would start again from the defaults and the trigger message.
 */
export function buildGroupRelayExecutors(needs: NodeNeeds, options: GroupRelayOptions): WorkflowExecutors {
  const attempt = new Attempt(needs, options);
  const parameters = new RunParameters(attempt);
  const { modelTiers, resolveRoleById } = needs;
  return {
    llmCall: modelCalls(attempt, parameters),
    choiceGate: choiceGates(attempt, parameters),
    humanConfirm: humanCards(attempt, parameters),
    branchJudge: branchJudges(attempt),
    toolCall: toolCalls(attempt, parameters),
    multiAgent: teams(attempt),
    collab: collaborations(attempt),
    delegate: delegations(attempt),
    // The tier comes in unchecked, so `isModelTier` decides first. A name that is no tier gives
    // undefined and never reaches `modelTiers`.
    tierModel: (tier) => (isModelTier(tier) ? modelTiers.tierModel(tier) : undefined),
    tierFallbackModel: (tier, failed) => (isModelTier(tier) ? modelTiers.tierFallbackModel(tier, failed) : undefined),
    ...needs.shareWork?.({
      workflow: options.workflow,
      conversationId: () => options.conversationId,
      // It is a function so that the folder is looked up when sharing needs it, not while the set
      // is being built.
      workFolder: () => attempt.workFolder(),
    }),
    // A helper without a role gets the general assistant's name and persona. The default steps in
    // for undefined only.
    helperSpec: (roleId = GENERAL_ASSISTANT) => ({
      roleName: options.resolveRoleName(roleId),
      persona: condenseRolePromptForWorkflowNode(resolveRoleById(roleId).systemPrompt),
    }),
  };
}

const toolCalls =
  (attempt: Attempt, parameters: RunParameters): WorkflowExecutors['toolCall'] =>
  async (toolName, input, step) => {
    // This finds parameters that have no value yet and whose placeholder still stands in the
    // input. With `{"city":"${city}"}` and no value for `city`, the step fails here, before the
    // tool runs with the bare placeholder.
    const lacking = parameters.lackingIn(input);
    if (lacking.length > 0) {
      // The first missing name also serves as the example in the message. Its form, name and colon
      // and value, is one that `RunParameters` can read back from the trigger message of the next
      // run.
      const values = { p0: step.nodeName, p1: lacking.join(t('、')), p2: lacking[0] };
      throw new CodedError(
        'PARAMETERS_MISSING',
        t('「{p0}」还缺少：{p1}。请写进要求里再运行一次，例如「{p2}：……」。', values),
      );
    }
    const { needs, options } = attempt;
    const { conversationId } = options;
    // The mode is asked for at each tool step, so the step goes by what `modeOf` answers at that
    // moment.
    const mode = needs.modeOf(conversationId);
    const { result, said } = await runToolStep(needs, { toolName, input, step, mode, conversationId });
    const speakerName = t('工具:{toolName}', { toolName });
    // The group reads `said`, while the workflow goes on with `result`. If the tool step throws,
    // neither happens and the error goes to the caller.
    attempt.say(step.nodeId, { speakerId: 'tool', speakerName, content: said, kind: 'node' });
    return result;
  };
