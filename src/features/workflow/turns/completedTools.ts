// What employees have already done in the steps of a run, in lines: should a step begin anew, it must not do that twice.

import type { ToolCallRecord } from '../../../bridge/requests/transcripts.ts';
import { isReadOnlyConnectorToolName, isReadOnlyToolName } from '../../../core/approvals/toolNames.ts';
import type { StepContext } from '../engine/executors.ts';

const MAX_INPUT = 120;

/** Done again, it changes nothing. */
export const onlyReads = (toolName: string) => isReadOnlyToolName(toolName) || isReadOnlyConnectorToolName(toolName);

/** Without those that only read. */
const summarizeCompletedTools = (calls: readonly ToolCallRecord[]): readonly string[] =>
  calls
    .filter(({ status, toolName }) => status === 'completed' && !onlyReads(toolName))
    .map(({ toolInput, toolName }) => {
      const input = jsonOf(toolInput);
      return input ? `${toolName || 'tool'}(${input.slice(0, MAX_INPUT)})` : toolName || 'tool';
    });

function jsonOf(input: unknown): string | undefined {
  try {
    return JSON.stringify(input);
  } catch {
    return undefined; // then the name must do
  }
}

type NotingStep = Pick<StepContext, 'nodeId' | 'executedTools' | 'recordExecutedTools'>;

export interface ToolNotes extends Disposable {
  note(calls: readonly ToolCallRecord[]): void;
}

/** Employees who work at one step side by side share its notes. */
export class CompletedTools {
  readonly #steps = new Map<string, { readonly lines: Set<string>; turns: number }>();

  open({ executedTools = [], nodeId, recordExecutedTools }: NotingStep): ToolNotes {
    const step = this.#steps.get(nodeId) ?? { lines: new Set(executedTools), turns: 0 };
    this.#steps.set(nodeId, step);
    step.turns += 1;
    return {
      note(calls) {
        const known = step.lines.size;
        for (const line of summarizeCompletedTools(calls)) step.lines.add(line);
        if (step.lines.size > known) recordExecutedTools([...step.lines]);
      },
      [Symbol.dispose]: () => {
        step.turns -= 1;
        if (step.turns === 0) this.#steps.delete(nodeId);
      },
    };
  }
}
