// Tells those who follow what agents do with their tools: the audit trail, the statistics of skills, and the model settings,
// which an agent may have changed. None of them holds a turn up or makes it fail.

import type { ToolUse } from '../../../../core/engines/protocol/toolCalls.ts';
import type { Timeline } from '../windows/timeline.ts';
import type { ExecutionAudit } from './executionAudit.ts';
import type { ToolExecution } from './toolRecords.ts';

export interface ToolReportNeeds {
  readonly executionAudit: Pick<ExecutionAudit, 'recordToolExecution'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly recordSkillToolUse?: (use: {
    readonly toolName: string;
    readonly input: unknown;
    readonly source: 'chat';
  }) => void;
  /** Takes a change of the agent's main model over into the model settings. Never fails. */
  readonly noteAgentModelEdit?: (
    conversationId: string,
    execution: ToolExecution,
    writeNotice: Timeline['writeTimelineEntry'],
  ) => Promise<unknown>;
}

export class ToolReports {
  readonly #needs: ToolReportNeeds;

  constructor(needs: ToolReportNeeds) {
    this.#needs = needs;
  }

  onToolStarted({ toolName, toolInput }: ToolUse): void {
    try {
      this.#needs.recordSkillToolUse?.({ toolName, input: toolInput, source: 'chat' });
    } catch {
      // It is only counted.
    }
  }

  onToolExecuted(conversationId: string, execution: ToolExecution): void {
    const { executionAudit, noteAgentModelEdit, timeline } = this.#needs;
    executionAudit.recordToolExecution({ conversationId, ...execution });
    const writeNotice: Timeline['writeTimelineEntry'] = (...notice) => timeline.writeTimelineEntry(...notice);
    if (execution.status === 'ok') void noteAgentModelEdit?.(conversationId, execution, writeNotice);
  }
}
