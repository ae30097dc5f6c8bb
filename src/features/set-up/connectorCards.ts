// An employee asks for a connector. One that works is given to the conversation at once; for any other, people get a card
// under the reply: a form, a sign-in or a question. The employee goes on once its agent has the connector.

import type { Loose } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { ElicitationRequest } from '../../core/engines/protocol/questions.ts';
import type { ConnectorCatalogEntry } from '../connectors/catalog/catalog.ts';
import type { ConversationStore } from '../conversations/conversationStore.ts';
import { replaceConnectorRequestsWithCards } from '../conversations/replies/markers.ts';
import type { ConnectorSetup } from '../conversations/turns/questions/setUp.ts';
import { again, type CardResult, type OpenCard, OpenCards } from './openCards.ts';
import { cardSchema, type DependencyAsk, messageOfAsk, type RequirementCheck, valuesFor } from './requirements/ask.ts';
import { type ConnectorCheckNeeds, checkConnector } from './requirements/connectorCheck.ts';
import type { ConnectorOffers } from './requirements/connectorOffers.ts';

/**
 * entryOf is left out because #check() supplies it from the offers.
 */
export interface ConnectorCardNeeds extends Omit<ConnectorCheckNeeds, 'entryOf'> {
  readonly offers: ConnectorOffers;
  readonly conversations: Pick<ConversationStore, 'get' | 'setStatus' | 'update'>;
  /** Recommendations that were made before no longer hold. */
  readonly clearMcpFunnelCache: () => void;
}

type Request = Parameters<ConnectorSetup['processChatConnectorRequests']>[0];

/**
 * What has to be remembered between showing a card and its answer. `ask` can change, since a
 * failed check may call for something else; the request id stays, so the window updates the same
 * card.
 */
interface PendingConnectorSetup extends OpenCard {
  readonly name: string;
  /**
   * Kept so that a later ask on the same card names the source again.
   */
  readonly sourceNote: string;
  readonly request: Pick<Request, 'emitElicitation' | 'writeNotice' | 'onCompleted'>;
  ask: DependencyAsk;
}

export const MCP_SETUP_REQUEST_PREFIX = 'mcp-setup:';
export const MAX_CONVERSATION_CONNECTORS = 10;

/**
 * A function, so that the text is looked up when it is needed and not when the module loads.
 */
const notReady = () => t('连接器尚未就绪，请检查填写内容或先完成授权');
const tooMany = (name: string) =>
  t('连接器「{name}」可以用了，但一个对话最多用 {count} 个连接器。请先在输入框旁关掉一个，再让我继续。', {
    name,
    count: MAX_CONVERSATION_CONNECTORS,
  });

export class ConnectorCards implements ConnectorSetup {
  readonly #needs: ConnectorCardNeeds;
  readonly #cards: OpenCards<PendingConnectorSetup>;

  constructor(needs: ConnectorCardNeeds) {
    this.#needs = needs;
    const words = {
      prefix: MCP_SETUP_REQUEST_PREFIX,
      expired: () => t('这条连接器配置卡已失效'),
      busy: () => t('正在验证并配置，请稍候…'),
    };
    this.#cards = new OpenCards(words, () => needs.clearMcpFunnelCache());
  }

  /**
   * Takes the first connector in the reply that wasn't declined in this conversation: of "a" and
   * "b" with "a" declined, that is "b". Further ones are left alone. A ready connector is attached
   * at once, an interactive chat gets a card, and elsewhere a hint says what to do.
   */
  async processChatConnectorRequests(request: Request) {
    const { conversationId, emitElicitation, interactive, onCompleted, reply, writeNotice } = request;
    const declined = this.getDeclinedConnectors(conversationId);
    const id = this.resolveReplyConnectorCards(reply).connectorIds.find((one) => !declined.has(one));
    if (!id) return { kind: 'none' } as const;
    // Awaited before #check(), which looks the entry up without waiting.
    const entry = await this.#needs.offers.entry(id);
    const name = entry?.name || this.#needs.connectors.get(id)?.def.name || id;
    const check = this.#check(id);
    if (check.state === 'ok') {
      // The employee goes on right after this, so its agent must have the connector by then.
      await this.#needs.connectors.whenApplied();
      if (!(await this.attachConnectorToConversation(conversationId, id))) {
        return { kind: 'unattended-hint', message: tooMany(name) } as const;
      }
      writeNotice(t('已自动启用连接器「{name}」，正在继续处理。', { name }));
      return { kind: 'auto-enabled', connectorId: id, connectorName: name } as const;
    }
    const sourceNote = sourceOf(entry);
    const ask = this.#askFor(id, name, sourceNote, check);
    if (!ask) return { kind: 'none' } as const;
    // Nobody could answer a card here, so none is opened and the hint carries the details instead.
    if (!interactive) {
      const detail = ask.dto.where || ask.dto.why;
      const message = t(
        '需要配置连接器「{name}」后才能继续：{detail}（请到电脑端 Quorvane「设置 → 连接器」完成配置）',
        { name, detail },
      );
      return { kind: 'unattended-hint', message } as const;
    }
    const requestId = this.#cards.newId(id);
    const settle = () => request.emitSettled(requestId);
    const card: PendingConnectorSetup = {
      ...{ requestId, conversationId, subject: id, name, sourceNote, ask, settle },
      request: { emitElicitation, onCompleted, writeNotice },
    };
    // Registered before it is shown, so that even an immediate answer finds it.
    this.#cards.open(card);
    emitElicitation(shown(card));
    return { kind: 'elicitation-sent', requestId, connectorId: id, connectorName: name } as const;
  }

