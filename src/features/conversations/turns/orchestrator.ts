// Every turn of every conversation runs through here. A message that was sent is answered, fails where people see it with
// its text kept, or is stopped by the user; it is never lost and never runs twice.

import { CodedError } from '../../../base/codedError.ts';
import { present } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SteerAnswer } from '../../../bridge/requests/conversations.ts';
import type { ApprovalGate } from '../../../core/approvals/gate/gate.ts';
import type { ReviewRequest } from '../../../core/engines/protocol/review.ts';
import type { DecisionDetail, EngineSession } from '../../../core/engines/session.ts';
import type { ControlEndpoint } from '../../../core/engines/worker/controls.ts';
import { type Conversation, GENERAL_ASSISTANT, transcriptRefOf } from '../conversation.ts';
import { type AgentProcessNeeds, AgentProcessService } from './background/agentProcesses.ts';
import { BackgroundReports } from './background/backgroundReports.ts';
import { type ChatTaskNeeds, ChatTasks } from './chatTasks.ts';
import { autonomousTurns } from './engineTurn.ts';
import { afterSingleTurn, FollowUps } from './followUps.ts';
import { type GroupNeeds, GroupTurns } from './group/groupTurns.ts';
import { matchPendingQuestionReply, type OpenQuestion } from './group/questionReply.ts';
import { MissingHistories } from './message/historyRetry.ts';
import { modelFacingContent } from './message/replay.ts';
import { Answers } from './questions/answers.ts';
import { detailForAgent, Permissions } from './questions/permissions.ts';
import { LateQuestions } from './questions/questions.ts';
import { SetUp, type SetUpNeeds } from './questions/setUp.ts';
import { ExecutionAudit, type ExecutionAuditNeeds } from './reply/executionAudit.ts';
import { ModelTools } from './reply/modelTools.ts';
import type { TokenUseNeeds } from './reply/tokenUse.ts';
import { type ToolReportNeeds, ToolReports } from './reply/toolReports.ts';
import { UnfinishedReplies } from './reply/unfinishedReplies.ts';
import { RestartedTurns } from './resume.ts';
import { type RunningTurn, RunningTurns } from './runningTurns.ts';
import { reportSendFailure } from './sendFailure.ts';
import { findConversationIdBySession } from './sessionOwner.ts';
import { runSingleTurn, type SingleTurnNeeds } from './singleTurn.ts';
import { Steering, type SteerOptions } from './steering/steering.ts';
import { type StopNeeds, type StopOptions, saveRunningReplies, stopConversation } from './stop.ts';
import { ConversationEvents } from './windows/conversationEvents.ts';
import { DesktopNotices, type NotificationCenter } from './windows/desktopNotices.ts';
import { StreamPushes } from './windows/streamPushes.ts';
import { Timeline } from './windows/timeline.ts';
import { ToolCallStream } from './windows/toolCallStream.ts';

export interface SendOptions {
  /** The turn reviews code. */
  readonly review?: ReviewRequest;
  /** What only the model gets to read beside the text. */
  readonly modelContext?: string;
  /** The page's id of the message, or of each that it holds: the same one is never sent twice. */
  readonly requestId?: string | readonly string[];
  /** Lines that the user wrote during the last turn and that are now sent as this message. */
  readonly replaces?: readonly string[];
  /** Stops the turn. */
  readonly signal?: AbortSignal;
}

export type { SteerAnswer };

export interface StopResult {
  readonly stoppedTurn: boolean;
  readonly stoppedWorkflowRun: string | null;
}

export interface ConversationOrchestrator {
  /** Settles when the turn and its reply are in the transcript. Rejects when the message could not be sent at all. */
  sendUserMessage(conversationId: string, content: string, options?: SendOptions): Promise<void>;
  /** Adds to the running turn, or sends the text after it. */
  steer(conversationId: string, text: string, options?: SteerOptions): Promise<SteerAnswer>;
  stop(conversationId: string, options?: StopOptions): Promise<StopResult>;
  isBusy(conversationId: string): Promise<boolean>;
  /** Whether a message would find an engine. */
  isReady(): boolean;
  /** Fetches employees that aren't on this device, where they can be had. Never fails. */
  ensureRolesInstalled(roleIds: readonly string[]): Promise<void>;
  /** False when no turn waits for this answer any more. */
  respondPermission(
    conversationId: string,
    requestId: string,
    approved: boolean,
    detail?: DecisionDetail,
  ): Promise<boolean>;
  /** Of the running turn, the user's or the engine's own. */
  sessionForRequests(conversationId: string): EngineSession | undefined;
}

