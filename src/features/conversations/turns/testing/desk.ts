// A conversation with everything around its turns except the turns themselves, on real files. An engine session does what
// the test says.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onRendererEvent } from '../../../../base/broadcast.ts';
import { silentLog } from '../../../../base/log/log.ts';
import type { Loose } from '../../../../base/loose.ts';
import { AccountScope } from '../../../../core/accounts/accountScope.ts';
import { noCompany } from '../../../../core/accounts/companyRules.ts';
import { ApprovalGate } from '../../../../core/approvals/gate/gate.ts';
import { type DecisionDetail, EngineSession, type SteerOutcome } from '../../../../core/engines/session.ts';
import type { SessionEvents } from '../../../../core/engines/sessionEvents.ts';
import { ConversationHooks } from '../../context/hooks.ts';
import type { Conversation } from '../../conversation.ts';
import { ConversationStore } from '../../conversationStore.ts';
import { TranscriptStore } from '../../transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../unreadBadge.ts';
import { FollowUps } from '../followUps.ts';
import type { SendOptions } from '../orchestrator.ts';
import { Permissions } from '../questions/permissions.ts';
import { LateQuestions } from '../questions/questions.ts';
import { SetUp } from '../questions/setUp.ts';
import { ExecutionAudit } from '../reply/executionAudit.ts';
import { ToolReports } from '../reply/toolReports.ts';
import { UnfinishedReplies } from '../reply/unfinishedReplies.ts';
import { newTurnState, type RunningTurn, RunningTurns } from '../runningTurns.ts';
import { Steering } from '../steering/steering.ts';
import { ConversationEvents } from '../windows/conversationEvents.ts';
import { DesktopNotices } from '../windows/desktopNotices.ts';
import { StreamPushes } from '../windows/streamPushes.ts';
import { Timeline } from '../windows/timeline.ts';
import { ToolCallStream } from '../windows/toolCallStream.ts';

/**
 * An engine session that starts nothing by itself. It records what it is told in plain fields for
 * the test to read, and its answers can be set from outside.
 */
export class TestSession extends EngineSession {
  readonly engineId = 'test';
  readonly steered: string[] = [];
  readonly decisions: { readonly approved: boolean; readonly detail: DecisionDetail | undefined }[] = [];
  /**
   * A count and not a flag, so that a test can tell one cancel from two.
   */
  cancelled = 0;
  /** Texts that it would give back. */
  readonly unread = new Set<string>();
  /**
   * A test may put its own function here, also one that returns a promise, to hold a steer open
   * while something else happens.
   */
  answerSteer: (text: string) => SteerOutcome | Promise<SteerOutcome> = () => 'delivered';

  constructor() {
    super('session', silentLog);
  }

  /**
   * Settles at once and emits nothing; a turn on the desk exists because beginTurn registered it,
   * not because a message was sent.
   */
  async sendMessage(): Promise<void> {}
  close(): void {}
  cancel(): void {
    this.cancelled += 1;
  }

  override async steer(text: string): Promise<SteerOutcome> {
    // Recorded before the answer is asked for, so a test can see the text while the answer is
    // still pending.
    this.steered.push(text);
    return this.answerSteer(text);
  }

  override async unsteer(text: string): Promise<boolean> {
    // The text stays in the set, so asking twice for the same one gives true twice.
    return this.unread.has(text);
  }

  /**
   * Says that the decision was taken, whatever the request id, and keeps it for the test.
   */
  override respondToPermission(_requestId: string, approved: boolean, detail?: DecisionDetail): boolean {
    this.decisions.push({ approved, detail });
    return true;
  }

  override async respondClarify(_requestId: string, answer?: string): Promise<boolean> {
    // The answer "lost" plays the case in which the engine did not take it. No answer at all still
    // counts as taken.
    return answer !== 'lost';
  }

  /** An event of a turn that the agent started by itself. */
  tell<Event extends keyof SessionEvents>(turnId: string, event: Event, payload: SessionEvents[Event]): void {
    // turnId and autonomous come after the payload and so win over fields of the same name in it.
    // The cast is there because TypeScript cannot match the spread of a generic payload to the
    // event's own type.
    this.emit(event, { ...payload, turnId, autonomous: true } as never);
  }
}