  /**
   * An arrow function keeps its `this` when it is passed on by itself.
   */
  readonly handlePendingMcpElicitation: ConnectorSetup['handlePendingMcpElicitation'] = (
    conversationId,
    requestId,
    action,
    content,
  ) => this.#cards.answer(conversationId, requestId, action, (card) => this.#accept(card, content));

  /** The reply with a card's place for each connector that it asks for. */
  resolveReplyConnectorCards(reply: string) {
    return replaceConnectorRequestsWithCards(reply, (requested) => this.#needs.offers.idOf(requested));
  }

  /** False when an id is missing. */
  declineConnectorInConversation(conversationId: string, connectorId: string): boolean {
    if (!conversationId || !connectorId) return false;
    this.#cards.decline(conversationId, connectorId);
    return true;
  }

  getDeclinedConnectors(conversationId: string): ReadonlySet<string> {
    return this.#cards.declinedIn(conversationId);
  }

  clearConversationMcpState(conversationId: string): void {
    this.#cards.forget(conversationId);
  }

  /**
   * The offers go along with the cards, and a card from before is then answered as expired.
   */
  forgetAccount(): void {
    this.#cards.forgetAll();
    this.#needs.offers.forget();
  }

  /** False when the conversation is gone or has as many as it can take. */
  async attachConnectorToConversation(conversationId: string, connectorId: string): Promise<boolean> {
    const { clearMcpFunnelCache, conversations } = this.#needs;
    // An empty connector id skips the lookup and ends in false, like a conversation that is gone.
    const conversation = connectorId ? await conversations.get(conversationId) : undefined;
    if (!conversation) return false;
    const { connectorIds } = conversation;
    // Without a choice of its own it has them all.
    if (!connectorIds || connectorIds.includes(connectorId)) return true;
    // Comes after the test for a connector that is already there, so a conversation with ten still
    // gets true for one of its ten.
    if (connectorIds.length >= MAX_CONVERSATION_CONNECTORS) return false;
    // A new list is stored; the one that was read stays as it is.
    await conversations.update(conversationId, { connectorIds: [...connectorIds, connectorId] });
    clearMcpFunnelCache();
    return true;
  }

  /**
   * Carries out a yes: apply what was typed or allowed, check again, close the card, wait for the
   * agent, attach, go on. Leaving through again() keeps the card open for another try.
   */
  async #accept(card: PendingConnectorSetup, content: Loose | undefined): Promise<CardResult> {
    const { conversationId, name, request, subject: id } = card;
    const { apply } = card.ask;
    // An ask may have nothing to apply, and then the check alone decides. A text that comes back
    // is the reason for failure.
    const error = await apply?.(valuesFor(card.ask, content));
    if (error) return again(error);
    // Applying can take long, and the person may have declined meanwhile. The conversation then
    // gets nothing, and no error is shown.
    if (!this.#cards.isOpen(card)) return { ok: true };
    // Must come before the check, which would otherwise find an installed connector still switched
    // off.
    if (apply) this.#switchOn(id);
    const check = this.#check(id);
    if (check.state !== 'ok') {
      // When something was just applied and the check wants the automatic fix again, a new card
      // would ask the same question, so the person is told that it isn't ready. Without apply,
      // "auto" becomes a question for a yes.
      const ask = check.state === 'auto' && apply ? undefined : this.#askFor(id, name, card.sourceNote, check);
      if (!ask) return again(notReady());
      // Replaced before the card is sent again, since shown() reads the ask from the card.
      card.ask = ask;
      request.emitElicitation(shown(card));
      return again(ask.dto.confirm ? messageOfAsk(ask) : ask.dto.where || ask.dto.why || notReady());
    }
    // Closed before the wait, so that the finished card doesn't stay up while the agent takes the
    // connector in.
    this.#cards.close(card);
    await this.#needs.connectors.whenApplied();
    if (!(await this.attachConnectorToConversation(conversationId, id))) {
      request.writeNotice(tooMany(name));
      // Nobody goes on, and nobody is waited for.
      await this.#needs.conversations.setStatus(conversationId, 'cooling');
      return { ok: true };
    }
    // The notice has to come before onCompleted(), which makes the employee go on.
    request.writeNotice(t('已配置并启用连接器「{name}」，正在继续刚才的请求。', { name }));
    request.onCompleted(id, name);
    return { ok: true };
  }

  /** Whoever has just set it up wants to use it. */
  #switchOn(id: string): void {
    const { connectors } = this.#needs;
    const def = connectors.get(id)?.def;
    // One whose approval is "deny" stays off, even after a successful setup.
    if (!def || def.enabled || def.approval === 'deny') return;
    try {
      connectors.setEnabled(id, true);
    } catch {
      // The check that follows says what is missing.
    }
  }

