// The discussion of a group. A message of the user is answered by whoever it names, then by those whom the project manager
// calls on, one after the other, until there is nothing left to say or the user is asked. Somebody always answers, also when
// no model can decide who.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import { t } from '../../../../base/texts/translate.ts';
import { type PromptVerdict, SessionHookBlockedError } from '../../context/hooks.ts';
import { type Conversation, GENERAL_ASSISTANT, transcriptRefOf } from '../../conversation.ts';
import { BUILTIN_ROLES, type LoadedRole } from '../../roles/catalogue.ts';
import { colleagueNames } from '../../roles/departments.ts';
import { isPmRoleId, PM_ROLE_ID } from '../../roles/projectManager.ts';
import type { Utterance } from '../../transcripts/utterance.ts';
import { noteBlocked } from '../message/blockedMessage.ts';
import { isAgentReply, withoutBlockedTurns } from '../message/replay.ts';
import { heldBackMessages } from '../message/unreadAdditions.ts';
import { noReplyLine } from '../reply/cutOffLine.ts';
import type { RunningTurn } from '../runningTurns.ts';
import { runSingleTurn, type SingleTurnNeeds } from '../singleTurn.ts';
import { untilStopped } from '../untilStopped.ts';
import { asDiscussion, heardLines, memberMessage, toolCallsIn } from './discussion.ts';
import type { GroupSessionStore } from './memberSessions.ts';
import { calledMembers, findNamedMember, type NamedMember } from './mentions.ts';
import { nextSpeakerRequest, type PmDecision, parseDecision } from './nextSpeaker.ts';
import type { AskModel, ProjectManager } from './summaryCards.ts';

/** For one message of the user. */
const MAX_MEMBER_TURNS = 12;
/** That a member takes by itself, once it has what it lacked. */
const MAX_FOLLOW_UPS = 3;
const ALLOWED: PromptVerdict = { blocked: false, reason: '', additionalContext: '' };

/** Who leads the discussions. */
export interface GroupLead {
  readonly askModel: AskModel;
  readonly projectManager: Pick<ProjectManager, 'catchUpOnEnter' | 'eventTriggered' | 'finalSummary' | 'getPmName'>;
}

export interface GroupNeeds extends SingleTurnNeeds {
  readonly memberSessions: GroupSessionStore;
  /** Absent as long as no model can be asked. */
  readonly groupLead?: () => GroupLead | undefined;
  readonly log: Log;
}

interface Speaker {
  readonly roleId: string;
  readonly hint: string;
}

export class GroupTurns {
  readonly #needs: GroupNeeds;
  readonly #running = new Map<string, AbortController>();

  constructor(needs: GroupNeeds) {
    this.#needs = needs;
  }

