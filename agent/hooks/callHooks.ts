// What hooks have to say about a tool call: before it, when it needs permission, and after it.

import type { Loose } from '../../src/base/loose.ts';
import { deniedResult, type HookAnswer, type HookQuestion, type PermissionRequestFrame } from '../contract.ts';
import { askAtDoor, NOBODY } from '../delegate/desktopDoor.ts';
import { readInput } from '../tools/input.ts';
import type { AnyTool } from '../tools/tool.ts';
import type { Answer } from '../turn/desk.ts';
import type { RunningTurn } from '../turn/runningTurn.ts';
import { askHooks, withContexts } from './hooks.ts';

export interface CallResult {
  readonly output: string;
  readonly isError: boolean;
}

export interface HookedCall {
  /** With which the tool is used. */
  readonly input: Loose;
  /** Its result, where a hook knows that already. */
  readonly output?: string | undefined;
  readonly answer: HookAnswer;
}

const aboutCall = ({ name }: AnyTool, toolInput: Loose, { employee }: RunningTurn): HookQuestion => ({
  toolName: name,
  toolInput,
  sessionId: employee.sessionId,
  cwd: employee.folder,
});

/** Throws what the model is to know when one refuses. */
export async function hooksBefore(tool: AnyTool, input: Loose, turn: RunningTurn): Promise<HookedCall> {
  const answer = await askHooks(turn.home, 'pre_tool_call', aboutCall(tool, input, turn), turn.desk.signal);
  refuseIfDenied(answer);
  return {
    input: answer.input ? readInput(JSON.stringify(answer.input), tool) : input,
    output: answer.output,
    answer,
  };
}

/** Whether a hook answers in the person's place. What rules forbid stays forbidden, and danger still needs a person. */
export async function hooksAllow(
  tool: AnyTool,
  request: PermissionRequestFrame,
  turn: RunningTurn,
): Promise<Answer | undefined> {
  const { desk, employee, home } = turn;
  const question = aboutCall(tool, request.tool_input, turn);
  const answer = await askHooks(home, 'permission_request', question, desk.signal);
  refuseIfDenied(answer);
  if (answer.decision !== 'allow') return undefined;
  const { allowedBy: hook = '' } = answer;
  const said = await askAtDoor(employee.home, employee.sessionId, request, desk.signal, { kind: 'tool-policy', hook });
  return said === NOBODY ? undefined : said;
}

/** The result with what they add for the model. It stands whatever they say. */
export async function hooksAfter(
  tool: AnyTool,
  { answer: before, input }: HookedCall,
  result: CallResult,
  turn: RunningTurn,
): Promise<CallResult> {
  const { desk, home } = turn;
  const { isError, output } = result;
  const question = { ...aboutCall(tool, input, turn), toolOutput: home.mask(output), isError };
  const after = await askHooks(home, 'post_tool_call', question, desk.signal).catch((): HookAnswer => ({}));
  const objection = after.decision === 'deny' ? [{ name: 'hook', text: after.reason || 'This must not stay so.' }] : [];
  const contexts = [...(before.contexts ?? []), ...(after.contexts ?? []), ...objection];
  return { output: withContexts(output, { contexts }), isError };
}

function refuseIfDenied(answer: HookAnswer): void {
  if (answer.decision === 'deny') throw new Error(`${deniedResult('a hook')} ${answer.reason ?? ''}`.trim());
}
