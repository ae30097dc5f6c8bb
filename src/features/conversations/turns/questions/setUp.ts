// What an employee lacks for what it was asked: a connector, a skill, or something that a skill depends on. People get a card
// for it under the reply. Once it is there the employee goes on by itself, a few times in a row at most.

import { messageOf } from '../../../../base/errors/messageOf.ts';
import type { Log } from '../../../../base/log/log.ts';
import type { Loose } from '../../../../base/loose.ts';
import { t } from '../../../../base/texts/translate.ts';
import type { ElicitationRequest } from '../../../../core/engines/protocol/questions.ts';
import type { ElicitationAction } from '../../../../core/engines/session.ts';
import type { ConversationStore } from '../../conversationStore.ts';
import { stripConnectorRequestMarkers, stripSkillRequestMarkers } from '../../replies/markers.ts';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import type { FollowUps } from '../followUps.ts';
import type { RunningTurns } from '../runningTurns.ts';
import type { ConversationEvents } from '../windows/conversationEvents.ts';
import type { DesktopNotices } from '../windows/desktopNotices.ts';
import type { Timeline } from '../windows/timeline.ts';
import type { Permissions } from './permissions.ts';
import type { AnswerResult } from './questions.ts';

/**
 * Bounds the loop of an employee whose every reply asks for something that is set up without a
 * person.
 */
const MAX_CONTINUATIONS = 3;

/**
 * What both setups are given. The callbacks are bound to one conversation, so a setup needs to
 * know nothing of windows, notices or the timeline.
 */
interface SetupRequest {
  readonly conversationId: string;
  /**
   * The text as the agent gave it, with the request markers still in it.
   */
  readonly reply: string;
  /** Somebody is there to answer a card. */
  readonly interactive: boolean;
  readonly emitElicitation: (card: ElicitationRequest) => void;
  readonly emitSettled: (requestId: string) => void;
  readonly writeNotice: (text: string) => void;
}

/**
 * Lets afterReply look further: after the connector comes the skill, and after the skill the count
 * is cleared.
 */
type Nothing = { readonly kind: 'none' };
/**
 * For a reply that gets no card: the message is put under the text instead.
 */
type Hint = { readonly kind: 'unattended-hint'; readonly message: string };

export interface CardAnswer extends AnswerResult {
  /** The card stays, for another try. */
  readonly retryable?: boolean;
}

/** Nothing when the card is somebody else's. */
type AnswerCard = (
  conversationId: string,
  requestId: string,
  action: ElicitationAction,
  content?: Loose,
) => Promise<CardAnswer | null>;

/**
 * onCompleted may be called long after the promise has resolved, when somebody has dealt with the
 * card. The promise itself only tells what to do with the reply at hand.
 */
export interface ConnectorSetup {
  processChatConnectorRequests(
    request: SetupRequest & { readonly onCompleted: (connectorId: string, connectorName: string) => void },
  ): Promise<
    | Nothing
    | Hint
    | { readonly kind: 'elicitation-sent' }
    | { readonly kind: 'auto-enabled'; readonly connectorName: string }
  >;
  /** The reply with a card in the place of each request. */
  resolveReplyConnectorCards(reply: string): { readonly text: string };
  /**
   * Null passes the answer on to the skill setup. Any other result ends the search, even one that
   * isn't ok.
   */
  readonly handlePendingMcpElicitation: AnswerCard;
  clearConversationMcpState(conversationId: string): void;
}

interface InstalledSkill {
  readonly skillId: string;
  readonly skillName: string;
  readonly skillPath?: string;
}

/**
 * Either the skill itself or something it depends on has become ready; the kind decides what the
 * agent is told.
 */
export type SkillSetupDone =
  | ({ readonly kind: 'installed' } & InstalledSkill)
  | { readonly kind: 'dep-ready'; readonly label: string };

export interface SkillSetup {
  processChatSkillSetup(
    request: SetupRequest & {
      /**
       * These make the setup run even for a reply without a marker.
       */
      readonly toolCalls: readonly ToolCallRecord[];
      readonly failed: boolean;
      readonly onCompleted: (done: SkillSetupDone) => void;
    },
  ): Promise<
    | Nothing
    | Hint
    | { readonly kind: 'elicitation-sent'; readonly mode: string; readonly label: string }
    | ({ readonly kind: 'auto-ready' } & InstalledSkill)
  >;
  readonly handlePendingSkillElicitation: AnswerCard;
}

/**
 * Both setups are optional. Without them a reply passes through unchanged and no card is
 * recognised.
 */
