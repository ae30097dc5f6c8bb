// A run works with the data that people gave it. A step that used other files nearby says so before anybody reads its result.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import { mentionedDataFiles } from '../../workflow/inputs/mentionedFiles.ts';
import { filesReadOutsideScope, withExtraFilesNotice } from '../../workflow/inputs/outsideScope.ts';
import { detectProvidedData } from '../../workflow/inputs/providedData.ts';
import type { Attempt } from './attempt.ts';

/** Never fails: at worst the text stays as it is. */
export function guardDataScope(
  attempt: Attempt,
  text: string,
  toolCalls: readonly ToolCallRecord[],
  nodeId: string,
): string {
  const { needs, options, runId, startedAt } = attempt;
  try {
    const provided = detectProvidedData(options.triggerMessage)?.files ?? [];
    if (provided.length === 0 || toolCalls.length === 0) return text;
    const said = attempt.saidByPeople().flatMap(({ words }) => mentionedDataFiles(words));
    const files = filesReadOutsideScope(toolCalls, [...new Set([...provided, ...said])], { since: startedAt });
    if (files.length === 0) return text;
    needs.log.warn('groupRelay', '步骤用到了用户没给的数据文件（同文件夹），结论开头已补说明', {
      runId,
      nodeId,
      files,
    });
    return withExtraFilesNotice(text, files);
  } catch (error) {
    needs.log.warn('groupRelay', 'The files that a step used could not be compared', { error: messageOf(error) });
    return text;
  }
}