/**
 * Builds the parts in the order in which they need each other, then creates one conversation in
 * them. What comes back holds the very objects that the parts share, so a change made by a test is
 * seen by all of them.
 */
export async function openDesk() {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'turns-')));
  const log = silentLog;
  const transcripts = new TranscriptStore({ scope, log });
  const badge = new UnreadBadge(() => {});
  const conversations = new ConversationStore({ scope, transcripts, badge, log });
  const turns = new RunningTurns();
  const events = new ConversationEvents();
  const toolCalls = new ToolCallStream();
  const pushes = new StreamPushes({ turns, toolCalls });
  const gate = new ApprovalGate();
  const hooks = new ConversationHooks(log);
  // Asked again at each check, so turns that begin after this line count too.
  const followUps = new FollowUps((id) => turns.isBusy(id));
  const notices = new DesktopNotices({ conversations, turns });
  // One set of instances for everything below. If steering and permissions had separate running
  // turns, a turn begun by the test would be unknown to one of them.
  const base = { notices, turns, events, toolCalls, pushes, gate, hooks, followUps, conversations, transcripts, log };
  const timeline = new Timeline(base);
  const sent: { readonly text: string; readonly options: SendOptions }[] = [];
  // Does nothing until nextSend puts its resolver here.
  let heardSend = () => {};
  const steering = new Steering({
    ...base,
    // Nothing goes to an engine. The message is listed before the waiting test is woken, so after
    // nextSend it is already in sent.
    send: (_id, text, options) => {
      sent.push({ text, options });
      heardSend();
    },
  });
  const permissions = new Permissions({
    ...base,
    timeline,
    // Looks for the turn when the decision comes, not when it was asked for; false if no turn or
    // no session is left by then.
    respondPermission: async (id, requestId, approved, detail) =>
      turns.of(id)?.session?.respondToPermission(requestId, approved, detail) ?? false,
  });
  const questions = new LateQuestions({ ...base, timeline, steering });

  const created = await conversations.create({ kind: 'single', members: ['writer'] });
  const { id } = created;
  // The session reference equals the id, which lets the transcript be read by id, and each desk
  // starts out as cooling.
  await conversations.upsert({ ...created, sessionRef: id, status: 'cooling' });

  const pushed: { readonly channel: string; readonly payload: Loose }[] = [];
  // Listens only from here on, so pushes made while the conversation was set up are not in the
  // list.
  onRendererEvent((channel, payload) => pushed.push({ channel, payload: payload as Loose }));

  return {
    ...base,
    timeline,
    toolReports: new ToolReports({ executionAudit: new ExecutionAudit({ company: noCompany }), timeline }),
    steering,
    unfinishedReplies: new UnfinishedReplies({ ...base, steering }),
    permissions,
    questions,
    setUp: new SetUp({ ...base, timeline, permissions, goOn: () => {} }),
    runtime: {},
    id,
    sent,
    /** Settles with the next message that is sent. */
    nextSend: () =>
      new Promise<void>((resolve) => {
        // There is one place for a waiter: ask before the step that sends, and not again until it
        // has settled, or the earlier promise is left without its resolver.
        heardSend = resolve;
      }),
    /** A turn of the user, or one that the engine started. */
    beginTurn(autonomous = false): RunningTurn & { readonly session: TestSession } {
      // A new session for each turn, so counts and recorded steers belong to that turn alone.
      const session = new TestSession();
      const state = newTurnState(autonomous);
      const turn = { session, transcriptRef: id, roleId: 'writer', speakerName: 'Writer', state, startedAt: 0 };
      // The two kinds are kept apart, so a conversation can have one of each at a time. A second
      // turn of the same kind takes the place of the first.
      (autonomous ? turns.autonomous : turns.user).set(id, turn);
      return turn;
    },
    /** "who: what" for each line, timeline entries by their kind. */
    lines: () =>
      transcripts
        .getTranscript(id)
        .map(({ speakerId, content, meta }) => `${meta?.timeline?.kind ?? speakerId}: ${content}`),
    status: async () => (await conversations.get(id))?.status as Conversation['status'],
    // Payloads in the order in which they arrived, so the first element is the earliest push on
    // that channel.
    pushesOn: (channel: string) => pushed.filter((push) => push.channel === channel).map(({ payload }) => payload),
  };
}