/** What the turns are given; the rest they make for themselves. */
type TurnSurroundings = Pick<
  SingleTurnNeeds,
  | 'conversations'
  | 'transcripts'
  | 'comingTurns'
  | 'runtimeState'
  | 'outputCaps'
  | 'hooks'
  | 'askTurnHints'
  | 'resolveRoleById'
  | 'ensureRolesInstalled'
  | 'mediaGenRule'
  | 'memoryDeletions'
  | 'resolveBrainForRole'
  | 'readyForTurn'
  | 'resolveSessionMoa'
  | 'settleMemory'
  | 'resolveSessionProvider'
  | 'resolveConversationWorkingDirectory'
  | 'documentReading'
  | 'refuseHeldData'
  | 'log'
>;

type ToolFollowers = Pick<ToolReportNeeds, 'recordSkillToolUse' | 'noteAgentModelEdit'> & ExecutionAuditNeeds;

export interface OrchestratorNeeds
  extends TurnSurroundings,
    ToolFollowers,
    TokenUseNeeds,
    ChatTaskNeeds,
    Pick<SetUpNeeds, 'connectorSetup' | 'skillSetup'>,
    Pick<StopNeeds, 'stopBrowsing' | 'cancelTaskRun'>,
    Pick<GroupNeeds, 'groupLead' | 'memberSessions'>,
    Partial<Pick<AgentProcessNeeds, 'agentHome' | 'otherHomes'>> {
  readonly notificationCenter?: NotificationCenter;
  /** What somebody says in a task's chat. False when no run of the task has a use for it. */
  readonly hearInTaskChat?: (taskId: string, words: string) => Promise<boolean>;
  readonly gate: ApprovalGate;
  readonly runtime: ControlEndpoint;
}

