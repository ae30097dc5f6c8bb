// An employee asks for a skill of the market, or a skill lacks something: a key, a program, a package, a connector. People
// get a card under the reply, and the employee goes on once it is there.

import { join } from 'node:path';
import { userFacingError } from '../../base/errors/userFacing.ts';
import type { Loose } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { PackageMeta } from '../../bridge/requests/packages.ts';
import type { ElicitationRequest } from '../../core/engines/protocol/questions.ts';
import { skillRequestsIn } from '../conversations/replies/markers.ts';
import type { SkillSetup } from '../conversations/turns/questions/setUp.ts';
import type { SkillFunnel } from '../skills/funnel/funnel.ts';
import type { PackageCatalogItem } from '../skills/market/catalog.ts';
import type { PackageHub } from '../skills/market/packageHub.ts';
import { again, type CardResult, type OpenCard, OpenCards } from './openCards.ts';
import { cardSchema, type DependencyAsk, messageOfAsk, valuesFor } from './requirements/ask.ts';
import { checkRequirement, type DependencyServices, requirementLabel } from './requirements/check.ts';
import { unresolvedMissing } from './requirements/missing.ts';
import { type DependencyRequirement, requirementKey } from './requirements/requirement.ts';

/**
 * The narrow picks show how much of the hub and the funnel the cards depend on.
 */
export interface SkillCardNeeds {
  readonly packageHub: Pick<PackageHub, 'cachedCatalog' | 'download' | 'listInstalled'>;
  readonly skillFunnel: Pick<SkillFunnel, 'markSkillDeclined'>;
  /** Skills have come or gone. */
  readonly clearSkillFunnelCache: () => void;
  readonly services: DependencyServices;
}

type Request = Parameters<SkillSetup['processChatSkillSetup']>[0];

/**
 * The subject is a skill's id on an offer and a `requirementKey` otherwise. Declined subjects are
 * compared with the same two forms, so they must stay in step.
 */
interface PendingSkillSetup extends OpenCard {
  readonly label: string;
  readonly request: Pick<Request, 'emitElicitation' | 'writeNotice' | 'onCompleted'>;
  /** Absent on a card that offers a skill. */
  readonly requirement?: DependencyRequirement;
  /**
   * Not readonly, because `#provide` swaps in the next ask while the card stays open under the
   * same request id.
   */
  ask: DependencyAsk;
}

export const SKILL_SETUP_REQUEST_PREFIX = 'skill-setup:';
const LONGEST_REASON = 260;

export class SkillCards implements SkillSetup {
  readonly #needs: SkillCardNeeds;
  readonly #cards: OpenCards<PendingSkillSetup>;

