// What an agent's runtime can use on this computer, by kind.

import { type Loose, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import { type AppTool, aText, type Outcome, refused } from './appTool.ts';

/**
 * A resource may carry any further fields, which are passed on to the agent untouched; just these
 * two are looked at here.
 */
export interface AgentResource extends Loose {
  readonly available?: boolean;
  /** "runtime_not_ready": nothing is known of it yet. */
  readonly reason?: string;
}

export interface ResourceNeighbours {
  readonly resources?: {
    enumerate(kind: string): Promise<readonly AgentResource[]>;
    enumerateAll(): Promise<Readonly<Record<string, readonly AgentResource[]>>>;
    /** Nothing when there is none. */
    resolve(kind: string, id: string): Promise<unknown>;
    acquire(kind: string, id: string): Promise<Loose & { readonly ok: boolean }>;
  };
}

type Gateway = NonNullable<ResourceNeighbours['resources']>;

/**
 * How many resources one answer lists; the count beside them is not cut.
 */
const MOST_SHOWN = 80;

export function resourceTools(neighbours: ResourceNeighbours): readonly AppTool[] {
  const one = { properties: { kind: aText('The kind of resource'), id: aText('As resource_enumerate gives it') } };
  // Wraps a tool so that it refuses while there is no gateway. The check runs at each call, so a
  // gateway handed in later is used without building the tools again.
  const withGateway = (use: (gateway: Gateway, input: Loose) => Promise<Outcome>) => async (input: Loose) =>
    neighbours.resources ? use(neighbours.resources, input) : refused(t('资源出口未就绪'));
  return [
    {
      name: 'resource_enumerate',
      description: 'What there is of a kind of resource; without a kind, how many there are of each.',
      properties: { kind: aText('The kind of resource') },
      quiet: true,
      failure: i18nKey('枚举失败'),
      run: withGateway((gateway, input) => (text(input.kind) ? listOf(gateway, text(input.kind)) : countsOf(gateway))),
    },
    {
      name: 'resource_resolve',
      description: 'Where a resource is.',
      ...one,
      required: ['kind', 'id'],
      quiet: true,
      failure: i18nKey('定位失败'),
      run: withGateway(async (gateway, input) => {
        const [kind, id] = [text(input.kind), text(input.id)];
        // Finding nothing is a valid answer to the agent, so ok stays true and resource is missing
        // from the JSON. For people wentWell makes it a failure.
        const resource = await gateway.resolve(kind, id);
        const summary = t('IM 定位资源 {kind}/{id}', { kind, id });
        return { answer: { ok: true, resource }, summary, wentWell: Boolean(resource) };
      }),
    },
    {
      name: 'resource_acquire',
      description: 'Makes a resource ready for use.',
      ...one,
      required: ['kind', 'id'],
      failure: i18nKey('获取失败'),
      run: withGateway(async (gateway, input) => {
        const [kind, id] = [text(input.kind), text(input.id)];
        // The gateway's own answer goes out whole, so its ok decides both the protocol's error
        // flag and the word in the summary.
        const answer = await gateway.acquire(kind, id);
        const p0 = answer.ok ? t('成功') : t('失败');
        return { answer, summary: t('IM 获取资源 {kind}/{id}：{p0}', { kind, id, p0 }) };
      }),
    },
  ];
}

/**
 * An entry with this reason stands for a runtime that still starts, not for a resource, so it is
 * neither counted nor listed.
 */
const isKnown = ({ reason }: AgentResource) => reason !== 'runtime_not_ready';

/**
 * Lists one kind and tells a kind that has nothing from one that isn't known yet, since an agent
 * should ask again only for the second.
 */
async function listOf(gateway: Gateway, kind: string): Promise<Outcome> {
  const all = await gateway.enumerate(kind);
  const known = all.filter(isKnown);
  // Entries came, but none of them is known: starting. If none came at all, the code below answers
  // with a count of 0 and no starting.
  if (known.length === 0 && all.length > 0) {
    return {
      answer: { ok: true, kind, count: 0, starting: true, note: t('运行时启动中，稍后重查') },
      summary: t('IM 查询 agent 资源（{kind}，运行时启动中）', { kind }),
    };
  }
  // The count is taken before the cut: 95 known resources give count 95, truncated true and 80 in
  // the list.
  const [count, resources] = [known.length, known.slice(0, MOST_SHOWN)];
  return {
    answer: { ok: true, kind, count, truncated: count > MOST_SHOWN, resources },
    summary: t('IM 查询了 agent 资源（{kind}，{p0} 项）', { kind, p0: count }),
  };
}

/**
 * Counts every kind in one call without listing anything; the note tells the agent how to get the
 * details.
 */
async function countsOf(gateway: Gateway): Promise<Outcome> {
  const kinds = Object.entries(await gateway.enumerateAll()).map(([kind, all]) => {
    const known = all.filter(isKnown);
    const available = known.filter((resource) => resource.available).length;
    // Here starting appears as soon as one entry isn't known yet, even beside known ones: of 3
    // entries with 1 not ready, count is 2 and starting is true.
    return [kind, { count: known.length, available, ...(known.length < all.length && { starting: true }) }];
  });
  return {
    answer: { ok: true, summary: Object.fromEntries(kinds), note: t('按 kind 再调 resource_enumerate 取明细') },
    summary: t('IM 查询了 agent 资源（全类计数）'),
  };
}
