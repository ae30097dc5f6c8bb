// One employee's turn, in a chat with it or as a member of a group. A failure before the message is on its way is the caller's to show; a later one stands
// in the transcript as the reply, behind whatever the agent had said by then. After a stop neither happens.

import { CodedError } from '../../../base/codedError.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import type { ReviewRequest } from '../../../core/engines/protocol/review.ts';
import type { SessionProvider } from '../../../core/engines/provider.ts';
import type { EngineSession, EngineSessionOptions } from '../../../core/engines/session.ts';
import { inputBudgetChars } from '../../../core/models/calls/tokenEstimate.ts';
import type { ResolvedBrain } from '../../../core/models/settings/brain.ts';
import type { ResolveBrainForRole } from '../../../core/models/settings/roleBrain.ts';
import { modelReady } from '../../../core/models/settings/startupKey.ts';
import { type ConversationHooks, type PromptVerdict, SessionHookBlockedError } from '../context/hooks.ts';
import type { ResolveConversationWorkingDirectory } from '../context/workingFolder.ts';
import { type Conversation, GENERAL_ASSISTANT, transcriptRefOf } from '../conversation.ts';
import type { ConversationStore } from '../conversationStore.ts';
import type { LoadedRole } from '../roles/catalogue.ts';
import { wrapRoleForGroupDiscussion, wrapRoleForSingleChat } from '../roles/rolePrompt.ts';
import { connectorToolsets } from '../settings/chosenConnectors.ts';
import type { TranscriptStore } from '../transcripts/transcriptStore.ts';
import { startsUserTurn, type ToolCallRecord, type Utterance } from '../transcripts/utterance.ts';
import type { WireAutonomousTurns } from './engineTurn.ts';
import { noteBlocked } from './message/blockedMessage.ts';
import { type ExpertNoteNeeds, expertTurnNote } from './message/changeNotes.ts';
import { takeCommandContext } from './message/commandContext.ts';
import { sendWithHistoryRetry } from './message/historyRetry.ts';
import { type LargeDocumentNeeds, readAttachedDocuments } from './message/largeDocuments.ts';
import { type MemoryDeletion, type MemoryDeletions, memoryDeletionNote } from './message/memoryDeletions.ts';
import { type MessageNeeds, OutgoingMessage } from './message/outgoingMessage.ts';
import { type TurnHintNeeds, turnHints } from './message/turnHints.ts';
import { heldBackMessages } from './message/unreadAdditions.ts';
import type { Permissions } from './questions/permissions.ts';
import type { LateQuestions } from './questions/questions.ts';
import type { ReplyWithSetUp, SetUp } from './questions/setUp.ts';
import { takeRuntimeEvent } from './reply/engineEvents.ts';
import { MODEL_TOOLS_UNSUPPORTED, type ModelTools } from './reply/modelTools.ts';
import { collectReply, type ReplyListeners, type ReplyNeeds } from './reply/reply.ts';
import { type ReplyLineNeeds, type TurnEnd, writeReplyLine } from './reply/replyLine.ts';
import { recordTokenUse } from './reply/tokenUse.ts';
import type { ToolReports } from './reply/toolReports.ts';
import type { UnfinishedReplies } from './reply/unfinishedReplies.ts';
import { newTurnState, type RunningTurn, type RunningTurns } from './runningTurns.ts';
import type { Steering } from './steering/steering.ts';
import { withConversationTurn } from './turnBounds.ts';
import { untilStopped } from './untilStopped.ts';
import type { ConversationEvents } from './windows/conversationEvents.ts';
import type { DesktopNotices } from './windows/desktopNotices.ts';
import type { StreamPushes } from './windows/streamPushes.ts';
import type { Timeline } from './windows/timeline.ts';
import type { ToolCallStream } from './windows/toolCallStream.ts';

/**
 * Extends the needs of its helpers because the same object is handed on whole to
 * `OutgoingMessage`, `collectReply`, `writeReplyLine` and the others.
 */