  /**
   * `question` stands in the transcript. Gives the last member's turn, if anybody came to speak. The caller keeps the
   * conversation for all of them.
   */
  async discuss(conversation: Conversation, question: Utterance): Promise<RunningTurn | undefined> {
    const stopping = new AbortController();
    this.#running.set(conversation.id, stopping);
    try {
      await untilStopped({ stopping }, this.#needs.ensureRolesInstalled(conversation.members));
      return await new Discussion(this.#needs, conversation, question, stopping.signal).run();
    } finally {
      this.#running.delete(conversation.id);
      this.#needs.pushes.emitTyping(conversation.id, false, '');
    }
  }

  /** Nobody speaks any more after the one who does now. False when there was no discussion. */
  stop(conversationId: string): boolean {
    const running = this.#running.get(conversationId);
    running?.abort();
    return running !== undefined;
  }

  stopAll(): void {
    for (const id of this.#running.keys()) this.stop(id);
  }
}

class Discussion {
  readonly #needs: GroupNeeds;
  readonly #conversation: Conversation;
  readonly #question: Utterance;
  readonly #signal: AbortSignal;
  readonly #members: readonly (LoadedRole & NamedMember)[];
  readonly #transcriptRef: string;
  /** Since the user's message. */
  readonly #turns: RunningTurn[] = [];
  #followUps = 0;
  #verdict: PromptVerdict = ALLOWED;
  /** Nobody else is to answer, unless one of them calls others. */
  readonly #asked: readonly (LoadedRole & NamedMember)[];

  constructor(needs: GroupNeeds, conversation: Conversation, question: Utterance, signal: AbortSignal) {
    this.#needs = needs;
    this.#conversation = conversation;
    this.#question = question;
    this.#signal = signal;
    this.#transcriptRef = transcriptRefOf(conversation);
    const members = conversation.members.filter((id) => !isPmRoleId(id)).map((id) => this.#member(id));
    // For one that was deleted, the general assistant would speak.
    const present = members.filter(({ isHere }) => isHere);
    this.#members = present.length > 0 ? present : [this.#member(GENERAL_ASSISTANT)];
    const called = calledMembers(question.content, this.#members);
    this.#asked = called.length > 0 ? called : this.#members;
  }

  #member(id: string) {
    const role = this.#needs.resolveRoleById(id);
    const shipped = BUILTIN_ROLES.find((known) => known.id === id);
    const names = [...new Set([role.name, shipped?.name ?? role.name])];
    return { ...role, id, isHere: role.id === id, names, callNames: colleagueNames(shipped?.department ?? '') };
  }

  async run(): Promise<RunningTurn | undefined> {
    const verdict = await untilStopped({ stopping: { signal: this.#signal } }, this.#judge());
    if (!verdict) return this.#endUnanswered();
    if (verdict.blocked) {
      await noteBlocked(this.#needs, this.#conversation, verdict.reason);
      return undefined;
    }
    this.#verdict = verdict;
    let next = this.#isForManager() ? undefined : this.#firstSpeaker();
    for (;;) {
      const decision: PmDecision | undefined = next ? undefined : await this.#decide();
      const last = this.#turns.at(-1);
      if (!last && decision?.next === 'pm' && (await this.#answerWithCard(decision))) return undefined;
      const roleId = next?.roleId ?? decision?.roleId ?? (last ? undefined : this.#asked[0]?.id);
      if (!roleId || this.#signal.aborted) return last ? this.#end(last, decision) : this.#endUnanswered();
      // The user may have written while that was decided.
      if (last && decision && this.#isUserWaiting) return this.#end(last);
      const turn = await this.#speak({ roleId, hint: next?.hint ?? decision?.hint ?? '' });
      this.#turns.push(turn);
      if (this.#turns.length >= MAX_MEMBER_TURNS) return this.#end(turn, { next: 'pm', reason: '' });
      next = this.#followUpOf(turn);
      const isOver = this.#mustEnd(turn) || this.#asked.length === 1 || this.#isUserWaiting;
      if (!next && isOver) return this.#end(turn);
    }
  }

  /** By the user's own hooks, before any model reads the question. */
  async #judge(): Promise<PromptVerdict> {
    const { conversations, hooks, resolveConversationWorkingDirectory } = this.#needs;
    const conversationId = this.#conversation.id;
    const workingDirectory = await resolveConversationWorkingDirectory(conversationId);
    const hooked = { conversationId, sessionId: this.#transcriptRef, workingDirectory };
    const start = await hooks.ensureSessionStarted(hooked);
    if (!start.blocked) {
      const prompt = [this.#question.content, ...heldBackMessages(this.#before())].join('\n\n');
      return hooks.runPromptSubmitHook({ ...hooked, prompt });
    }
    await conversations.setStatus(conversationId, 'wait_user');
    throw new SessionHookBlockedError(start.reason);
  }

  /** What they have written meanwhile goes before the next member. */
  get #isUserWaiting(): boolean {
    return this.#needs.steering.hasQueuedSteers(this.#conversation.id);
  }

  /** One member's trouble keeps no other from speaking, unless nobody has answered yet or the next one has it too. */
  #mustEnd(turn: RunningTurn): boolean {
    const before = this.#turns.at(-2);
    if (hasFailed(turn)) return !before || hasFailed(before);
    return turn.state.flushed || turn.state.needsUser === true;
  }

  /** It is the project manager whom the user wants to hear. False when there is nothing to sum up, or no model for it. */
  async #answerWithCard(decision: PmDecision): Promise<boolean> {
    if (!this.#lines().some(isAgentReply)) return false;
    await this.#sumUp(decision);
    if (this.#signal.aborted || this.#lines().at(-1)?.kind !== 'pm-summary') return false;
    await this.#needs.conversations.setStatus(this.#conversation.id, 'cooling');
    return true;
  }

  /** Somebody stopped it before anybody could speak. */
  async #endUnanswered(): Promise<undefined> {
    this.#needs.transcripts.appendUtterance(this.#transcriptRef, noReplyLine(undefined, 'stop', { undelivered: true }));
    await this.#needs.conversations.setStatus(this.#conversation.id, 'cooling');
  }

  #isForManager(): boolean {
    const lead = this.#needs.groupLead?.();
    if (!lead) return false;
    const manager = { id: PM_ROLE_ID, names: [lead.projectManager.getPmName()] };
    return findNamedMember(this.#question.content, [manager, ...this.#members], { requireAt: true }) === manager;
  }

  /** The one whom the user names or answers; nobody has to decide in a group of one. */
  #firstSpeaker(): Speaker | undefined {
    const { status } = this.#conversation;
    const asked = status === 'wait_user' ? this.#before().findLast(isAgentReply)?.speakerId : undefined;
    const named = findNamedMember(this.#question.content, this.#members);
    const only = this.#members.length === 1 ? this.#members[0] : undefined;
    const member = named ?? this.#asked.find(({ id }) => id === asked) ?? only;
    return member && { roleId: member.id, hint: '' };
  }

  /** What was said before the question. */
  #before(): readonly Utterance[] {
    return this.#lines().filter(({ id }) => id !== this.#question.id);
  }

  async #speak({ roleId, hint }: Speaker): Promise<RunningTurn> {
    const { memberSessions } = this.#needs;
    const taskId = this.#conversation.taskId || this.#conversation.id;
    const { sessionId, lastReceivedId } = memberSessions.getOrCreate(taskId, roleId);
    const lines = this.#lines();
    const received = lastReceivedId === '' ? 0 : lines.findLastIndex(({ id }) => id === lastReceivedId) + 1;
    const question = this.#question;
    const fresh = lines.slice(received);
    const turn = await runSingleTurn(this.#needs, {
      conversation: this.#conversation,
      message: memberMessage({ roleId, fresh, question, hint }),
      seat: {
        ...{ roleId, sessionId },
        earlier: lines.slice(0, received),
        toolCalls: toolCallsIn(fresh),
        question: question.content,
        promptDraft: lines.findLast(({ meta }) => meta?.promptDraft)?.meta?.promptDraft,
        // What the hooks add is told once.
        verdict: this.#turns.length === 0 ? this.#verdict : ALLOWED,
        isFirst: this.#turns.length === 0,
      },
    });
    const { flushed, recorder } = turn.state;
    if (turn.error || recorder.failure) memberSessions.markFailure(taskId, roleId);
    // A member that was stopped is told again: what it had read by then, nobody knows.
    else if (!flushed) memberSessions.markReceived(taskId, roleId, turn.state.lineId);
    return turn;
  }

  /** The same member goes on, or hands over to a colleague. */
  #followUpOf(turn: RunningTurn): Speaker | undefined {
    if (hasFailed(turn) || turn.state.flushed || turn.state.needsUser) return undefined;
    const { roleId, state } = turn;
    const { autoContinue, text } = state;
    if (autoContinue && this.#followUps < MAX_FOLLOW_UPS) {
      this.#followUps += 1;
      return { roleId, hint: autoContinue };
    }
    const called = findNamedMember(text, this.#members, { excludeIds: [roleId], requireAt: true });
    return called && { roleId: called.id, hint: t('请基于以上内容继续讨论。') };
  }

  async #decide(): Promise<PmDecision> {
    const { groupLead, log, pushes, refuseHeldData } = this.#needs;
    const lead = groupLead?.();
    const spoken = new Set(this.#turns.map(({ roleId }) => roleId));
    const silent = this.#asked.find(({ id }) => !spoken.has(id));
    const everybodyOnce: PmDecision = silent
      ? { next: 'roleId', roleId: silent.id, hint: '', reason: '' }
      : { next: 'finish', reason: '' };
    if (!lead) return everybodyOnce;
    const name = lead.projectManager.getPmName();
    if (spoken.size === 0 && this.#isForManager()) return { next: 'pm', reason: '' };
    pushes.emitTyping(this.#conversation.id, true, name);
    const members = this.#asked.map(({ description, id, name: called }) => ({
      ...{ id, name: called, description },
      hasSpoken: spoken.has(id),
    }));
    try {
      const lines = heardLines(this.#lines());
      refuseHeldData?.(toolCallsIn(lines), undefined);
      const request = nextSpeakerRequest(name, { members, discussion: asDiscussion(lines) });
      return parseDecision(await lead.askModel({ ...request, signal: this.#signal }), { members });
    } catch (error) {
      if (!this.#signal.aborted) log.warn('conversation', '[group] 没能决定谁来发言', { error: messageOf(error) });
      return everybodyOnce;
    }
  }

  async #end(last: RunningTurn, decision?: PmDecision): Promise<RunningTurn> {
    const { conversations, notices } = this.#needs;
    const { id } = this.#conversation;
    const { state } = last;
    if (!this.#signal.aborted && !state.flushed) await this.#sumUp(decision);
    const waits = !this.#signal.aborted && (state.needsUser || decision?.next === 'wait_user');
    await conversations.setStatus(id, waits ? 'wait_user' : 'cooling');
    const reply = this.#lines().findLast((line) => line.id === state.lineId);
    const startedAt = this.#turns[0]?.startedAt ?? last.startedAt;
    const failed = state.recorder.failure !== undefined;
    if (reply && !state.flushed) await notices.replied(id, reply, { startedAt, failed });
    return last;
  }

  /** Never fails. */
  async #sumUp(decision: PmDecision | undefined): Promise<void> {
    const { groupLead, log, pushes } = this.#needs;
    const { id, taskId } = this.#conversation;
    const manager = groupLead?.()?.projectManager;
    const speakers = new Set(this.#turns.filter((turn) => !hasFailed(turn)).map(({ roleId }) => roleId));
    // Whoever has heard one voice needs no summary, unless they ask for it.
    if (!manager || !taskId || !decision || speakers.size === 1) return;
    pushes.emitTyping(id, true, manager.getPmName());
    try {
      const isOpen = decision.next === 'wait_user';
      await manager[isOpen ? 'eventTriggered' : 'finalSummary'](taskId, decision.reason, this.#signal);
    } catch (error) {
      log.warn('conversation', '[group] 没能总结讨论', { conversationId: id, error: messageOf(error) });
    }
  }

  /** Without what the user's own rules have kept back. */
  #lines(): readonly Utterance[] {
    return withoutBlockedTurns(this.#needs.transcripts.getNewest(this.#transcriptRef));
  }
}

const hasFailed = ({ error, state }: RunningTurn): boolean =>
  !state.flushed && (error !== undefined || state.recorder.failure !== undefined);
