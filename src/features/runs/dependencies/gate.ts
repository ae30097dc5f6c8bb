// The cards on which people set up what steps lack, at most one for a step at a time. A run that stops ends them all. What is
// typed goes to whoever needs it and nowhere else: no event, no note and no log holds it.

import { userFacingError } from '../../../base/errors/userFacing.ts';
import { type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { DependencyRequest } from '../../../bridge/requests/taskRuns.ts';
import { buildSchema, type DependencyAsk, valuesFor } from '../../set-up/requirements/ask.ts';
import type { DependencyServices } from '../../set-up/requirements/check.ts';
import type { DependencyRequirement } from '../../set-up/requirements/requirement.ts';
import { orStopped, stoppedError } from '../../workflow/stopped.ts';
import { cardKey } from '../cards/cardIo.ts';
import { type FoundBy, provide } from './provide.ts';

export interface DependencyGateEvents {
  /** A card is new, or says something else than before. */
  requested(request: DependencyRequest): void;
  resolved(runId: string, nodeId: string): void;
}

export interface CardPlace {
  readonly runId: string;
  readonly nodeId: string;
  readonly nodeName: string;
  readonly signal?: AbortSignal | undefined;
}

export type DependencyOutcome = 'ready' | 'skipped';

export interface DependencySubmit {
  readonly runId: string;
  readonly nodeId: string;
  /** "skip" goes on without; anything else sets up and looks again. */
  readonly action: string;
  /** By the form's keys. */
  readonly values?: unknown;
}

export interface SubmitResult {
  readonly ok: boolean;
  readonly error?: string;
  /** Nobody waits for this card any more. */
  readonly stale?: true;
}

export interface WantedSkill {
  readonly id: string;
  readonly name?: string;
  readonly description?: string;
}

/** What a card still has to ask for after an attempt. */
interface Lacking {
  readonly asks: readonly DependencyAsk[];
  readonly error: string;
}

interface PendingCard {
  request: DependencyRequest;
  busy: boolean;
  /** Nothing when everything is there now. */
  readonly setUp: (values: Loose) => Promise<Lacking | undefined>;
  readonly end: (outcome: DependencyOutcome) => void;
  readonly drop: () => void;
}

const LONGEST_REASON = 200;

export class DependencyGate {
  readonly #events: DependencyGateEvents;
  readonly #now: () => number;
  readonly #cards = new Map<string, PendingCard>();

  constructor(events: DependencyGateEvents, now: () => number = Date.now) {
    this.#events = events;
    this.#now = now;
  }

  list(runId: string): readonly DependencyRequest[] {
    return [...this.#cards.values()].map(({ request }) => request).filter((request) => request.runId === runId);
  }

  hasPending(runId: string): boolean {
    return this.list(runId).length > 0;
  }

  /** Says on the card when it answers itself, or that somebody works on it. Gives the card as it is then. */
  amend(
    { nodeId, runId }: Pick<DependencyRequest, 'nodeId' | 'runId'>,
    { autoReleaseAt, autoReleaseHeld, autoReleaseLabel }: Partial<DependencyRequest>,
  ): DependencyRequest | undefined {
    const card = this.#cards.get(cardKey(runId, nodeId));
    if (!card) return undefined;
    const { autoReleaseAt: _, autoReleaseHeld: __, ...request } = card.request;
    card.request = {
      ...request,
      ...(autoReleaseAt !== undefined && { autoReleaseAt }),
      ...(autoReleaseHeld && { autoReleaseHeld }),
      ...(autoReleaseLabel && { autoReleaseLabel }),
    };
    return card.request;
  }

  async submit({ action, nodeId, runId, values }: DependencySubmit): Promise<SubmitResult> {
    const key = cardKey(runId, nodeId);
    const card = this.#cards.get(key);
    if (!card) return { ok: false, stale: true };
    if (card.busy) return { ok: false, error: t('正在配置，请稍候') };
    if (action === 'skip') {
      card.end('skipped');
      return { ok: true };
    }
    card.busy = true;
    try {
      const lacking = await card.setUp(record(values));
      if (this.#cards.get(key) !== card) return { ok: false, stale: true };
      if (!lacking) {
        card.end('ready');
        return { ok: true };
      }
      const { error } = lacking;
      card.request = { ...this.#requestFor(card.request, lacking.asks), error };
      this.#events.requested(card.request);
      return { ok: false, error };
    } finally {
      card.busy = false;
    }
  }

  /** The run is over. */
  dropRun(runId: string): void {
    for (const card of [...this.#cards.values()]) if (card.request.runId === runId) card.drop();
  }

  /** Waits until all of it is there, or somebody goes on without. */
  async ensure(
    at: CardPlace,
    requirements: readonly DependencyRequirement[],
    services: DependencyServices,
    { foundBy = () => 'declared', note }: EnsureHooks,
  ): Promise<DependencyOutcome> {
    const asks = await orStopped(at.signal, provide(services, requirements, { foundBy, note }));
    if (asks.length === 0) return 'ready';
    const titles = asks.map(({ dto }) => dto.title).join(t('、'));
    note(t('「{p0}」需要你补充：{p1}（等待你处理）', { p0: at.nodeName, p1: titles }));
    let open = asks;
    const outcome = await this.#ask(at, asks, async (values) => {
      const failed = new Map<DependencyAsk, string>();
      for (const ask of open) {
        const error = await applied(ask, values);
        if (error) failed.set(ask, error);
      }
      if (failed.size > 0) {
        open = [...failed.keys()];
        return { asks: open, error: [...failed.values()].join('\n') };
      }
      // Whoever has answered has agreed to what follows from it.
      open = await provide(services, requirements, { foundBy: () => 'declared', note, isAgreed: true });
      const missing = open.map(({ dto }) => dto.title).join(t('、'));
      return open.length > 0 ? { asks: open, error: t('还没有就绪：{p0}', { p0: missing }) } : undefined;
    });
    if (outcome === 'ready') note(t('「{p0}」要的已经齐了：{p1}', { p0: at.nodeName, p1: titles }));
    return outcome;
  }

  /** Installs what an employee wants from the market once somebody agrees. */
  async confirmSkillInstall(
    at: CardPlace,
    items: readonly WantedSkill[],
    installOne: (id: string) => Promise<void>,
    note: (text: string) => void,
  ): Promise<DependencyOutcome> {
    if (items.length === 0) return 'ready';
    const asks = items.map(skillAsk);
    const p0 = at.nodeName;
    const p1 = items.map(nameOf).join(t('、'));
    if (!at.signal?.aborted) note(t('「{p0}」申请安装市场技能：{p1}（等待你确认）', { p0, p1 }));
    const outcome = await this.#ask(at, asks, async () => {
      for (const item of items) {
        try {
          await installOne(item.id);
        } catch (error) {
          const reason = userFacingError(error, t('请检查网络后重试')).slice(0, LONGEST_REASON);
          return { asks, error: t('安装技能「{name}」失败：{reason}', { name: nameOf(item), reason }) };
        }
      }
      return undefined;
    });
    note(
      outcome === 'ready'
        ? t('「{p0}」已确认安装技能：{p1}，继续执行本步', { p0, p1 })
        : t('已跳过安装技能：{p0}', { p0: p1 }),
    );
    return outcome;
  }

  async #ask(at: CardPlace, asks: readonly DependencyAsk[], setUp: PendingCard['setUp']): Promise<DependencyOutcome> {
    const { nodeId, runId, signal } = at;
    if (signal?.aborted) throw stoppedError();
    const { promise, reject, resolve } = Promise.withResolvers<DependencyOutcome>();
    const key = cardKey(runId, nodeId);
    const close = () => {
      if (this.#cards.get(key) !== card) return;
      this.#cards.delete(key);
      this.#events.resolved(runId, nodeId);
    };
    const card: PendingCard = {
      request: this.#requestFor(at, asks),
      busy: false,
      setUp,
      end(outcome) {
        close();
        resolve(outcome);
      },
      drop() {
        close();
        reject(stoppedError());
      },
    };
    // Of an attempt that has been given up.
    this.#cards.get(key)?.drop();
    this.#cards.set(key, card);
    this.#events.requested(card.request);
    try {
      return await orStopped(signal, promise);
    } finally {
      close();
    }
  }

  #requestFor(
    { nodeId, nodeName, runId }: Omit<CardPlace, 'signal'>,
    asks: readonly DependencyAsk[],
  ): DependencyRequest {
    const schema = buildSchema(asks);
    return { runId, nodeId, nodeName, asks: asks.map(({ dto }) => dto), schema, requestedAt: this.#now() };
  }
}

export interface EnsureHooks {
  /** A line of the system for the step. */
  note(text: string): void;
  /** The workflow says so unless given. */
  foundBy?(requirement: DependencyRequirement): FoundBy;
}

async function applied(ask: DependencyAsk, values: Loose): Promise<string | undefined> {
  const own = valuesFor(ask, values);
  try {
    const error = await ask.apply?.(own);
    return error && withoutSecrets(error, ask, own);
  } catch (error) {
    return withoutSecrets(userFacingError(error, t('没有配置成功，请稍后重试')), ask, own);
  }
}

/** A service may repeat the key that it refuses. */
const withoutSecrets = (error: string, { fields }: DependencyAsk, values: Readonly<Record<string, string>>): string =>
  fields
    .filter(({ secret }) => secret)
    .map(({ key }) => values[key]?.trim() ?? '')
    .reduce((said, value) => (value === '' ? said : said.replaceAll(value, '***')), error);

const nameOf = ({ id, name }: WantedSkill) => name || id;

const LONGEST_DESCRIPTION = 160;

function skillAsk(item: WantedSkill): DependencyAsk {
  const name = nameOf(item);
  const described = item.description?.replaceAll(/\s+/g, ' ').trim().slice(0, LONGEST_DESCRIPTION);
  const dto = {
    ...{ key: `skill:${item.id}`, kind: 'command', confirm: true as const },
    title: t('技能：{name}', { name }),
    why: t('这一步申请从技能市场安装「{name}」（安装前自动执行安全扫描）。', { name }),
    where: described || t('确认后将自动下载并通过安全检查。'),
  };
  return { dto, fields: [] };
}
