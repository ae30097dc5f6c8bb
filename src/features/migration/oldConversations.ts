// An earlier version kept chats and tasks without a common list. Once for each account, what it left joins the list of
// conversations. The old files stay as they are, and copies of them lie beside.

import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../base/files/atomicWrite.ts';
import { copyFileResilient } from '../../base/files/copyTree.ts';
import type { Log } from '../../base/log/log.ts';
import { jsonIn, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { AccountScope } from '../../core/accounts/accountScope.ts';
import type { PanelSession, PanelSessions } from '../../core/engines/panelSessions.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { RuntimeState } from '../conversations/settings/runtimeState.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import { makeUtteranceId, type Utterance } from '../conversations/transcripts/utterance.ts';
import type { TaskStore } from '../tasks/store/taskStore.ts';
import { timeOf } from './otherTools/turns.ts';
import { iso } from './transcript.ts';

/**
 * Turns old panel sessions and old tasks into entries of the conversation store.
 * migrateLegacyConversations copies the old files aside, takes over the sessions, then the tasks,
 * and writes the flag near the end, so an error that escapes the steps before it leaves the
 * account unmarked for the next start. Both steps skip records whose id a conversation already
 * carries, so a repeated run passes over what is done. Ids that failed or came with other data
 * wait in the arrived file, which reopens the pass for them behind a set flag. rollbackMigration
 * puts the copies back and removes the flag.
 */
const FLAG_FILE = '.migration-2026-05-conversations.done';
const BACKUP_DIR = '.backup-2026-05-conversations';
/** The ids of old chats that came from another computer later on, or could not be taken over yet. */
const ARRIVED_FILE = '.arrived-2026-05-conversations.json';
/**
 * backUp and rollbackMigration both walk this list, so a name added here is copied and restored
 * alike.
 */
const OLD_FILES = ['sessions.json', 'workspaces.json'];

type Scope = Pick<AccountScope, 'accountPath'>;

export interface OldConversationNeeds {
  readonly scope: Scope;
  readonly conversations: Pick<ConversationStore, 'create' | 'list' | 'upsert'>;
  readonly transcripts: Pick<TranscriptStore, 'getTranscript' | 'seedTranscript'>;
  readonly runtimeState: Pick<RuntimeState, 'markPrefillOnNextTurn'>;
  readonly panelSessions: Pick<PanelSessions, 'getSession' | 'isReadable' | 'listSessions'>;
  readonly tasks: Pick<TaskStore, 'listWorkspaces' | 'setTaskGroupSession'>;
  readonly log: Log;
  /**
   * Also the fallback for turns and tasks that carry no time of their own.
   */
  readonly now?: () => number;
}

/** Never fails. What went wrong as a whole is tried again at the next start. */
export async function migrateLegacyConversations(needs: OldConversationNeeds): Promise<void> {
  const { log, now = Date.now, panelSessions, scope } = needs;
  const isDone = existsSync(scope.accountPath(FLAG_FILE));
  // A set flag alone ends the matter. An arrived file beside it brings the pass back, but then
  // just for the sessions named in it.
  if (isDone && !existsSync(scope.accountPath(ARRIVED_FILE))) return;
  log.info('migration', '[migration] F72 老数据迁移开始');
  try {
    // Has to be read before the end of the run, where the file is rewritten or removed.
    const arrived = idsIn(scope.accountPath(ARRIVED_FILE));
    // Until the flag exists each attempt copies anew. Once it is set the copies stay, so a later
    // pass for arrived ids doesn't replace them.
    if (!isDone) backUp(scope, log);
    // Thrown before any flag is written. Going on here could mark the account as done with its
    // chats never taken over.
    if (!panelSessions.isReadable()) throw new Error('sessions.json can not be read now');
    // Without the flag each session is wanted. With it, and "a" in the arrived file, "a" is tried
    // while an unlisted "b" is passed over, even if no conversation refers to "b".
    const { migratedSingles, failed } = await migrateSessions(needs, (id) => !isDone || arrived.includes(id));
    const migratedTasks = await migrateTasks(needs);
    const done = { at: new Date(now()).toISOString(), migratedSingles, migratedTasks };
    // The next start tries those again that failed.
    if (failed.length > 0) noteIds(scope.accountPath(ARRIVED_FILE), failed);
    // The failed ids must be on disk before the flag. If the program stops between the two writes,
    // the next start finds no flag and goes through everything; in the other order those ids would
    // be forgotten behind a set flag.
    writeFileAtomicSync(scope.accountPath(FLAG_FILE), JSON.stringify(done, null, 2));
    if (failed.length === 0) rmSync(scope.accountPath(ARRIVED_FILE), { force: true });
    broadcast('MIGRATION_DONE', { migratedSingles, migratedTasks });
    log.info('migration', `[migration] F72 完成: singles=${migratedSingles} tasks=${migratedTasks}`);
  } catch (error) {
    log.error('migration', '[migration] F72 失败（未写 flag，下次启动会重试）', { error: messageOf(error) });
    broadcast('MIGRATION_FAILED', { error: messageOf(error) });
  }
}

/**
 * To be called before data of another computer joins an account's home: what never became conversations there does so here,
 * also when this account has long been done.
 */
export function noteOldSessions(arriving: string, home: string): void {
  // Data that carries the flag has been through this migration already, so none of its sessions is
  // noted.
  if (existsSync(join(arriving, FLAG_FILE))) return;
  // Must be read while the two homes are still apart: after the join the arriving ids would be
  // found here as well. With a and b here and b and c arriving, c alone is noted.
  const here = new Set(idsIn(join(home, 'sessions.json')));
  const added = idsIn(join(arriving, 'sessions.json')).filter((id) => !here.has(id));
  if (added.length === 0) return;
  const path = join(home, ARRIVED_FILE);
  // noteIds replaces the whole file, so the ids still waiting are written again along with the new
  // ones.
  noteIds(path, [...idsIn(path), ...added]);
}

/**
 * The ids become keys of one object, which lets idsIn read this file just as it reads
 * sessions.json. Duplicates collapse: a, b, a is stored as a and b.
 */
const noteIds = (path: string, ids: readonly string[]) =>
  writeFileAtomicSync(path, JSON.stringify(Object.fromEntries(ids.map((id) => [id, true]))));

/** The names under which a file keeps its records. */
const idsIn = (path: string): readonly string[] =>
  existsSync(path) ? Object.keys(record(jsonIn(readFileSync(path, 'utf8')))) : [];

/** The old files as they were then; what stands in their place now is kept beside the copies. For a start without stores. */
export function rollbackMigration(scope: Scope, now: () => number = Date.now): void {
  const copies = scope.accountPath(BACKUP_DIR);
  if (!existsSync(copies)) throw new CodedError('NO_BACKUP', t('备份不存在，无法回滚'));
  for (const name of OLD_FILES) {
    const [copy, file] = [scope.accountPath(BACKUP_DIR, name), scope.accountPath(name)];
    // An old file without a copy is left as it stands, not deleted.
    if (!existsSync(copy)) continue;
    // Has to come before the copy back, which overwrites this file. The time in the name keeps the
    // results of several rollbacks apart.
    if (existsSync(file)) copyFileSync(file, `${copy}.replaced-${now()}`);
    copyFileResilient(copy, file, scope.accountPath());
  }
  // The next start will migrate again. Conversations already made are not removed here; their
  // records are skipped then.
  rmSync(scope.accountPath(FLAG_FILE), { force: true });
}

/**
 * Each file is tried on its own: a copy that fails is logged and the migration goes on. A folder
 * that can't be made throws and ends the run.
 */
function backUp(scope: Scope, log: Log): void {
  mkdirSync(scope.accountPath(BACKUP_DIR), { recursive: true });
  for (const name of OLD_FILES) {
    const [file, copy] = [scope.accountPath(name), scope.accountPath(BACKUP_DIR, name)];
    try {
      if (existsSync(file)) copyFileResilient(file, copy, scope.accountPath());
    } catch (error) {
      log.warn('migration', `[migration] 备份 ${name} 失败`, { error: messageOf(error) });
    }
  }
}

async function migrateSessions(needs: OldConversationNeeds, isWanted: (id: string) => boolean) {
  const { conversations, log, now = Date.now, panelSessions, runtimeState, transcripts } = needs;
  // Works because the upsert below stores the session's id as sessionRef.
  const known = new Set((await conversations.list()).map(({ sessionRef }) => sessionRef));
  const failed: string[] = [];
  let migratedSingles = 0;
  for (const { createdAt, lastMessage, roleId, roleName, sessionId } of panelSessions.listSessions()) {
    // A session without a role has nobody to be the conversation's member. It is passed over
    // without counting as failed, so it isn't noted for another try.
    if (!roleId || known.has(sessionId) || !isWanted(sessionId)) continue;
    try {
      const session = panelSessions.getSession(sessionId);
      // Otherwise the chat would be there without a word of it.
      const isThere = !session || transcripts.getTranscript(sessionId).length > 0;
      // Comes before create, so a transcript that can't be written leaves no conversation behind.
      // One that an earlier attempt wrote is not seeded twice.
      if (!isThere && !transcripts.seedTranscript(sessionId, utterancesOf(session, now))) {
        throw new Error('its transcript could not be written');
      }
      const conversation = await conversations.create({
        kind: 'single',
        members: [roleId],
        title: roleName || roleId,
        initialMessage: lastMessage,
        workFolderId: null,
      });
      // The chat's employee has never heard any of it.
      runtimeState.markPrefillOnNextTurn(conversation.id);
      const lastMessageAt = iso(createdAt, conversation.createdAt);
      // Ties the new conversation to its old session. Without sessionRef the next run would not
      // recognise the session as done.
      await conversations.upsert({ ...conversation, sessionRef: sessionId, lastMessageAt });
      migratedSingles += 1;
    } catch (error) {
      failed.push(sessionId);
      log.warn('migration', `[migration] Step 1 session ${sessionId} 迁移失败`, { error: messageOf(error) });
    }
  }
  return { migratedSingles, failed };
}

const utterancesOf = ({ createdAt, messages, roleId, roleName }: PanelSession, now: () => number): Utterance[] =>
  messages.flatMap(({ content, role, timestamp }, index) => {
    // Skipped messages leave a gap in the numbering: if the second of three is empty, the ids are
    // made from 0 and 2.
    if (!text(content)) return [];
    const speaker =
      role === 'user'
        ? ({ speakerId: 'user', speakerName: t('我'), kind: 'trigger' } as const)
        : ({ speakerId: roleId, speakerName: roleName || roleId, kind: 'node' } as const);
    // Messages without a usable time get the session's start plus their position, which keeps them
    // in order. With a start of 1000 the third gets 1002. A start of 0 counts as missing, and the
    // clock steps in.
    const time = timeOf(timestamp) ?? (createdAt || now()) + index;
    return [{ id: makeUtteranceId(index), ...speaker, content: text(content), timestamp: time }];
  });

/**
 * Unlike the sessions, tasks are not narrowed by the arrived file: each run looks at all of them,
 * and a taskId that a conversation already has is what rules one out.
 */
async function migrateTasks({ conversations, log, now = Date.now, tasks }: OldConversationNeeds): Promise<number> {
  const known = new Set((await conversations.list()).map(({ taskId }) => taskId));
  let migrated = 0;
  for (const { departments, id: workspaceId } of tasks.listWorkspaces()) {
    for (const { id: departmentId, name: department, tasks: ofDepartment } of departments) {
      for (const { createdAt, groupSessionId, id: taskId, members, name, updatedAt } of ofDepartment) {
        if (!taskId || known.has(taskId)) continue;
        try {
          const conversation = await conversations.create({
            ...{ kind: 'task', members, taskId, workFolderId: null },
            title: name || department || t('历史任务'),
          });
          // A task "t1" without a group session gets "t1" as its session, and the same value is
          // written back to the task so both sides agree.
          const sessionRef = groupSessionId || taskId;
          // What its next run says has to stand in this chat.
          if (!groupSessionId) tasks.setTaskGroupSession(workspaceId, departmentId, taskId, sessionRef);
          await conversations.upsert({
            ...conversation,
            sessionRef,
            status: 'cooling',
            lastMessageAt: iso(createdAt || updatedAt, new Date(now()).toISOString()),
            lastMessagePreview: t('历史任务（已自动迁移）'),
          });
          migrated += 1;
        } catch (error) {
          log.warn('migration', `[migration] Step 3 task ${taskId} 迁移失败`, { error: messageOf(error) });
        }
      }
    }
  }
  return migrated;
}
