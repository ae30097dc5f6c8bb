// What holds for the turns of each conversation: the mode and the thinking level that its user chose, and whether the
// agent still has to learn its history after messages were taken back. Kept with the account.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import type { Log } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { oneOf } from '../../../bridge/payloadChecks.ts';
import { broadcast } from '../../../bridge/pushes.ts';
import type { ConversationThinkingState } from '../../../bridge/requests/conversations.ts';
import { ALL_THINKING_LEVELS, type ThinkingLevel } from '../../../bridge/vocabulary/thinking.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { CompanyRules } from '../../../core/accounts/companyRules.ts';
import { modeRefusal } from '../../../core/approvals/companyModes.ts';
import { ALL_CONVERSATION_MODES, type ConversationMode, isConversationMode } from '../../../core/approvals/modes.ts';
import { isConversationId } from '../conversation.ts';
import { ConversationRecords } from '../conversationRecords.ts';
import { type ConversationModeState, conversationModeState, type ProjectSettings } from './permissionMode.ts';
import { conversationThinkingState, type ThinkingCapabilities, thinkingLevelOf } from './thinking.ts';

/**
 * What is saved for one conversation. A missing mode or level means that the user chose none, so
 * project, company or default decide. The marks are either true or missing, never false.
 */
interface RuntimeRecord {
  readonly mode?: ConversationMode;
  readonly thinking?: ThinkingLevel;
  /** The next turn carries the history that the desktop holds. */
  readonly prefillOnNextTurn?: true;
  /** The runtime service still has an older history. */
  readonly historyWritebackPending?: true;
}

/**
 * The fields that #clear may take away. Mode and level aren't among them: they are replaced by
 * another choice or go with the whole record.
 */
type HistoryFlag = 'prefillOnNextTurn' | 'historyWritebackPending';

export interface RuntimeStateNeeds {
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly log: Log;
  readonly company: Pick<CompanyRules, 'decisionOn'>;
  /** Of the folder that the conversation works in. */
  readonly projectSettings?: (conversationId: string) => ProjectSettings | undefined;
  /** When the conversation was begun; nothing for an unknown one. */
  readonly beganAt?: (conversationId: string) => number | undefined;
  readonly now?: () => number;
}

type ModeListener = (conversationId: string, mode: ConversationMode) => void;

/**
 * Keeps the user's choices and the history marks in one set of records, and works out what holds
 * anew at each question. Nothing derived is stored, so a changed company rule counts from the next
 * question on, without any choice being rewritten.
 */
export class RuntimeState {
  readonly #needs: RuntimeStateNeeds;
  readonly #records: ConversationRecords<RuntimeRecord>;
  /**
   * A set, so a function that is added twice is told once, and ending either registration ends
   * both.
   */
  readonly #modeListeners = new Set<ModeListener>();

  constructor(needs: RuntimeStateNeeds) {
    const { scope, log, now } = needs;
    this.#needs = needs;
    this.#records = new ConversationRecords({ scope, fileName: 'conversation-runtime.json', parse, log, now });
  }

  /** An empty id asks for the whole computer. Never fails. */
  getConversationModeState(
    conversationId: string,
    project = this.#projectSettings(conversationId),
  ): ConversationModeState {
    // Only a real conversation can have lost a choice. A choice that is in the records goes first,
    // so "unreadable" counts just where none is found, and one new choice lifts the strictest mode
    // for that conversation.
    const isUnreadable = isConversationId(conversationId) && this.#mayHaveLost(conversationId);
    return conversationModeState({
      conversationId,
      chosen: this.explicitConversationMode(conversationId) ?? (isUnreadable ? 'unreadable' : undefined),
      project,
      company: this.#needs.company.decisionOn('permissionMode'),
    });
  }