export function conversationOrchestrator(needs: OrchestratorNeeds) {
  const { conversations, transcripts, hooks, resolveBrainForRole, resolveSessionProvider } = needs;
  const turns = new RunningTurns();
  const events = new ConversationEvents();
  const toolCalls = new ToolCallStream();
  const missingHistories = new MissingHistories();
  const followUps = new FollowUps((conversationId) => turns.isBusy(conversationId));
  const pushes = new StreamPushes({ turns, toolCalls });
  const notices = new DesktopNotices({ ...needs, turns });
  const base = { ...needs, notices, turns, events, toolCalls, missingHistories, followUps, pushes };
  const timeline = new Timeline(base);
  const steering = new Steering({ ...base, send: sendByItself });
  const questions = new LateQuestions({ ...base, timeline, steering });
  const permissions = new Permissions({ ...base, timeline, respondPermission });
  const setUp = new SetUp({ ...base, timeline, permissions, goOn });
  const executionAudit = new ExecutionAudit(needs);
  const toolReports = new ToolReports({ ...needs, executionAudit, timeline });
  const modelTools = new ModelTools();
  const unfinishedReplies = new UnfinishedReplies({ ...needs, steering });
  const around = {
    ...base,
    timeline,
    steering,
    questions,
    permissions,
    setUp,
    executionAudit,
    toolReports,
    modelTools,
    unfinishedReplies,
  };
  const turnNeeds: SingleTurnNeeds = { ...around, wireAutonomousTurns: autonomousTurns(around) };
  const answers = new Answers(around);
  const groupTurns = new GroupTurns({ ...around, ...turnNeeds });
  const chatTasks = new ChatTasks(needs);
  const restartedTurns = new RestartedTurns({ ...around, chatTasks, runTurn });
  const agentProcesses = new AgentProcessService({
    agentHome: () => needs.agentHome?.(),
    otherHomes: () => needs.otherHomes?.() ?? [],
    conversationOf: (sessionId) => findConversationIdBySession(around, sessionId),
  });
  const backgroundReports = new BackgroundReports({ ...around, agentProcesses, send: sendByItself });

  async function sendUserMessage(conversationId: string, content: string, options: SendOptions = {}): Promise<void> {
    options.signal?.throwIfAborted();
    // What was written earlier and still waits goes first; it is such a message that replaces lines.
    const hasToWait = turns.isBusy(conversationId) || (!options.replaces && steering.hasQueuedSteers(conversationId));
    const release = hasToWait ? undefined : turns.claim(conversationId);
    if (release) await runClaimed(conversationId, release, () => answer(conversationId, content, options));
    else await addToTurn(conversationId, content, options);
  }

  /** The conversation is free again when the turn has done its last step. */
  async function runClaimed(conversationId: string, release: () => void, run: () => Promise<RunningTurn | undefined>) {
    let turn: RunningTurn | undefined;
    try {
      turn = await run();
    } finally {
      release();
      steering.scheduleSteerFlush(conversationId);
    }
    if (!turn) return;
    const { autoContinue, flushed } = turn.state;
    if (!flushed) {
      const startedAt = Date.now() - (performance.now() - turn.startedAt);
      void backgroundReports.watchAfterTurn(conversationId, startedAt);
    }
    if (autoContinue && !flushed) void goOn(conversationId, autoContinue);
    else void afterSingleTurn({ ...turnNeeds, sendUserMessage }, conversationId, turn);
  }

  async function runTurn(conversation: Conversation, message: string): Promise<void> {
    const release = turns.claim(conversation.id);
    if (!release) throw new CodedError('TURN_RUNNING', t('上一条消息还在处理，请等它结束后再发'));
    const turn = runSingleTurn(turnNeeds, { conversation, message });
    chatTasks.followAgain(conversation.id, turn);
    await runClaimed(conversation.id, release, () => turn);
  }

  /** Nothing when a run of the task has taken the words, or a group has discussed them. */
  async function answer(
    conversationId: string,
    content: string,
    options: SendOptions,
  ): Promise<RunningTurn | undefined> {
    const { review, replaces = [], signal, ...meta } = options;
    const conversation = await conversations.get(conversationId);
    if (!conversation) throw new CodedError('CONVERSATION_NOT_FOUND', t('对话不存在'));
    const isGroup = conversation.kind === 'task';
    if (isGroup && (await needs.hearInTaskChat?.(conversation.taskId ?? '', content))) {
      // No turn comes that would end the page's wait.
      pushes.emitTyping(conversationId, false, '');
      return undefined;
    }
    restartedTurns.forget(conversationId);
    const transcriptRef = transcriptRefOf(conversation);
    await unfinishedReplies.recover(transcriptRef);
    const { utterance } = transcripts.appendUtterance(transcriptRef, {
      speakerId: 'user',
      speakerName: t('我'),
      content,
      kind: 'trigger',
      meta,
    });
    if (replaces.length > 0) transcripts.deleteUtterances(transcriptRef, replaces);
    await conversations.appendMessage(conversationId, content, false);
    await conversations.setStatus(conversationId, 'active');

    const stopTurn = () => void stop(conversationId, { keepWorkflowRun: true });
    signal?.addEventListener('abort', stopTurn);
    try {
      const turn = isGroup
        ? groupTurns.discuss(conversation, utterance)
        : runSingleTurn(turnNeeds, { conversation, message: modelFacingContent(utterance), review });
      chatTasks.follow(conversation, options.requestId, turn);
      // Until now there was nothing to stop.
      if (signal?.aborted) stopTurn();
      const ended = await turn;
      return isGroup ? undefined : ended;
    } finally {
      signal?.removeEventListener('abort', stopTurn);
    }
  }

  async function addToTurn(conversationId: string, content: string, options: SendOptions): Promise<void> {
    const { signal, requestId, modelContext, review } = options;
    const meta = present({ requestId, modelContext });
    const { accepted, reason } = await steer(conversationId, content, { signal, meta, review });
    if (!accepted) throw new CodedError('STEER_REFUSED', reason ?? t('发送失败，请稍后再试'));
  }

  /** For messages that no command waits for. */
  async function sendByItself(conversationId: string, content: string, options: SendOptions = {}): Promise<void> {
    const sentAt = Date.now();
    await sendUserMessage(conversationId, content, options).catch((error) =>
      reportSendFailure(around, { conversationId, content, sentAt }, error),
    );
  }

  function goOn(conversationId: string, reason: string): Promise<void> {
    return sendByItself(conversationId, t('继续'), { modelContext: reason });
  }

  async function respondPermission(
    conversationId: string,
    requestId: string,
    approved: boolean,
    detail?: DecisionDetail,
  ): Promise<boolean> {
    const running = [turns.user.get(conversationId), turns.autonomous.get(conversationId)];
    const asking = running.find((turn) => turn?.state.pendingApprovals.has(requestId));
    return asking?.session?.respondToPermission(requestId, approved, detail && detailForAgent(detail)) ?? false;
  }

  function steer(conversationId: string, text: string, options?: SteerOptions): Promise<SteerAnswer> {
    const turn = turns.of(conversationId);
    const asked = [...(turn?.state.pendingQuestions ?? [])]
      .filter(([id]) => turn?.state.recorder.openRequests.has(id))
      .map(([id, question]) => ({ ...question, id }));
    const addToIt = () => steering.steer(conversationId, text, options);
    if (!turn || asked.length === 0) return addToIt();
    return answerQuestion(conversationId, turn, asked, text).then((isAnswer) =>
      isAnswer ? { accepted: true } : addToIt(),
    );
  }

  /** Whoever is asked something in the middle of a turn may answer in the message box. False when it's no answer. */
  async function answerQuestion(
    conversationId: string,
    { transcriptRef }: RunningTurn,
    asked: readonly OpenQuestion[],
    content: string,
  ): Promise<boolean> {
    const requestId = await matchPendingQuestionReply(needs.groupLead?.()?.askModel, asked, content);
    if (!requestId || !(await answers.respondClarify(conversationId, requestId, content)).ok) return false;
    const line = { speakerId: 'user', speakerName: t('我'), content, kind: 'interjection' } as const;
    transcripts.appendUtterance(transcriptRef, { ...line, meta: { steer: true } });
    await conversations.appendMessage(conversationId, content, false);
    return true;
  }

  async function stop(conversationId: string, options?: StopOptions): Promise<StopResult> {
    restartedTurns.forget(conversationId);
    const wasDiscussing = groupTurns.stop(conversationId);
    const result = await stopConversation(around, conversationId, options);
    return { ...result, stoppedTurn: result.stoppedTurn || wasDiscussing };
  }

  const orchestrator: ConversationOrchestrator = {
    sendUserMessage,
    steer,
    stop,
    isBusy: async (conversationId) => turns.isBusy(conversationId),
    isReady: () => resolveSessionProvider(GENERAL_ASSISTANT, resolveBrainForRole(GENERAL_ASSISTANT)) !== undefined,
    ensureRolesInstalled: needs.ensureRolesInstalled,
    respondPermission,
    sessionForRequests: (conversationId) => turns.of(conversationId)?.session,
  };
  return {
    ...around,
    orchestrator,
    answers,
    restartedTurns,
    agentProcesses,
    backgroundReports,
    /** For the end of the application and of the account's time in it. The replies are kept when the call returns. */
    saveRunningReplies() {
      groupTurns.stopAll();
      return saveRunningReplies(around);
    },
    /** For a conversation that is gone. */
    forgetConversation(conversationId: string): void {
      steering.drop(conversationId);
      followUps.cancel(conversationId);
      setUp.forget(conversationId);
      restartedTurns.forget(conversationId);
      backgroundReports.forget(conversationId);
      toolCalls.clearToolOutput(conversationId);
      turns.forgetSessionsOf(conversationId);
      hooks.endConversationSession({ conversationId });
      void notices.forget(conversationId);
    },
  };
}