export interface SingleTurnNeeds
  extends MessageNeeds,
    ReplyNeeds,
    ReplyLineNeeds,
    ExpertNoteNeeds,
    TurnHintNeeds,
    Pick<LargeDocumentNeeds, 'documentReading'> {
  readonly turns: RunningTurns;
  readonly conversations: ConversationStore;
  readonly transcripts: TranscriptStore;
  readonly events: ConversationEvents;
  readonly notices: DesktopNotices;
  readonly timeline: Timeline;
  readonly pushes: StreamPushes;
  readonly toolCalls: ToolCallStream;
  readonly toolReports: ToolReports;
  readonly modelTools: ModelTools;
  readonly steering: Steering;
  readonly unfinishedReplies: Pick<UnfinishedReplies, 'follow'>;
  readonly permissions: Permissions;
  readonly questions: LateQuestions;
  readonly hooks: ConversationHooks;
  readonly setUp: SetUp;
  /**
   * Answers at once, if need be with a role whose id differs from the one asked for; `#converse`
   * takes that difference as the sign to fetch the real one.
   */
  readonly resolveRoleById: (roleId: string) => LoadedRole;
  /** Fetches employees that aren't on this device, where they can be had. */
  readonly ensureRolesInstalled: (roleIds: readonly string[]) => Promise<void>;
  /** What the user has made the application forget. */
  readonly memoryDeletions?: Pick<MemoryDeletions, 'readTombstones'>;
  /** When employees may make pictures, videos and speech, and with what. */
  readonly mediaGenRule?: () => string;
  readonly resolveBrainForRole: ResolveBrainForRole;
  /** Renews the key of a provider to whose gateway people sign in. Fails when there is none. */
  readonly readyForTurn?: (provider: string) => Promise<void>;
  /** The combination of models that the chat runs through, if any. */
  readonly resolveSessionMoa?: (conversationId: string) => Promise<NonNullable<EngineSessionOptions['moa']>>;
  /** Lets the agent forget first what the user took back. */
  readonly settleMemory?: (conversationId: string) => Promise<void>;
  /**
   * Undefined ends the turn with ENGINE_UNAVAILABLE before anything is sent.
   */
  readonly resolveSessionProvider: (roleId: string | undefined, brain: ResolvedBrain) => SessionProvider | undefined;
  readonly resolveConversationWorkingDirectory: ResolveConversationWorkingDirectory;
  readonly wireAutonomousTurns: WireAutonomousTurns;
}

/**
 * Without a `seat` this is a chat with one employee: the message is then also the question, and
 * the hooks judge it here.
 */
export interface SingleTurnRequest {
  readonly conversation: Conversation;
  /** As the model gets it. */
  readonly message: string;
  readonly review?: ReviewRequest;
  /** In a group. */
  readonly seat?: GroupSeat;
}

/** From where a member of a group speaks. */
export interface GroupSeat {
  readonly roleId: string;
  /** Its own session. */
  readonly sessionId: string;
  /** What that has got already. */
  readonly earlier: readonly Utterance[];
  /** From which the others know what the message tells. */
  readonly toolCalls: readonly ToolCallRecord[];
  /** What the user has said. */
  readonly question: string;
  /** What the group writes, as it stands now. */
  readonly promptDraft: string | undefined;
  /** Of the user's hooks on the question. */
  readonly verdict: PromptVerdict;
  /** Nobody has answered the user yet. */
  readonly isFirst: boolean;
}

/**
 * With the last user turn at index 4 this gives entries 0 to 3. With none, `findLastIndex` gives
 * -1, which `Math.max` turns into 0 for an empty result; a bare -1 would make `slice` keep all but
 * the last entry.
 */
const beforeLastMessage = (transcript: readonly Utterance[]): readonly Utterance[] =>
  transcript.slice(0, Math.max(transcript.findLastIndex(startsUserTurn), 0));

/** The turn as it ended; nothing of it runs any more. */
export async function runSingleTurn(needs: SingleTurnNeeds, request: SingleTurnRequest): Promise<RunningTurn> {
  const { conversation, seat } = request;
  // A group names the member through its seat; a single chat takes its first member, and one
  // without members goes to the general assistant.
  const roleId = seat?.roleId ?? conversation.members[0] ?? GENERAL_ASSISTANT;
  const role = needs.resolveRoleById(roleId);
  const turn: RunningTurn = {
    transcriptRef: transcriptRefOf(conversation),
    roleId,
    inGroup: seat && (conversation.purpose === 'prompt' ? 'workshop' : 'discussion'),
    speakerName: role.name,
    state: newTurnState(),
    startedAt: performance.now(),
  };
  await withConversationTurn(needs, conversation.id, turn.state, () =>
    new SingleTurn(needs, request, role, turn).run(),
  );
  return turn;
}