export interface SetUpNeeds {
  readonly connectorSetup?: ConnectorSetup;
  readonly skillSetup?: SkillSetup;
  readonly conversations: Pick<ConversationStore, 'get' | 'setStatus'>;
  readonly turns: Pick<RunningTurns, 'isBusy' | 'isImConversation'>;
  readonly events: Pick<ConversationEvents, 'emitConversationRuntimeEvent'>;
  readonly permissions: Pick<Permissions, 'markRequestAnswered'>;
  readonly notices: Pick<DesktopNotices, 'questionAsked'>;
  readonly timeline: Pick<Timeline, 'writeTimelineEntry'>;
  readonly followUps: Pick<FollowUps, 'continueWhenIdle'>;
  /** Starts a turn in which the employee goes on; the text tells it why. */
  readonly goOn: (conversationId: string, reason: string) => unknown;
  readonly log: Log;
}

export interface ReplyWithSetUp {
  /**
   * The text that takes the place of the agent's reply, with markers resolved or removed where a
   * setup had an outcome.
   */
  readonly reply: string;
  /** A card waits for the user. */
  readonly hasCard?: boolean;
  /** Everything is there: the employee goes on after this turn, and is told this. */
  readonly autoContinue?: string | undefined;
}

/**
 * After a turn afterReply decides whether a card is shown or the employee goes on, and answerCard
 * takes the user's answer. The completion callbacks start the employee again later. The only state
 * is a count for each conversation, cleared when a reply needs nothing, when a person completes a
 * setup and when the conversation is forgotten.
 */
export class SetUp {
  readonly #needs: SetUpNeeds;
  /** How often in a row an employee has gone on by itself. */
  readonly #continuations = new Map<string, number>();

  constructor(needs: SetUpNeeds) {
    this.#needs = needs;
  }

  /** Looks at what a successful turn has brought. Never fails. */
  async afterReply(
    conversationId: string,
    reply: string,
    toolCalls: readonly ToolCallRecord[],
  ): Promise<ReplyWithSetUp> {
    try {
      // The connector comes first. If it has an outcome, the skill isn't looked at in this turn.
      const withConnector = await this.#setUpConnector(conversationId, reply);
      if (withConnector) return withConnector;
      const withSkill = await this.#setUpSkill(conversationId, reply, toolCalls);
      if (withSkill) return withSkill;
      // Reached only when nothing was lacking, which breaks the row: after two continuations and a
      // plain reply, the next one counts as the first again.
      this.#continuations.delete(conversationId);
    } catch (error) {
      const { log } = this.#needs;
      // The turn has succeeded, so a failed setup is only logged and the agent's text is returned
      // as given. The count stays where it was.
      log.warn('conversation', '[single] 处理技能安装/依赖补全失败', { conversationId, error: messageOf(error) });
    }
    return { reply };
  }

  /** Nothing when the request is no card of ours. */
  async answerCard(...answer: Parameters<AnswerCard>): Promise<CardAnswer | undefined> {
    const { connectorSetup, skillSetup, conversations, turns } = this.#needs;
    const [conversationId, , action] = answer;
    // The first result that is neither null nor undefined wins, so a setup that is absent is
    // passed over like one that doesn't know the card.
    const result =
      (await connectorSetup?.handlePendingMcpElicitation(...answer)) ??
      (await skillSetup?.handlePendingSkillElicitation(...answer));
    // After a refusal nobody is waited for any more. An accepted card leaves the status alone, and
    // so does a running turn, whose status must not be changed under it.
    if (result?.ok && action !== 'accept' && !turns.isBusy(conversationId)) {
      const status = (await conversations.get(conversationId))?.status;
      // Only the waiting status is replaced, so that any other status found here survives.
      if (status === 'wait_user') await conversations.setStatus(conversationId, 'cooling');
    }
    return result ?? undefined;
  }

  /** For a conversation that is gone. */
  forget(conversationId: string): void {
    this.#continuations.delete(conversationId);
    this.#needs.connectorSetup?.clearConversationMcpState(conversationId);
  }

  async #setUpConnector(conversationId: string, given: string): Promise<ReplyWithSetUp | undefined> {
    const { connectorSetup } = this.#needs;
    if (!connectorSetup) return undefined;
    const outcome = await connectorSetup.processChatConnectorRequests({
      ...this.#request(conversationId, given, 'connector-setup'),
      // Runs when a person has finished the card, possibly after this method has returned.
      onCompleted: (_id, name) => this.#goOnWhenIdle(conversationId, connectorContinuePrompt(name)),
    });
    const reply = connectorSetup.resolveReplyConnectorCards(given).text;
    switch (outcome.kind) {
      case 'none':
        // The resolved text is dropped here, and the skill setup starts from the original reply.
        return undefined;
      case 'unattended-hint':
        // No card stands anywhere: the reply may be read in a chat program.
        return { reply: withHint(stripConnectorRequestMarkers(given), outcome) };
      case 'elicitation-sent':
        return { reply, hasCard: true };
      case 'auto-enabled':
        // Past the limit the reply still comes back with its cards; only autoContinue is
        // undefined, and the employee stops.
        return { reply, autoContinue: this.#reserve(conversationId, connectorContinuePrompt(outcome.connectorName)) };
    }
  }