  constructor(needs: SkillCardNeeds) {
    this.#needs = needs;
    const words = {
      prefix: SKILL_SETUP_REQUEST_PREFIX,
      expired: () => t('这条技能配置卡已失效'),
      busy: () => t('正在处理，请稍候…'),
    };
    // The subject handed on here is the one that `#open` was given. The funnel's cache is cleared
    // after the mark, so that it can't go on answering from before.
    this.#cards = new OpenCards(words, (conversationId, subject) => {
      needs.skillFunnel.markSkillDeclined(conversationId, subject);
      needs.clearSkillFunnelCache();
    });
  }

  /**
   * Settles on one outcome per turn. Skills that the reply asks for come before anything the tools
   * lacked, and the first that can be acted on ends the search.
   */
  async processChatSkillSetup(request: Request) {
    const { conversationId, failed, reply, toolCalls } = request;
    const declined = this.#cards.declinedIn(conversationId);
    for (const id of skillRequestsIn(reply)) {
      const { catalogItem, installed } = await findMarketSkill(this.#needs.packageHub, id);
      const name = catalogItem?.name ?? id;
      // Comes before the check for declined ones: a skill that is there by now is used even if its
      // card was once turned down.
      if (installed) return { kind: 'auto-ready', ...placeOf(installed), skillName: name } as const;
      // An id that the cached catalog doesn't know is passed over, as is a declined one, and the
      // next is tried.
      if (catalogItem && !declined.has(id)) return this.#offer(request, catalogItem);
    }
    const missing = unresolvedMissing(toolCalls, { failed, reply });
    for (const requirement of missing) {
      if (declined.has(requirementKey(requirement))) continue;
      // Passed as reported, since a tool has just failed on it: a mailbox that is configured but
      // was refused would otherwise pass for fine. Without an ask the next need gets its turn.
      const ask = await this.#askFor(requirement, true);
      if (ask) return this.#ask(request, requirement, ask);
    }
    return { kind: 'none' } as const;
  }

  readonly handlePendingSkillElicitation: SkillSetup['handlePendingSkillElicitation'] = (
    conversationId,
    requestId,
    action,
    content,
  ) =>
    this.#cards.answer(conversationId, requestId, action, (card) =>
      card.requirement ? this.#provide(card, card.requirement, content) : this.#install(card),
    );

  /** The conversation is gone. */
  forget(conversationId: string): void {
    this.#cards.forget(conversationId);
  }

  forgetAccount(): void {
    this.#cards.forgetAll();
  }

  #offer(request: Request, { description, id, name }: PackageCatalogItem) {
    // Nobody is there to press a button, so a hint in words takes the place of the card.
    if (!request.interactive) {
      const message = t('需要安装技能「{name}」后才能继续（请到电脑端 Quorvane「技能」里安装）', { name });
      return { kind: 'unattended-hint', message } as const;
    }
    const title = t('安装技能「{name}」', { name });
    const dto = {
      ...{ key: `skill:${id}`, kind: 'command', title, confirm: true as const },
      why: t('AI 申请安装技能「{name}」，安装前会做安全检查。', { name }),
      where: description,
    };
    const ask = { dto, fields: [], busyText: t('正在安装「{name}」…', { name }) };
    return this.#open(request, { subject: id, label: name, ask }, 'install');
  }

  #ask(request: Request, requirement: DependencyRequirement, ask: DependencyAsk) {
    const label = requirementLabel(this.#needs.services, requirement);
    if (!request.interactive) {
      // The hint has room for one detail: where to get it if that is known, else why it is needed.
      const detail = ask.dto.where || ask.dto.why;
      const message = t('需要先配置「{label}」才能继续：{detail}（请到电脑端 Quorvane 完成）', { label, detail });
      return { kind: 'unattended-hint', message } as const;
    }
    return this.#open(request, { subject: requirementKey(requirement), label, ask, requirement }, 'dependency');
  }

  #open(
    { conversationId, emitElicitation, emitSettled, onCompleted, writeNotice }: Request,
    about: Pick<PendingSkillSetup, 'subject' | 'label' | 'ask' | 'requirement'>,
    mode: string,
  ) {
    const requestId = this.#cards.newId(about.subject);
    const card: PendingSkillSetup = {
      ...about,
      ...{ requestId, conversationId, settle: () => emitSettled(requestId) },
      request: { emitElicitation, onCompleted, writeNotice },
    };
    // Registered before it is shown, so that an answer finds the card however soon it comes.
    this.#cards.open(card);
    emitElicitation(shown(card));
    return { kind: 'elicitation-sent', mode, label: about.label, requestId } as const;
  }

  /**
   * Downloads the skill and lets the employee go on. A failure leaves the card unclosed, with the
   * reason cut to 260 characters, for another try.
   */
  async #install(card: PendingSkillSetup): Promise<CardResult> {
    const { label: name, request, subject: id } = card;
    let installed: PackageMeta;
    try {
      installed = await this.#needs.packageHub.download('skill', id);
    } catch (error) {
      const reason = userFacingError(error, t('请检查网络后重试')).slice(0, LONGEST_REASON);
      return again(t('安装技能失败：{reason}', { reason }));
    }
    // Done even if the card turns out to be gone, because the skill is installed either way.
    this.#needs.clearSkillFunnelCache();
    // The download takes time and the card may have been closed meanwhile. Then nothing is written
    // and the employee isn't sent on.
    if (!this.#cards.close(card)) return { ok: true };
    request.writeNotice(t('已安装技能「{name}」，正在继续刚才的请求。', { name }));
    request.onCompleted({ kind: 'installed', ...placeOf(installed), skillName: name });
    return { ok: true };
  }

  /**
   * Applies the input, checks again, mends what needs no input, and checks once more. What is
   * still lacking then becomes the card's next ask; otherwise the card closes and the employee
   * goes on.
   */
  async #provide(
    card: PendingSkillSetup,
    requirement: DependencyRequirement,
    content: Loose | undefined,
  ): Promise<CardResult> {
    const { label, request } = card;
    // On a card that merely wants a yes, `apply` is the fix that `#askFor` put there.
    const applied = await card.ask.apply?.(valuesFor(card.ask, content));
    if (applied) return again(applied);
    // Without the reported flag this time: with it, a mailbox just verified and saved would be
    // asked for again without end.
    const found = await checkRequirement(this.#needs.services, requirement);
    // Whoever has filled in a form has agreed to the rest.
    const error = found.state === 'auto' && this.#cards.isOpen(card) ? await found.fix() : undefined;
    if (error) return again(error);
    // The state may have moved on after the fix, and one need can take several rounds, so it is
    // looked at afresh.
    const ask = await this.#askFor(requirement, false);
    // Somebody may have closed the card during the waits above; showing it again or going on would
    // then be wrong.
    if (!this.#cards.isOpen(card)) return { ok: true };
    if (ask) {
      // Replaced before it is shown, since the next answer is read by the fields of `card.ask`.
      card.ask = ask;
      request.emitElicitation(shown(card));
      return again(ask.dto.where || ask.dto.why || t('依赖尚未就绪，请检查填写内容或先完成安装'));
    }
    this.#cards.close(card);
    // Waited for before `onCompleted`, so that the employee doesn't go on ahead of the connectors.
    await this.#needs.services.connectors.whenApplied();
    request.writeNotice(t('已配置依赖「{label}」，正在继续刚才的请求。', { label }));
    request.onCompleted({ kind: 'dep-ready', label });
    return { ok: true };
  }

  /** Nothing when it is there, or nobody can help. What can be mended without input still needs a yes. */
  async #askFor(requirement: DependencyRequirement, reported: boolean): Promise<DependencyAsk | undefined> {
    const { services } = this.#needs;
    const check = await checkRequirement(services, requirement, reported);
    if (check.state === 'ask') return check.ask;
    // Covers both "ok" and "none", which the callers needn't tell apart: neither leads to a card.
    if (check.state !== 'auto') return undefined;
    const title = requirementLabel(services, requirement);
    const dto = {
      ...{ key: requirementKey(requirement), kind: requirement.kind, title, confirm: true as const },
      why: t('这一步要用「{label}」，确认后会自动装好或启用。', { label: title }),
    };
    // A fix becomes an ask without fields, so `#provide` can treat a plain yes like a form that
    // was sent.
    return { dto, fields: [], apply: check.fix, busyText: t('正在准备「{label}」…', { label: title }) };
  }
}

const placeOf = ({ id, path }: PackageMeta) => ({ skillId: id, skillPath: join(path, 'SKILL.md') });

/**
 * Built from the card as it is now, so the same call serves the first showing and later rounds.
 */
const shown = ({ ask, label, requestId }: PendingSkillSetup): ElicitationRequest => ({
  requestId,
  server: label,
  message: messageOfAsk(ask),
  schema: cardSchema(ask, t('确认安装并继续')),
});

/** What is known of it without asking the market. */
export async function findMarketSkill(
  packageHub: Pick<PackageHub, 'cachedCatalog' | 'listInstalled'>,
  id: string,
): Promise<{ readonly installed: PackageMeta | undefined; readonly catalogItem: PackageCatalogItem | undefined }> {
  // A listing that fails counts as nothing installed, so the skill can still be offered from the
  // catalog.
  const installed = await packageHub.listInstalled('skill').catch(() => []);
  const items = packageHub.cachedCatalog('skill')?.items ?? [];
  return {
    installed: installed.find((meta) => meta.id === id),
    catalogItem: items.find((item) => item.id === id),
  };
}