/**
 * Made for one turn and run once. `run` keeps the bounds: registering, the typing sign, the
 * closing line and the clean-up. `#converse` does the work between them and tells by its result
 * how far it came: undefined means there is no reply to write, a `TurnEnd` means the message was
 * handed over for sending, and a throw means that it failed before that.
 */
class SingleTurn {
  readonly #needs: SingleTurnNeeds;
  readonly #request: SingleTurnRequest;
  #role: LoadedRole;
  readonly #turn: RunningTurn;
  readonly #conversationId: string;

  constructor(needs: SingleTurnNeeds, request: SingleTurnRequest, role: LoadedRole, turn: RunningTurn) {
    this.#needs = needs;
    this.#request = request;
    this.#role = role;
    this.#turn = turn;
    this.#conversationId = request.conversation.id;
  }

  /**
   * An error that `#converse` returns goes into the transcript, while one that it throws goes on
   * to the caller, except after a stop or for a later group member.
   */
  async run(): Promise<void> {
    const { conversations, turns, pushes, unfinishedReplies } = this.#needs;
    const { state } = this.#turn;
    // Registered before the first wait, so that the conversation already counts as busy while the
    // engine is still being found.
    turns.user.set(this.#conversationId, this.#turn);
    const endCopy = unfinishedReplies.follow(this.#conversationId, this.#turn);
    pushes.emitTyping(this.#conversationId, true, this.#turn.speakerName);
    try {
      const end = await this.#converse();
      // Kept on the turn because this error isn't thrown; the caller would otherwise see a normal
      // end.
      if (end?.error) this.#turn.error = end.error;
      // Taken out before the line is written, so that the register no longer shows this turn by
      // then. The second `remove` in the finally block is for the paths that skip this one, and
      // does nothing here because the entry is gone.
      turns.remove(this.#conversationId, state);
      if (end && !state.flushed) await writeReplyLine(this.#needs, this.#conversationId, this.#turn, end);
      // Whoever stopped it has written the line.
      else if (end) this.#recordTokenUse();
    } catch (error) {
      // Whoever stopped the turn knows why there is no reply.
      if (state.flushed) return;
      // The user's message was answered already: only this member can't say anything to it.
      if (this.#request.seat?.isFirst === false) {
        // Only an `isFirst` that is exactly false leads here. A single chat has no seat, so its
        // undefined goes on to the throw below.
        await writeReplyLine(this.#needs, this.#conversationId, this.#turn, { reply: '', error });
        return;
      }
      // The conversation is set to wait for the user before the error goes up, as no reply line
      // will follow.
      await conversations.setStatus(this.#conversationId, 'wait_user');
      throw error;
    } finally {
      endCopy();
      turns.remove(this.#conversationId, state);
      // An engine's own turn may still stand in the register for this conversation; the typing
      // sign then stays on.
      if (!turns.of(this.#conversationId)) pushes.emitTyping(this.#conversationId, false, this.#turn.speakerName);
    }
  }

  /** Nothing when the message went nowhere. */
  async #converse(): Promise<TurnEnd | undefined> {
    if (this.#role.id !== this.#turn.roleId) await this.#fetchRole();
    const { hooks, resolveConversationWorkingDirectory, transcripts } = this.#needs;
    const { roleId, state, transcriptRef } = this.#turn;
    const conversationId = this.#conversationId;
    // Everything the session is created with is settled first: model, folder, forgotten memory and
    // combination of models. Creating it earlier would fix its options before they are known.
    const brain = await this.#findBrain();
    const workFolder = await resolveConversationWorkingDirectory(conversationId);
    await this.#needs.settleMemory?.(conversationId);
    const moa = await this.#needs.resolveSessionMoa?.(conversationId);
    // The three waits above don't end early on a stop, so it is looked for here, before a session
    // is created for nothing.
    if (state.flushed) return undefined;
    // A combination that is there but not enabled is passed as undefined, and the session then
    // runs on `brain` alone.
    const session = this.#openSession(brain, workFolder, moa?.enabled ? moa : undefined);

    const hooked = { conversationId, sessionId: session.sessionId, workingDirectory: workFolder };
    // Undefined here means that the turn was stopped meanwhile; the steps below then fall through
    // to the plain return.
    const start = await untilStopped(state, hooks.ensureSessionStarted(hooked));
    if (start?.blocked) throw new SessionHookBlockedError(start.reason);
    const { conversation, message, review, seat } = this.#request;
    const question = seat?.question ?? message;
    // Read only after memory was settled and the session hook has run. The current message is cut
    // off because it is sent on its own and would otherwise come twice.
    const before = beforeLastMessage(transcripts.getNewest(transcriptRef));
    // Hooks get only so much of a long text.
    const told = [question, ...heldBackMessages(before)].join('\n\n');
    // A group member takes over the verdict on the user's question, so the hook doesn't run again
    // for each speaker. As a function it starts nothing until `start` is known to be there.
    const judge = () => seat?.verdict ?? untilStopped(state, hooks.runPromptSubmitHook({ ...hooked, prompt: told }));
    const prompt = start && (await judge());
    if (!prompt || state.flushed) return undefined;
    if (prompt.blocked) {
      // Returning undefined keeps `run` from writing a reply line; the block reaches the caller
      // through `error` instead.
      this.#turn.error = await noteBlocked(this.#needs, conversation, prompt.reason);
      return undefined;
    }

    // Started but not awaited yet, so that the search for hints runs while the expert note and the
    // documents are prepared. The signal lets a stop reach it too.
    const looksForHints = turnHints(this.#needs, { conversation, message: question, signal: state.stopping.signal });
    const { note: expertNote, roleSig } = await expertTurnNote(this.#needs, conversation, roleId, this.#role);
    const dossier = await this.#readDocuments(brain, workFolder);
    const hints = await untilStopped(state, looksForHints);
    // Hints or documents can be undefined because of a stop, not because there are none. This
    // check keeps a half-prepared message from being sent.
    if (state.flushed) return undefined;

    // Set only for a session of this one engine without a combination of models; in other cases
    // the helpers get undefined and can't assume which model reads the text.
    const model = session.engineId === 'quorvane-agent' && !moa?.enabled ? brain : undefined;
    // Comes before the message is built and outside the inner try, so a throw here counts as a
    // failure before sending.
    if (seat) this.#needs.refuseHeldData?.(seat.toolCalls, model);
    // `using` disposes of it when `#converse` is left by any path. The returns below await their
    // work inside the block, so that happens only after the reply is complete. A group member is
    // given what its own session has had as `before`, not the shared transcript.
    using outgoing = new OutgoingMessage(this.#needs, session, {
      conversationId,
      roleId,
      message,
      review,
      before: seat?.earlier ?? before,
      // In a group, whoever speaks first reads it.
      commandContext: seat?.isFirst === false ? '' : takeCommandContext(before),
      dossier,
      hookBlock: prompt.additionalContext,
      hints,
      expertNote,
      question,
      memoryNote: memoryDeletionNote(this.#deletedSince(conversation)),
      model,
      inputBudget: inputBudgetChars(brain),
      workFolder,
    });
    const listeners = this.#listeners(outgoing, brain);
    // May run twice, so `hasHistory` is read anew at each sending: the retry can put earlier turns
    // in front that the first message didn't carry.
    const send = (text: string) => {
      state.hasHistory = outgoing.hasHistory;
      return collectReply(this.#needs, session, text, listeners);
    };
    try {
      // The callback supplies the text for a second try. Undefined after a stop means that there
      // is none.
      const reply = await sendWithHistoryRetry(session, send, outgoing.first(), () =>
        state.flushed ? undefined : outgoing.withHistory(),
      );
      // Reached only when the reply came through; after an error the message isn't marked as
      // arrived.
      outgoing.arrived();
      return { ...(await this.#setUp(reply)), roleSig };
    } catch (error) {
      // Returned, not thrown, so that `run` writes what was said so far together with the error.
      // If the agent got as far as "The file is" before failing, that text is the reply.
      return { reply: state.text, error };
    }
  }

  /**
   * Gives the reply back unchanged when the recorder holds a failure or a stop comes first.
   */
  async #setUp(reply: string): Promise<ReplyWithSetUp> {
    const { state } = this.#turn;
    if (state.recorder.failure) return { reply };
    const setUp = this.#needs.setUp.afterReply(this.#conversationId, reply, state.toolCalls);
    const end = (await untilStopped(state, setUp)) ?? { reply };
    // The recorder has noted the text as it streamed; it must learn of a changed ending, or its
    // record and the written reply would differ.
    if (end.reply !== reply) state.recorder.endWith(end.reply);
    return end;
  }

  /** A chat that began later never knew it. */
  #deletedSince({ createdAt }: Conversation): readonly MemoryDeletion[] {
    const deletions = this.#needs.memoryDeletions?.readTombstones() ?? [];
    // For a chat created at 1000 ms, a deletion at 999 is left out and one at 1000 counts. A date
    // that can't be parsed gives NaN, every comparison fails, and no deletion is noted.
    return deletions.filter(({ at }) => at >= Date.parse(createdAt));
  }

  /** Right after the start the key of the account's model may still be on its way. Other models don't wait for that. */
  async #findBrain(): Promise<ResolvedBrain> {
    const { readyForTurn, resolveBrainForRole } = this.#needs;
    const { roleId, state } = this.#turn;
    const brain = () => resolveBrainForRole(roleId);
    await untilStopped(state, modelReady(brain, readyForTurn));
    // Resolved a second time on purpose: what was resolved before the wait may lack the key that
    // has come since.
    return brain();
  }

  /** The general assistant stands in for an employee that isn't here yet. */
  async #fetchRole(): Promise<void> {
    const { ensureRolesInstalled, pushes, resolveRoleById } = this.#needs;
    const { roleId, speakerName, state } = this.#turn;
    await untilStopped(state, ensureRolesInstalled([roleId]));
    this.#role = resolveRoleById(roleId);
    if (this.#role.name === speakerName || state.flushed) return;
    this.#turn.speakerName = this.#role.name;
    pushes.emitTyping(this.#conversationId, true, this.#role.name);
  }

  /**
   * The signal is handed to the reading itself, while `untilStopped` lets the turn go on without
   * waiting for that to finish.
   */
  #readDocuments(brain: ResolvedBrain, workDir: string): Promise<string | undefined> {
    const { state } = this.#turn;
    const { message } = this.#request;
    const { signal } = state.stopping;
    const request = { conversationId: this.#conversationId, message, brain, workDir, signal };
    return untilStopped(state, readAttachedDocuments(this.#needs, request));
  }

  /**
   * Has no waits: between creating the session and registering it nothing else can run, so a
   * lookup by session id can't miss it once the engine is at work.
   */
  #openSession(brain: ResolvedBrain, workingDirectory: string, moa: EngineSessionOptions['moa']): EngineSession {
    const { mediaGenRule, resolveSessionProvider, turns, wireAutonomousTurns } = this.#needs;
    const { roleId, speakerName, transcriptRef } = this.#turn;
    const conversationId = this.#conversationId;
    const provider = resolveSessionProvider(roleId, brain);
    if (!provider) throw new CodedError('ENGINE_UNAVAILABLE', t('无可用 session provider（单聊）'));
    const { conversation, seat } = this.#request;
    const { connectorIds, kind, purpose } = conversation;
    const toolsets = connectorToolsets(connectorIds);
    const mediaRule = mediaGenRule?.();
    // A single chat uses its transcript reference as the session id, whereas a member brings its
    // own, which keeps the memories of a group's members apart. `interactive` is decided here,
    // once for the session, from whether a chat program's message is being answered.
    const session = provider.create({
      sessionId: seat?.sessionId ?? transcriptRef,
      conversationId,
      role: seat
        ? wrapRoleForGroupDiscussion(this.#role, purpose, seat.promptDraft, workingDirectory, mediaRule)
        : wrapRoleForSingleChat(this.#role, workingDirectory, {}, mediaRule),
      brain,
      workingDirectory,
      responseLocale: getLocale(),
      thinkingTask: 'single_chat',
      ...(moa && { moa }),
      ...(toolsets && { toolsets }),
      interactive: !turns.isImConversation(conversationId),
    });
    const { model } = brain;
    // From here on others who hold the turn can reach its engine, for instance `turnFacts` for the
    // turn id.
    Object.assign(this.#turn, { session, model });
    turns.rememberSession(session.sessionId, conversationId);
    // `speakerName` is read after `#fetchRole`, so turns that the engine starts later carry the
    // real employee's name.
    wireAutonomousTurns(session, { conversationId, roleId, speakerName, transcriptRef, model, kind });
    return session;
  }

  /** Nothing counts any more once the turn was stopped. */
  #listeners(outgoing: OutgoingMessage, brain: ResolvedBrain): ReplyListeners {
    const { events, modelTools, permissions, pushes, toolCalls, toolReports } = this.#needs;
    const { speakerName, state } = this.#turn;
    const { recorder } = state;
    const conversationId = this.#conversationId;
    // Looks at `flushed` at every call, not when the listener is made. If a stop comes after
    // "Hel", a late "lo" is dropped and `state.text` stays "Hel", the same text that whoever
    // stopped the turn could read.
    const whileRunning =
      <Told extends readonly unknown[]>(take: (...told: Told) => unknown) =>
      (...told: Told) => {
        if (!state.flushed) take(...told);
      };
    return {
      onDelta: whileRunning((text) => {
        // Added up here because `#converse` falls back on this text when the reply breaks off.
        state.text += text;
        pushes.emitStreamToken(conversationId, speakerName, text, recorder.onText(text));
      }),
      onToolStarted: whileRunning((use) => {
        recorder.onTool(use.toolUseId);
        // A call shows that this model can use tools; the warning MODEL_TOOLS_UNSUPPORTED below
        // notes the opposite.
        modelTools.noteCalled(brain);
        toolReports.onToolStarted(use);
      }),
      // What an agent has done counts, also after a stop.
      onToolExecuted: (execution) => toolReports.onToolExecuted(conversationId, execution),
      onToolUpdate: whileRunning((calls) => {
        // Replaces the list rather than adding to it, so `calls` has to hold all calls of the turn
        // so far.
        state.toolCalls = calls;
        toolCalls.pushToolCalls(conversationId, speakerName, calls, state, (id) => recorder.segmentOfTool(id));
      }),
      onPermissionRequest: whileRunning((request) =>
        permissions.emitPermissionRequest(conversationId, this.#turn, request),
      ),
      onProgress: whileRunning((seconds, toolName, queue) =>
        pushes.emitProgress(conversationId, speakerName, { seconds, toolName, ...queue }),
      ),
      onWarning: whileRunning((code, message) => {
        if (code === MODEL_TOOLS_UNSUPPORTED) modelTools.noteDeclined(brain);
        pushes.emitWarning(conversationId, speakerName, { code, message });
      }),
      onRuntimeEvent: whileRunning((event) => {
        takeRuntimeEvent(this.#needs, conversationId, state, event);
        // The user is warned only if the outgoing message also confirms that the missing history
        // matters; the event alone isn't enough.
        if (event.kind === 'history-restore-empty' && outgoing.noteNativeHistoryMissing()) this.#warnOfLostHistory();
      }),
      onSubagent: whileRunning((phase, payload) => events.emitSubagent(conversationId, phase, payload)),
      onOutcome: whileRunning((outcome) => recorder.onOutcome(outcome)),
      // Asked at the time of a resend, so a stop during the first try also prevents the second.
      canResend: () => !state.flushed,
      onResend: () => this.#recordTokenUse(),
    };
  }

  #recordTokenUse(): void {
    // The figures come from the session, which is why a stopped turn can still be counted although
    // no reply line is written for it here.
    recordTokenUse(this.#needs, this.#conversationId, this.#turn, this.#turn.session?.getCompletionStats());
  }

  #warnOfLostHistory(): void {
    this.#needs.pushes.emitWarning(this.#conversationId, this.#turn.speakerName, {
      code: 'history_restore_failed',
      message: t('智能体没能恢复这段对话的前文，这一轮回复可能没有参考前面的内容；发下一条消息时会自动补上前文。'),
    });
  }
}