  async #setUpSkill(
    conversationId: string,
    given: string,
    toolCalls: readonly ToolCallRecord[],
  ): Promise<ReplyWithSetUp | undefined> {
    const { skillSetup } = this.#needs;
    // Stripping also serves as the test for a marker: if the text is unchanged there was none, and
    // without tool calls either there is nothing to look at.
    const reply = stripSkillRequestMarkers(given);
    if (!skillSetup || (reply === given && toolCalls.length === 0)) return undefined;
    const outcome = await skillSetup.processChatSkillSetup({
      ...this.#request(conversationId, given, 'skill-setup'),
      toolCalls,
      failed: false,
      // A ready dependency comes this way too, with a text of its own.
      onCompleted: (done) => this.#goOnWhenIdle(conversationId, buildSkillContinuePrompt(done)),
    });
    switch (outcome.kind) {
      case 'none':
        return undefined;
      case 'unattended-hint':
        return { reply: withHint(reply, outcome) };
      case 'elicitation-sent':
        // A reply that was nothing but a marker would be blank, so the card's text stands in.
        // "[[skill-request: docs/pdf]]" becomes the sentence that asks to install 「PDF」.
        return { reply: reply.trim() || cardText(outcome.mode, outcome.label), hasCard: true };
      case 'auto-ready': {
        // The kind has to follow the spread, as it replaces "auto-ready" by the one the prompt
        // builder knows.
        const autoContinue = this.#reserve(conversationId, buildSkillContinuePrompt({ ...outcome, kind: 'installed' }));
        return { reply: reply.trim() || t('技能与所需依赖已就绪，正在继续处理。'), autoContinue };
      }
    }
  }

  /**
   * The part common to both setups; timelineKind says under which kind their notices are written.
   */
  #request(conversationId: string, reply: string, timelineKind: string): SetupRequest {
    const { events, notices, permissions, timeline, turns } = this.#needs;
    return {
      conversationId,
      reply,
      interactive: !turns.isImConversation(conversationId),
      emitElicitation: (card) => {
        events.emitConversationRuntimeEvent({ kind: 'elicitation-request', conversationId, ...card });
        // Not awaited, so a setup never waits for the desktop notice.
        void notices.questionAsked(conversationId, card.requestId, card.message);
      },
      emitSettled: (requestId) => void permissions.markRequestAnswered(conversationId, requestId, 'elicitation'),
      // With dedupe off, a notice with the same text as an earlier one is still meant to be
      // written.
      writeNotice: (text) => void timeline.writeTimelineEntry(conversationId, timelineKind, text, { dedupe: false }),
    };
  }

  /**
   * Counts first and decides then: calls one to three return the reason, the fourth and later ones
   * undefined, until the count is deleted.
   */
  #reserve(conversationId: string, reason: string): string | undefined {
    const count = (this.#continuations.get(conversationId) ?? 0) + 1;
    this.#continuations.set(conversationId, count);
    return count <= MAX_CONTINUATIONS ? reason : undefined;
  }

  /** A person has had a hand in it, so the count begins anew. */
  #goOnWhenIdle(conversationId: string, reason: string): void {
    const { followUps, goOn } = this.#needs;
    this.#continuations.delete(conversationId);
    // The turn is handed over as a callback and not started here, because the card may be
    // completed while another turn runs.
    followUps.continueWhenIdle(conversationId, () => void goOn(conversationId, reason));
  }
}

/**
 * Blank parts are left out, so an empty reply gives the message alone, without empty lines before
 * it.
 */
const withHint = (reply: string, { message }: Hint): string => [reply.trim(), message].filter(Boolean).join('\n\n');

/**
 * Every mode other than "install" is worded as a missing dependency.
 */
const cardText = (mode: string, name: string): string =>
  mode === 'install'
    ? t('需要安装技能「{name}」后继续，请在下方卡片确认安装。', { name })
    : t('需要补齐依赖「{name}」后继续，请在下方表单完成配置。', { name });

// For the agent.

const connectorContinuePrompt = (name: string): string => `连接器「${name}」已启用，请继续完成刚才的请求。`;

/**
 * The path is named only if there is one: for docs/pdf without a path the brackets hold just "id:
 * docs/pdf".
 */
export function buildSkillContinuePrompt(done: SkillSetupDone): string {
  if (done.kind === 'dep-ready') return `缺失依赖「${done.label}」已配置就绪，请继续完成刚才的请求。`;
  const { skillId, skillName, skillPath } = done;
  const place = skillPath ? `，路径: ${skillPath}` : '';
  return `已为你安装技能「${skillName}」（id: ${skillId}${place}），请立即用 skill_view 或 read_file 读取其 SKILL.md 并继续完成刚才的请求。`;
}
