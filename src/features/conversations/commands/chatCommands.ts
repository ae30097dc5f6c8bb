// Binds what pages ask of a chat beside its messages: branches, turns taken back, its goal, how it stands, and its folder.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { number, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { UserCommandResult } from '../../../bridge/requests/chatCommands.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import type { Lineage } from '../lineage.ts';
import { USER_COMMAND } from '../turns/message/commandContext.ts';
import { type CompactNeeds, compactConversation } from './compaction.ts';
import { existing } from './conversations.ts';
import { getExecutionTarget, setExecutionTarget } from './executionTarget.ts';
import { type ForkNeeds, forkConversation } from './forks.ts';
import { controlGoal, type GoalNeeds, getGoal, setGoal } from './goals.ts';
import { type RecapNeeds, recapConversation } from './recap.ts';
import { type RollbackNeeds, rollBackConversation } from './rollback.ts';
import { type StatusNeeds, statusOf } from './status.ts';
import { runUserCommand } from './userCommand.ts';
import { type GitDiffNeeds, gitDiffReader } from './workingTree/diff.ts';
import { getWorktree, setWorktree } from './worktree.ts';

/**
 * What all the commands need together, for most of them get this one object whole. Where several
 * bases declare a member with different types, the interface has to declare it again with a type
 * that suits them all, hence the intersections below. A command that starts to use more of a store
 * has to have its own needs in them.
 */
export interface ChatCommandNeeds
  extends ForkNeeds,
    RollbackNeeds,
    GoalNeeds,
    StatusNeeds,
    RecapNeeds,
    Omit<CompactNeeds, 'runtime'>,
    GitDiffNeeds {
  readonly conversations: ForkNeeds['conversations'] & RollbackNeeds['conversations'];
  readonly transcripts: ForkNeeds['transcripts'] & RollbackNeeds['transcripts'] & RecapNeeds['transcripts'];
  readonly runtimeState: ForkNeeds['runtimeState'] & RollbackNeeds['runtimeState'] & StatusNeeds['runtimeState'];
  readonly lineage: Lineage;
  readonly events: GoalNeeds['events'];
  readonly turns: RollbackNeeds['turns'] & GoalNeeds['turns'] & StatusNeeds['turns'];
  /**
   * Left out of the base above and declared here with the type that compaction wants.
   */
  readonly runtime: CompactNeeds['runtime'];
  readonly gate: Pick<ApprovalGate, 'requestApproval'>;
  readonly log: Log;
}

/**
 * In UTF-16 units, counted after trimming; a command of exactly 4000 still passes.
 */
const MAX_COMMAND = 4000;

export function registerChatCommands({ handle }: Registrar, needs: ChatCommandNeeds): void {
  handle('CONVERSATION_FORK', (payload) => forkConversation(needs, payload));
  handle('CONVERSATION_ROLLBACK', (payload) => rollBackConversation(needs, payload));
  handle('CONVERSATION_LINEAGE_GET', ({ conversationId }) => needs.lineage.getLineage(text(conversationId)));

  handle('CONVERSATION_GOAL_GET', (payload) => getGoal(needs, payload));
  handle('CONVERSATION_GOAL_SET', (payload) => setGoal(needs, payload));
  handle('CONVERSATION_GOAL_CONTROL', (payload) => controlGoal(needs, payload));

  handle('CONVERSATION_STATUS', (payload) => statusOf(needs, payload));
  handle('CONVERSATION_COMPACT', (payload) => compactConversation(needs, payload));
  handle('CONVERSATION_RECAP', (payload) => recapConversation(needs, payload));

  handle('CONVERSATION_RUN_COMMAND', (payload) => runCommand(needs, payload));
  // Called once, at registration, unlike the others: the function that it returns is the handler,
  // so whatever that keeps is shared by all requests.
  handle('CONVERSATION_GIT_DIFF', gitDiffReader(needs));

  handle('CONVERSATION_WORKTREE_GET', (payload) => getWorktree(needs, payload));
  handle('CONVERSATION_WORKTREE_SET', (payload) => setWorktree(needs, payload));
  handle('CONVERSATION_EXEC_TARGET_GET', (payload) => getExecutionTarget(needs, payload));
  handle('CONVERSATION_EXEC_TARGET_SET', (payload) => setExecutionTarget(needs, payload));
}

/** The chat shows it, and its employee learns of it with the next message. */
async function runCommand(
  needs: ChatCommandNeeds,
  payload: Sent<'CONVERSATION_RUN_COMMAND'>,
): Promise<UserCommandResult> {
  // The payload is checked before anything else, so a malformed request neither looks up a chat
  // nor asks for approval.
  const command = text(payload.command).trim();
  if (command === '') throw new CodedError('INVALID_PAYLOAD', t('命令不能为空'));
  if (command.length > MAX_COMMAND) throw new CodedError('INVALID_PAYLOAD', t('命令太长'));
  const { timeoutMs } = payload;
  // Put as a negation, so that NaN is refused along with 0 and less. A missing timeout is fine.
  if (timeoutMs !== undefined && !(number(timeoutMs) > 0)) throw new CodedError('INVALID_PAYLOAD', t('超时必须是正数'));
  const { conversations, gate, log, resolveConversationWorkingDirectory, timeline } = needs;
  // From here on the id is that of the stored chat, not the one the page sent.
  const { id: conversationId } = existing(await conversations.get(text(payload.conversationId)));
  // A folder that can't be found doesn't refuse the command: the log gets a warning, and the
  // command goes on with an empty cwd.
  const cwd = await resolveConversationWorkingDirectory(conversationId).catch((error) => {
    log.warn('conversation-runtime', '对话的工作目录没有找到', { conversationId, error: messageOf(error) });
    return '';
  });
  // Binds the chat and the folder, so that runUserCommand only has to name the subject when it
  // asks.
  const approve = (subject: string) =>
    gate.requestApproval({
      toolName: 'shell',
      subject,
      // Who typed it wants it: only what the rules want to be confirmed is asked about.
      level: 'auto',
      reason: t('你在对话里直接执行的命令'),
      conversationId,
      cwd,
      source: 'other',
      autoReview: 'off',
    });
  // Zero or NaN becomes undefined here, which leaves the time limit to runUserCommand.
  const result = await runUserCommand(command, { cwd, approve }, number(timeoutMs) || undefined);
  const { exitCode, output = '', message, truncated } = result;
  // With neither an exit code nor output there is nothing to show, so the chat gets no entry and
  // only the page learns the message. A command that printed something but has no exit code is
  // recorded, and so is a silent one that ended with 0.
  if (exitCode === undefined && output === '') return result;
  const data = { command, exitCode, output, ...(truncated && { truncated }), ...(message && { message }) };
  // Not deduplicated, for the same command may well be run twice in a row. The entry is awaited,
  // so it is written before the page gets its answer.
  await timeline.writeTimelineEntry(conversationId, USER_COMMAND, `!${command}`, { data, dedupe: false });
  return result;
}