  /**
   * While the records can't be read, any conversation may have had a choice. After a loss it is
   * those begun up to that moment: with a loss at 5, one begun at 4 or 5 counts and one begun at 6
   * doesn't. An unknown beginning is taken as 0, so doubt leads to the stricter mode.
   */
  #mayHaveLost(conversationId: string): boolean {
    if (!this.#records.isReadable()) return true;
    const lostUntil = this.#records.lostUntil();
    return lostUntil !== undefined && (this.#needs.beganAt?.(conversationId) ?? 0) <= lostUntil;
  }

  /** The mode, if the user may choose it now. */
  validateConversationMode(wanted: unknown): ConversationMode {
    const mode = oneOf(ALL_CONVERSATION_MODES, wanted, 'INVALID_MODE');
    // The allowed modes depend on the company alone, so the empty id will do, and a conversation
    // whose choice can't be read doesn't narrow them.
    const { allowed, lockedBy: source } = this.getConversationModeState('');
    if (allowed.includes(mode)) return mode;
    throw modeRefusal(source);
  }

  /**
   * Compares with the mode that held, not with the one chosen before: choosing craft where craft
   * was the default tells nobody. The old mode must be read before the update, and listeners are
   * told after it, so that one who asks back gets the new mode. A refused mode throws before
   * anything changes.
   */
  setConversationMode(conversationId: string, wanted: unknown): ConversationModeState {
    const mode = this.validateConversationMode(wanted);
    const before = this.getConversationModeState(conversationId).mode;
    this.#update(conversationId, { mode });
    if (before !== mode) this.#tellMode(conversationId, mode);
    return this.getConversationModeState(conversationId);
  }

  /** Told when a choice changed what holds. Gives the function that ends it. */
  onConversationModeChange(listener: ModeListener): () => void {
    this.#modeListeners.add(listener);
    return () => void this.#modeListeners.delete(listener);
  }

  /**
   * The project's settings are read once and handed on, so that level and mode rest on the same
   * reading and the files aren't asked twice.
   */
  getThinkingState(conversationId: string, capabilities: ThinkingCapabilities): ConversationThinkingState {
    const project = this.#projectSettings(conversationId);
    return conversationThinkingState({
      conversationId,
      chosen: this.explicitThinkingLevel(conversationId),
      project,
      capabilities,
      mode: this.getConversationModeState(conversationId, project).mode,
    });
  }

  /** Any level may be chosen: another model may be able to do it. */
  setThinking(conversationId: string, level: unknown, capabilities: ThinkingCapabilities): ConversationThinkingState {
    // Checked only against the list of all levels. Fitting to the model happens in the answer,
    // while the record keeps the wish: "medium" on a model with low and high is saved as "medium"
    // and takes effect as "low".
    const thinking = oneOf(ALL_THINKING_LEVELS, level, 'INVALID_THINKING_LEVEL');
    this.#update(conversationId, { thinking });
    return this.getThinkingState(conversationId, capabilities);
  }

  explicitConversationMode(conversationId: string): ConversationMode | undefined {
    return this.#records.get(conversationId)?.mode;
  }

  explicitThinkingLevel(conversationId: string): ThinkingLevel | undefined {
    return this.#records.get(conversationId)?.thinking;
  }

  /** What the user or the project's files say, as far as they do. */
  wantedThinkingLevel(conversationId: string): ThinkingLevel | undefined {
    // The project's level is a plain string, so it goes through thinkingLevelOf, and an unknown
    // word counts as no wish.
    return (
      this.explicitThinkingLevel(conversationId) ?? thinkingLevelOf(this.#projectSettings(conversationId)?.thinking)
    );
  }

  /**
   * Marks several conversations in one update. It goes to the records directly, so unlike #update
   * it doesn't throw here for a bad id, and a failed save isn't reported to the user.
   */
  markPrefillOnNextTurn(...conversationIds: readonly string[]): void {
    this.#records.update(conversationIds, (before) => ({ ...before, prefillOnNextTurn: true }));
  }

  hasPrefillOnNextTurn(conversationId: string): boolean {
    return this.#records.get(conversationId)?.prefillOnNextTurn === true;
  }

  clearPrefillOnNextTurn(conversationId: string): void {
    this.#clear(conversationId, 'prefillOnNextTurn');
  }

  markHistoryWritebackPending(conversationId: string): void {
    this.#update(conversationId, { historyWritebackPending: true });
  }

  clearHistoryWritebackPending(conversationId: string): void {
    this.#clear(conversationId, 'historyWritebackPending');
  }

  listHistoryWritebackPending(): readonly string[] {
    return this.#records.idsWhere(({ historyWritebackPending }) => historyWritebackPending === true);
  }

  /** What the other conversation has already and this one lacks stays. */
  copyConversationRuntime(from: string, to: string): void {
    // Takes the history marks along with the choices. Where both conversations have a field, the
    // copied one wins; without a record to copy, the target stays as it is.
    const copied = this.#records.get(from);
    if (copied) this.#update(to, copied);
  }

  forgetConversationRuntime(conversationId: string): void {
    this.#records.forget(conversationId);
  }

  /** For the end of the application: what could not be saved is tried again. */
  save(): void {
    this.#records.save();
  }

  /**
   * All single changes except clearing come through here. The id is checked first, so a bad one
   * throws with nothing changed. The patch is laid over the old record, so setting a level keeps
   * the mode.
   */
  #update(conversationId: string, patch: RuntimeRecord): void {
    if (!isConversationId(conversationId)) throw new CodedError('INVALID_CONVERSATION', t('对话不存在或已删除'));
    const failure = this.#records.update(conversationId, (before) => ({ ...before, ...patch }));
    // The failure comes back as a value and the caller goes on, as the change holds in memory.
    // Only a choice of the user's is worth a warning; a mark that couldn't be saved passes
    // silently.
    if (failure && (patch.mode || patch.thinking)) warnOfUnsaved(conversationId, failure);
  }

  /**
   * Does nothing when the mark isn't set, which spares a write. An undefined mark counts as
   * missing everywhere, since readers ask for true and JSON leaves undefined out.
   */
  #clear(conversationId: string, flag: HistoryFlag): void {
    if (this.#records.get(conversationId)?.[flag]) {
      this.#records.update(conversationId, (before) => ({ ...before, [flag]: undefined }));
    }
  }

