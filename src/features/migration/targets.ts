// Hands what other assistants hold to whoever keeps it here: folders to the work folders, sessions to the chats, tool servers to
// the connectors. What is here already stays as it is.

import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { CodedError } from '../../base/codedError.ts';
import { sha256Hex } from '../../base/digest.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { StateFile } from '../../base/files/stateFile.ts';
import { list, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { MigrationProblem, ScopeCount, ToolId } from '../../bridge/requests/migration.ts';
import { type AssistantImportNeeds, addConnector } from '../connectors/assistantConfig/importing.ts';
import { convertServer, type ServerRecord } from '../connectors/assistantConfig/servers.ts';
import { GENERAL_ASSISTANT } from '../conversations/conversation.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import type { RuntimeState } from '../conversations/settings/runtimeState.ts';
import type { TranscriptStore } from '../conversations/transcripts/transcriptStore.ts';
import type { WorkFolderStore } from '../work-folders/workFolderStore.ts';
import { comparablePath, type ProjectFolder } from './otherTools/projectFolders.ts';
import type { ForeignSession } from './otherTools/session.ts';
import { iso, preview, sessionToUtterances } from './transcript.ts';

/**
 * Puts folders, sessions and tool servers into the stores it is given and tells whether they were
 * added or already present. A session is guarded twice: its chat id is derived from its key, so
 * another try meets the same chat, and a file lists the keys that have come, so callers can ask
 * `isSessionImported` first and leave out a chat that was deleted. The key is noted after the chat
 * is stored, so a try that fails before then can be repeated.
 */
type Outcome = 'added' | 'present';

export interface MigrationTargetNeeds extends Pick<AssistantImportNeeds, 'connectors'> {
  readonly quorvaneHome: () => string;
  readonly workFolders: Pick<WorkFolderStore, 'add' | 'list'>;
  readonly conversations: Pick<ConversationStore, 'get' | 'upsert'>;
  readonly transcripts: Pick<TranscriptStore, 'deleteTranscript' | 'seedTranscript'>;
  readonly runtimeState: Pick<RuntimeState, 'markPrefillOnNextTurn'>;
  readonly now?: () => number;
}

export interface ConnectorOutcome extends ScopeCount {
  readonly errors: readonly MigrationProblem[];
  /** For people. */
  readonly notes: readonly string[];
}

export class MigrationTargets {
  readonly #needs: MigrationTargetNeeds;
  readonly #now: () => number;
  /** Sessions that aren't noted yet. */
  readonly #arrived: string[] = [];
  /**
   * Kept together with its path because `quorvaneHome` is asked anew each time and may give
   * another home.
   */
  #imported: { readonly path: string; readonly file: StateFile<ReadonlySet<string>> } | undefined;

  constructor(needs: MigrationTargetNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** One that people have named keeps its name. */
  async ensureSpace({ name, path }: ProjectFolder): Promise<Outcome> {
    if (await this.#folderAt(path)) return 'present';
    await this.#needs.workFolders.add({ name, path });
    return 'added';
  }

  /** Also when people have deleted its chat since. */
  async isSessionImported(tool: ToolId, sessionId: string): Promise<boolean> {
    return this.#importedFile().read().has(keyOf(tool, sessionId));
  }

  /** However often it is tried, a session becomes one chat. */
  async importSession(tool: ToolId, session: ForeignSession): Promise<Outcome> {
    const { conversations, runtimeState, transcripts } = this.#needs;
    // `#note` rewrites the whole list from what it reads, so nothing may begin while the list
    // can't be read: earlier keys could be lost.
    if (!this.#importedFile().isReadable()) {
      throw new CodedError('IMPORTED_UNREADABLE', t('暂时看不出哪些会话已经带过来，请稍后再试'));
    }
    const key = keyOf(tool, session.id);
    // The same tool and session give the same 32 hex digits each time, so a repeated try finds the
    // chat of the earlier one.
    const id = `conv-${sha256Hex(key).slice(0, 32)}`;
    const isThere = (await conversations.get(id)) !== undefined;
    // True when an earlier try stored the chat but didn't get to noting its key; then only the
    // noting remains.
    if (!isThere) {
      // An earlier try may have ended half-way.
      transcripts.deleteTranscript(id);
      // The transcript comes before the chat's entry, so a chat isn't listed without its content.
      // When seeding fails, the remains go and the key stays unnoted.
      if (!transcripts.seedTranscript(id, sessionToUtterances(session, this.#now))) {
        transcripts.deleteTranscript(id);
        throw new CodedError('SESSION_NOT_SAVED', t('这个会话没有存下来，请检查磁盘空间后再试'));
      }
      // The employee has never heard any of it.
      runtimeState.markPrefillOnNextTurn(id);
      const now = new Date(this.#now()).toISOString();
      // The folder is looked up, not created. A session whose folder isn't a work folder yet comes
      // without one, so folders should be brought over before sessions.
      const folder = session.cwd ? await this.#folderAt(session.cwd) : undefined;
      await conversations.upsert({
        id,
        kind: 'single',
        members: [GENERAL_ASSISTANT],
        sessionRef: id,
        title: session.title,
        status: 'cooling',
        unreadCount: 0,
        lastMessageAt: iso(session.updatedAt, now),
        lastMessagePreview: preview(session.messages.at(-1)?.text ?? ''),
        createdAt: iso(session.startedAt, now),
        ...(folder && { workFolderId: folder.id }),
      });
    }
    await this.#note(key);
    return isThere ? 'present' : 'added';
  }

  /** Secrets stay where they are: people enter them anew. */
  async importConnectors(servers: readonly ServerRecord[]): Promise<ConnectorOutcome> {
    const { connectors } = this.#needs;
    const errors: MigrationProblem[] = [];
    const notes: string[] = [];
    let added = 0;
    for (const server of servers) {
      const { name } = server;
      try {
        // Read anew for each server, since the one before may just have taken an id.
        const takenIds = connectors.list().map(({ def }) => def.id);
        const conversion = convertServer(server, takenIds);
        if ('reason' in conversion) {
          errors.push({ path: name, reason: conversion.reason });
          continue;
        }
        const { def, note, secrets } = conversion;
        const { message, status } = addConnector(this.#needs, def, { secretsToFill: secrets, ...(note && { note }) });
        if (status !== 'imported') continue;
        added += 1;
        if (message) notes.push(t('连接器「{name}」：{message}', { name, message }));
      } catch (error) {
        errors.push({ path: name, reason: userFacingError(error, t('这个连接器没有带过来')) });
      }
    }
    // Failures count as skipped too: of five servers with three added, one failed and one not
    // imported, two are skipped and one error is listed.
    return { added, skipped: servers.length - added, errors, notes };
  }

  /** Those that come together are noted together. */
  async #note(key: string): Promise<void> {
    this.#arrived.push(key);
    // Lets other saves that are finishing add their keys first. The first call to go on writes
    // them all, and the rest find the list empty.
    await nextTurn();
    if (this.#arrived.length === 0) return;
    const imported = this.#importedFile();
    // Nothing is awaited between reading and writing, so calls running side by side can't drop
    // each other's keys.
    imported.write(new KeySet([...imported.read(), ...this.#arrived.splice(0)]));
  }

  async #folderAt(path: string) {
    // Both sides go through `comparablePath`, so different spellings that it makes equal count as
    // one folder.
    const wanted = comparablePath(path);
    return (await this.#needs.workFolders.list()).find((folder) => comparablePath(folder.path) === wanted);
  }

  #importedFile(): StateFile<ReadonlySet<string>> {
    const path = join(this.#needs.quorvaneHome(), 'migration', 'imported-sessions.json');
    if (this.#imported?.path !== path) this.#imported = { path, file: new StateFile(path, parseImported) };
    return this.#imported.file;
  }
}

/**
 * The tool is part of it, so equal session ids from two assistants stay apart, as in `hermes:42`
 * and `claude-code:42`.
 */
const keyOf = (tool: ToolId, sessionId: string): string => `${tool}:${sessionId}`;

/**
 * `JSON.stringify` turns a plain `Set` into `{}`; `toJSON` keeps the keys, in the shape that
 * `parseImported` reads. What is written must therefore be a `KeySet`.
 */
class KeySet extends Set<string> {
  toJSON() {
    return { sessions: [...this] };
  }
}

const parseImported = (stored: unknown): ReadonlySet<string> =>
  new KeySet(list(record(stored).sessions).map((key) => text(key)));