  #check(id: string): RequirementCheck {
    return checkConnector({ ...this.#needs, entryOf: (one) => this.#needs.offers.knownEntry(one) }, id, false);
  }

  /**
   * Turns a check into what the card asks. An automatic fix becomes a question for a yes, a real
   * ask gets the source note put before its hint, and other states give nothing.
   */
  #askFor(id: string, name: string, sourceNote: string, check: RequirementCheck): DependencyAsk | undefined {
    if (check.state === 'auto') return this.#confirmAskFor(id, name, sourceNote, check.fix);
    if (check.state !== 'ask') return undefined;
    const { dto } = check.ask;
    // Empty parts drop out: without a source the hint stands alone, and with both the source takes
    // the first line.
    const where = [sourceNote, dto.where].filter(Boolean).join('\n');
    return { ...check.ask, dto: { ...dto, where } };
  }

  /** Nothing has to be typed, but what an employee wants to be started or joined, a person allows first. */
  #confirmAskFor(id: string, name: string, where: string, fix: () => Promise<string | undefined>): DependencyAsk {
    const transport = this.#needs.offers.knownEntry(id)?.transport;
    const host = transport?.kind === 'http' ? URL.parse(transport.url)?.host || name : name;
    // A connector that is already there is asked about as a restart, even when the market has it
    // too. Otherwise the words depend on whether it is joined over the network or runs on this
    // computer.
    const [why, busyText] = this.#needs.connectors.get(id)
      ? [
          t('AI 申请重新启用连接器「{name}」（它目前是关闭的），确认后才会启用。', { name }),
          t('正在启用「{name}」…', { name }),
        ]
      : transport?.kind === 'http'
        ? [
            t('AI 申请接入远程连接器「{name}」（{host}），确认后才会接入。', { name, host }),
            t('正在接入「{name}」并检查能不能连上…', { name }),
          ]
        : [
            t('AI 申请安装并启用连接器「{name}」，它会在这台电脑上运行第三方程序，确认后才会安装。', { name }),
            t('正在安装并启动「{name}」，第一次要下载程序，可能需要一两分钟…', { name }),
          ];
    const title = t('连接器：{name}', { name });
    const dto = { key: `connector:${id}`, kind: 'connector', title, why, where, confirm: true } as const;
    // The fix is handed over without being run; #accept() calls it after the yes.
    return { dto, fields: [], apply: fix, busyText };
  }
}

const shown = ({ ask, name, requestId }: PendingConnectorSetup): ElicitationRequest => ({
  requestId,
  server: name,
  message: messageOfAsk(ask),
  schema: cardSchema(ask, t('确认启用并继续')),
});

function sourceOf(entry: ConnectorCatalogEntry | undefined): string {
  // Entries that don't come from the market get no note.
  if (!entry?.registry) return '';
  return entry.registry.verified ? t('来源：MCP 市场') : t('来源：MCP 市场（未经审核，请确认是你需要的）');
}
