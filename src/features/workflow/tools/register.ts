// The tools that a step of a workflow can name and that run without an employee. A step runs nothing that isn't registered
// here, and nothing before the approvals have let it.

import { TOOL_ROWS } from '../../../../agent/contract.ts';
import { CodedError } from '../../../base/codedError.ts';
import type { Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RunMasking } from '../../../core/company-data/masking.ts';
import { stoppedError } from '../stopped.ts';
import { gateWorkflowToolCall, type ToolGateNeeds, type WorkflowToolCall } from './gate.ts';

export interface ToolStep {
  readonly runId: string;
  readonly nodeId: string;
  readonly signal: AbortSignal;
  /** The same for every attempt at the same write to an outside system. */
  readonly idempotencyKey?: string | undefined;
}

export interface WorkflowTool {
  /** What a call does at most. */
  readonly access: 'read' | 'write';
  /** It looks after masked data itself; others get the real ones. */
  readonly takesMasked?: true;
  run(input: Loose, step: ToolStep): Promise<unknown>;
  /** Says in a sentence what came of it. */
  describe(result: unknown): string;
}

export class WorkflowTools {
  readonly #tools = new Map<string, WorkflowTool>();

  register(name: string, tool: WorkflowTool): void {
    this.#tools.set(name, tool);
  }

  get(name: string): WorkflowTool {
    const tool = this.#tools.get(name);
    if (tool) return tool;
    throw TOOL_ROWS.has(name) ? needsEmployee(name) : notRegistered(name);
  }
}

const needsEmployee = (toolName: string) =>
  new CodedError(
    'TOOL_NEEDS_EMPLOYEE',
    t('工具 {toolName} 是 {p0} 内置工具，由引擎在 LLM 调度时执行；请改用 llm_call 节点让 agent 自主调用', {
      toolName,
      p0: 'quorvane-agent',
    }),
  );

const notRegistered = (toolName: string) =>
  new CodedError('TOOL_NOT_REGISTERED', t('工具未注册: {toolName}（请改用由 AI 员工完成的步骤）', { toolName }));

export interface ToolStepNeeds extends ToolGateNeeds {
  readonly workflowTools: Pick<WorkflowTools, 'get'>;
  readonly masking: Pick<RunMasking, 'restoreClient' | 'restoreDeepForRun' | 'runHasMaskSessions'>;
}

export interface ToolStepCall extends Pick<WorkflowToolCall, 'mode' | 'conversationId'> {
  readonly toolName: string;
  readonly input: Loose;
  readonly step: ToolStep;
}

export interface ToolStepResult {
  readonly result: unknown;
  readonly said: string;
}

/** The tool's own failures pass through as they are. */
export async function runToolStep(needs: ToolStepNeeds, call: ToolStepCall): Promise<ToolStepResult> {
  const { conversationId, mode, step, toolName } = call;
  const tool = needs.workflowTools.get(toolName);
  const input = tool.takesMasked ? call.input : await unmasked(needs, call.input, step.runId);
  const { runId, signal } = step;
  const { access } = tool;
  const answer = await gateWorkflowToolCall(needs, { toolName, input, mode, access, runId, conversationId, signal });
  if (signal.aborted) throw stoppedError();
  if (!answer.allowed) throw new CodedError('TOOL_REFUSED', answer.reason);
  const result = await tool.run(input, step);
  return { result, said: tool.describe(result) };
}

/** Without the service that knows them the data stay masked. */
async function unmasked({ masking }: ToolStepNeeds, input: Loose, runId: string): Promise<Loose> {
  const client = masking.runHasMaskSessions(runId) ? masking.restoreClient() : undefined;
  return client ? ((await masking.restoreDeepForRun(client, runId, input)) as Loose) : input;
}
