// All that an employee gets to read for its step: what was said, what earlier steps handed on, where the step stands, what it is
// to do and where its files go. Texts from outside stand in marked blocks.

import { t } from '../../../base/texts/translate.ts';
import type { StepContext } from '../../workflow/engine/executors.ts';
import { nodeTranscriptContext } from '../../workflow/transcriptContext.ts';
import { buildStepBriefing } from '../../workflow/turns/briefing.ts';
import { nodeConnectorDirectory } from '../../workflow/turns/connectorDirectory.ts';
import { doneBefore, givesOutsideData, prevFor, upstreamBlock } from '../../workflow/turns/handedOn.ts';
import { whenToAsk } from '../../workflow/turns/personQuestion.ts';
import { nodePickedResourcesNote, type PickedResources } from '../../workflow/turns/pickedResources.ts';
import type { Attempt } from './attempt.ts';
import { fitPart, type MessagePart } from './fitPart.ts';

const TASK_SHARE = 0.6;
const TALK_SHARE = 0.25;

export interface StepMessage {
  /** What the step is to do. */
  readonly prompt: string;
  readonly roleId: string;
  readonly roleName: string;
  readonly model: string | undefined;
  readonly picked: PickedResources;
  /** The employee has just done the step before, and remembers it. */
  readonly goesOn: boolean;
}

export function stepMessage(attempt: Attempt, step: StepContext, message: StepMessage): string {
  const { goesOn, model, picked, prompt, roleId, roleName } = message;
  const { needs, options } = attempt;
  const { nodeId } = step;
  const fit = (text: string, part: Pick<MessagePart, 'share' | 'label' | 'what'>) =>
    fitPart(attempt, text, { ...part, roleId, model, nodeId });
  const goal = fit(prompt, { share: TASK_SHARE, label: `node-goal-${nodeId}`, what: t('这一步的任务') });
  const upstream = goesOn ? '' : upstreamBlock(step.upstream, prompt, isFromOutside(attempt));
  const talk = goesOn ? '' : talkBlock(attempt, nodeId, [prompt, upstream, options.triggerMessage].join('\n'));
  const briefing = buildStepBriefing(
    { ...step, prev: prevFor(step, { goesOn, told: upstream, isFromOutside: isFromOutside(attempt) }) },
    {
      ...{ goal, roleName, triggerMessage: options.triggerMessage },
      roleLabel: (id) => options.resolveRoleName(id),
    },
  );
  const parts = [
    talk && fit(talk, { share: TALK_SHARE, label: 'group-talk', what: t('之前的群聊记录') }),
    upstream,
    briefing,
    doneBefore(step.executedTools),
    filesBlock(attempt),
    whenToAsk(),
  ];
  const directory = options.connectorDirectory
    ? nodeConnectorDirectory(needs, needs.connectors.usableIds(), prompt)
    : '';
  return parts.filter((part) => part !== '').join('\n\n') + nodePickedResourcesNote(picked) + directory;
}

/** What the user said, what this step came to before it was begun anew, and what earlier runs of the task did. */
function talkBlock({ needs, options }: Attempt, nodeId: string, inlined: string): string {
  const { groupSessionId, rerunOfRunId, transcriptFrom } = options;
  const talk = nodeTranscriptContext(needs.transcripts.getTranscript(groupSessionId), {
    ...{ runStart: transcriptFrom, inheritRunId: rerunOfRunId, inlined },
    // Other steps hand their results on.
    nodeIds: [nodeId],
  });
  return talk && `${t('【群聊记录】')}\n${talk}`;
}

const isFromOutside =
  (attempt: Attempt) =>
  (nodeId: string): boolean => {
    const node = attempt.node(nodeId);
    return node !== undefined && givesOutsideData(node);
  };

function filesBlock({ options, runFolder }: Attempt): string {
  const { outputDir, sharedDataDir, workingDirectory } = options;
  return [
    t('【文件】'),
    t('- 这次运行的工作文件夹（各步骤共用）：{p0}', { p0: runFolder }),
    t('- 任务的工作空间，用户的文件在这里：{p0}', { p0: workingDirectory }),
    ...(sharedDataDir ? [t('- 各步骤共用的输入数据：{p0}', { p0: sharedDataDir })] : []),
    ...(outputDir ? [t('- 最终成果保存到：{p0}', { p0: outputDir })] : []),
  ].join('\n');
}
