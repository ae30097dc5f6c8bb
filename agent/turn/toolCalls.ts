// Carries out a tool call of the model. Whatever happens, the call is announced and gets a result that the model can work
// with.

import { messageOf } from '../../src/base/errors/messageOf.ts';
import type { Loose } from '../../src/base/loose.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import {
  CODES,
  deniedResult,
  ENVIRONMENT,
  INTERRUPTED_TOOL_RESULT_TEXT,
  TOOLS,
  UNKNOWN_TOOL_RESULT_TEXT,
} from '../contract.ts';
import { type CallResult, type HookedCall, hooksAfter, hooksBefore } from '../hooks/callHooks.ts';
import { endpointFor } from '../model/endpoint.ts';
import { offeredName, type ToolCall, type ToolMessage } from '../model/message.ts';
import { readInput } from '../tools/input.ts';
import { confinementOf } from '../tools/sandbox.ts';
import type { AnyTool, ToolContext } from '../tools/tool.ts';
import { askDesktop, consequenceOf } from './approval.ts';
import { failureCode } from './damage.ts';
import { PROCESS_ENDS } from './desk.ts';
import { LiveOutput } from './liveOutput.ts';
import type { RunningTurn } from './runningTurn.ts';

/**
 * The returned message holds the same text that the desktop gets; adding it to the history is up
 * to the caller. Unknown tools, unreadable input and errors while running all become results with
 * isError, so the model can react to them.
 */
export async function carryOut(
  call: ToolCall,
  turn: RunningTurn,
  tools: readonly AnyTool[],
  shorten: (output: string) => string,
): Promise<ToolMessage> {
  const { id, desk, home } = turn;
  // The model was given the offered names, so its call has to be compared with those.
  const tool = tools.find(({ name }) => offeredName(name) === call.name);
  let input: Loose = {};
  // An empty refusal means that the tool may run.
  let refusal = tool ? '' : `There is no tool "${call.name}". Tools: ${tools.map(({ name }) => name).join(', ')}.`;
  try {
    if (tool) input = readInput(call.input, tool);
  } catch (error) {
    // The input stays {} in this case, and the call is announced with that.
    refusal = messageOf(error);
  }
  desk.emit({
    type: 'toolUse',
    turn_id: id,
    tool_use_id: call.id,
    // Models may know it by a shorter one.
    tool_name: tool?.name ?? call.name,
    tool_input: input,
    ...(tool && { ...consequenceOf(tool), toolset: 'toolset' in tool ? tool.toolset : TOOLS[tool.name].toolset }),
  });
  const { output, isError } = tool && !refusal ? await run(tool, input, call.id, turn) : failure(refusal);
  // Masking comes first: shortening could cut through what the mask looks for, and the remainder
  // would no longer match.
  const shown = shorten(home.mask(output));
  desk.emit({ type: 'toolResult', turn_id: id, tool_use_id: call.id, output: shown, is_error: isError });
  return { role: 'tool', callId: call.id, content: shown, ...(isError && { isError }) };
}

const failure = (output: string): CallResult => ({ output, isError: true });

/**
 * Takes a call through the hooks before it, the desktop's permission, the tool itself and the
 * hooks after it. An error on the way ends in a failure result.
 */
async function run(tool: AnyTool, input: Loose, callId: string, turn: RunningTurn): Promise<CallResult> {
  const { id, employee, desk, home } = turn;
  const live = new LiveOutput(id, callId, home.mask, desk.emit);
  const context: ToolContext = {
    folder: employee.folder,
    home: employee.home,
    sessionId: employee.sessionId,
    environment: home.commandEnvironment,
    applicationData: home.variables[ENVIRONMENT.dataFolder],
    confinement: confinementOf(turn.frame, employee.folder, home.variables),
    knownFiles: employee.knownFiles,
    companyData: {
      home: employee.home,
      variables: home.variables,
      config: home.config,
      model: employee.combination ? undefined : endpointFor(employee.model, home),
    },
    connectors: employee.connectors,
    board: employee.board,
    signal: desk.signal,
    mask: home.mask,
    onOutput: (stream, text) => live.add(stream, text),
  };
  try {
    // Hooks come before the question, so the person decides on the input that the tool will really
    // get.
    const call = await hooksBefore(tool, input, turn);
    const { allowed, reason = '' } = await askDesktop(tool, call.input, context, turn);
    // A refused call ends here, and the hooks after a call don't hear of it. Without a reason,
    // trim removes the space left at the end.
    if (!allowed) return failure(`${deniedResult('the user')} ${reason}`.trim());
    desk.emit({ type: 'stateChange', turn_id: id, state: 'calling_tool' });
    return await hooksAfter(tool, call, await resultOf(tool, call, context, turn), turn);
  } catch (error) {
    if (!desk.signal.aborted) return failureOf(error, turn);
    // When the process ends, nobody can tell how far the tool got; otherwise the turn was
    // interrupted, and the model is told so.
    return failure(desk.signal.reason === PROCESS_ENDS ? UNKNOWN_TOOL_RESULT_TEXT : INTERRUPTED_TOOL_RESULT_TEXT);
  } finally {
    // Runs before carryOut sends the toolResult frame, so live output doesn't arrive behind the
    // result.
    live.flush();
  }
}

/** Hooks hear of a failure, too. */
async function resultOf(
  tool: AnyTool,
  { input, output }: HookedCall,
  context: ToolContext,
  turn: RunningTurn,
): Promise<CallResult> {
  const { signal } = context;
  try {
    // Output that the hooks have supplied replaces the run, even when it is an empty string.
    // Otherwise the wait ends with the abort, whether or not the tool has finished.
    return { output: output ?? (await untilAborted(tool.run(input, context), signal)), isError: false };
  } catch (error) {
    // Thrown on, as run picks the text by the reason for the abort; hooksAfter is skipped then.
    if (signal.aborted) throw error;
    return failureOf(error, turn);
  }
}

/** The model may find another way while the application repairs the tool. */
function failureOf(error: unknown, { id, desk }: RunningTurn): CallResult {
  // Other failures go to the model in their own words; only damaged files also warn the desktop.
  if (failureCode(error) !== CODES.filesDamaged) return failure(messageOf(error));
  desk.emit({ type: 'warning', turn_id: id, code: CODES.filesDamaged, message: messageOf(error) });
  return failure(
    'Files that this tool needs are missing or damaged. The application repairs them now; try again in a few minutes.',
  );
}
