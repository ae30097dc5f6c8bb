// What the user has run in a conversation: its agent learns of it with the next message. It is read from the transcript, so
// that nothing is lost when the application ends before that.

import { finiteNumber, record, text } from '../../../../base/loose.ts';
import type { UserCommandResult } from '../../../../bridge/requests/chatCommands.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import { isLocalTurn, userTurnStarts } from './replay.ts';
import { unansweredTurns } from './unreadAdditions.ts';

export const USER_COMMAND = 'user-command';
const MAX_COMMAND_CONTEXT_CHARS = 24_000;
const USER_COMMAND_CONTEXT_CHARS = 8000;

/** For the message that follows: what no earlier one has told for certain. Of a lot, the end. */
export function takeCommandContext(earlier: readonly Utterance[]): string {
  const heard = earlier.slice(0, earlier.length - unansweredTurns(earlier).length);
  const told = userTurnStarts(heard).findLast((start) => !isLocalTurn(heard, start)) ?? 0;
  return commandContextOf(earlier.slice(told));
}

export function commandContextOf(utterances: readonly Utterance[]): string {
  const blocks = utterances.flatMap(({ meta }) => {
    if (meta?.timeline?.kind !== USER_COMMAND) return [];
    const { command, exitCode, output } = record(meta.timeline.data);
    return commandContextBlock(text(command), { exitCode: finiteNumber(exitCode), output: text(output) });
  });
  return blocks.join('\n\n').slice(-MAX_COMMAND_CONTEXT_CHARS);
}

/** Nothing in it can end its frame early. */
export function commandContextBlock(
  command: string,
  { exitCode, output = '' }: Pick<UserCommandResult, 'exitCode' | 'output'>,
): string {
  const isLong = output.length > USER_COMMAND_CONTEXT_CHARS;
  const told = isLong ? `${output.slice(0, USER_COMMAND_CONTEXT_CHARS)}\n[output truncated]` : output;
  return [
    '<user_command>',
    `The user ran this command themselves in the working directory (exit code: ${exitCode ?? 'unknown'}):`,
    '```',
    neutral(command),
    '```',
    'Output:',
    '```',
    neutral(told),
    '```',
    '</user_command>',
  ].join('\n');
}

const neutral = (text: string): string =>
  text.replaceAll('```', "'''").replace(/(<\/?\s*user_command)(?=[\s>/]|$)/gi, '$1_');
