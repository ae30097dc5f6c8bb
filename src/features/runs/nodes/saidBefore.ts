// What was said in the group, as far as it matters to a step: people's words, and the results that reach it.

import { t } from '../../../base/texts/translate.ts';
import { nodeTranscriptContext } from '../../workflow/transcriptContext.ts';
import { directUpstreamIds } from '../../workflow/turns/sessionCarry.ts';
import type { Attempt } from './attempt.ts';
import type { Employee } from './employee.ts';
import { fitPart } from './fitPart.ts';

const SHARE = 0.6;

export function saidBefore(attempt: Attempt, nodeId: string, { model, roleId }: Pick<Employee, 'model' | 'roleId'>) {
  const { needs, options } = attempt;
  const { groupSessionId, rerunOfRunId, transcriptFrom, workflow } = options;
  const said = nodeTranscriptContext(needs.transcripts.getTranscript(groupSessionId), {
    ...{ runStart: transcriptFrom, inheritRunId: rerunOfRunId },
    nodeIds: directUpstreamIds(workflow.nodes, nodeId),
  });
  const part = { roleId, model, nodeId, share: SHARE, label: 'group-talk', what: t('之前的群聊记录') };
  return fitPart(attempt, said, part);
}