  /**
   * A reader that throws counts as a project without settings. The mode is asked for before each
   * change and must not fail because of a project's files.
   */
  #projectSettings(conversationId: string): ProjectSettings | undefined {
    try {
      return this.#needs.projectSettings?.(conversationId);
    } catch (error) {
      this.#needs.log.warn('conversations', `Project configuration not readable: ${messageOf(error)}`);
      return undefined;
    }
  }

  #tellMode(conversationId: string, mode: ConversationMode): void {
    // Goes through a copy, so a listener that adds or ends one during the round doesn't change who
    // is told in it. Each has its own try, so one failure doesn't keep the rest from hearing.
    for (const listener of [...this.#modeListeners]) {
      try {
        listener(conversationId, mode);
      } catch (error) {
        this.#needs.log.warn('conversations', `A listener for modes failed: ${messageOf(error)}`);
      }
    }
  }
}

/**
 * Tells the user that the choice holds for now but may be gone after a restart, with the reason in
 * words meant for users.
 */
function warnOfUnsaved(conversationId: string, failure: unknown): void {
  broadcast('CONVERSATION_WARNING', {
    conversationId,
    speakerName: t('系统'),
    code: 'CHOICE_UNSAVED',
    message: t('这个选择现在有效，但没能存到磁盘，重启后可能要重新选：{reason}', { reason: userFacingError(failure) }),
  });
}

/**
 * Rebuilds a record from loosely typed data, each field on its own, so one bad value doesn't cost
 * the others: a mode "bogus" beside a thinking level "low" leaves just the level. Spreading false
 * adds no key, so refused fields are missing and not undefined.
 */
function parse({ mode, thinking, prefillOnNextTurn, historyWritebackPending }: Loose): RuntimeRecord {
  return {
    ...(isConversationMode(mode) && { mode }),
    ...(thinkingLevelOf(thinking) && { thinking: thinkingLevelOf(thinking) }),
    ...(prefillOnNextTurn === true && { prefillOnNextTurn }),
    ...(historyWritebackPending === true && { historyWritebackPending }),
  };
}
