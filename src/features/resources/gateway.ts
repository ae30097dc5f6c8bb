// The one place that tells what AI employees can use on this computer and what is missing. Nothing is remembered: every
// question looks anew. What can be installed is installed only if it is on the list.

import { messageOf } from '../../base/errors/messageOf.ts';
import { userFacingError } from '../../base/errors/userFacing.ts';
import type { Log } from '../../base/log/log.ts';
import { t } from '../../base/texts/translate.ts';
import type { AcquireProgress, AcquireResult, ResourceEntry } from '../../bridge/requests/resources.ts';
import { ALL_RESOURCE_KINDS, type ResourceKind, RUNTIME_NOT_READY } from '../../bridge/vocabulary/resources.ts';

/** An entry as its provider gives it. */
export type Found = Omit<ResourceEntry, 'kind'>;

export interface ResourceProvider {
  /** Nothing while the runtime isn't ready to tell. */
  list(): Promise<readonly Found[] | undefined>;
  acquire?(id: string, onProgress: (message: string) => void): Promise<AcquireResult>;
}

/** A kind without a provider has no entries. */
export type ResourceProviders = Readonly<Partial<Record<ResourceKind, ResourceProvider>>>;

export class ResourceGateway {
  readonly #providers: ResourceProviders;
  readonly #log: Log;

  constructor(providers: ResourceProviders, log: Log) {
    this.#providers = providers;
    this.#log = log;
  }

  async enumerateAll(): Promise<Readonly<Record<ResourceKind, readonly ResourceEntry[]>>> {
    const all = await Promise.all(ALL_RESOURCE_KINDS.map(async (kind) => [kind, await this.enumerate(kind)] as const));
    return Object.fromEntries(all) as Record<ResourceKind, readonly ResourceEntry[]>;
  }

  async enumerate(kind: ResourceKind): Promise<readonly ResourceEntry[]> {
    try {
      const found = await this.#providerOf(kind)?.list();
      if (found) return found.map((entry) => ({ kind, ...entry }));
      return this.#providerOf(kind) ? [notReady(kind)] : [];
    } catch (error) {
      this.#log.warn('resource', `资源列表读取失败：${kind}`, { error: messageOf(error) });
      return [];
    }
  }

  async resolve(kind: ResourceKind, id: string): Promise<ResourceEntry | undefined> {
    return (await this.enumerate(kind)).find((entry) => entry.id === id);
  }

  /** Never fails. */
  async acquire(
    kind: ResourceKind,
    id: string,
    onProgress: (progress: AcquireProgress) => void = () => {},
  ): Promise<AcquireResult> {
    const provider = this.#providerOf(kind);
    const entries = await this.enumerate(kind);
    const entry = entries.find((one) => one.id === id);
    if (!provider?.acquire || (entry && !entry.acquirable)) return { ok: false, message: t('这一项不能在这里安装') };
    if (!entry) {
      const isStarting = entries[0]?.reason === RUNTIME_NOT_READY;
      return {
        ok: false,
        message: isStarting ? t('AI 工具箱正在启动中，请稍候再试') : t('没有找到这一项，请刷新列表'),
      };
    }
    try {
      return await provider.acquire(id, (message) => onProgress({ phase: 'installing', message }));
    } catch (error) {
      return { ok: false, message: userFacingError(error, t('安装失败')) };
    }
  }

  #providerOf(kind: ResourceKind): ResourceProvider | undefined {
    return Object.hasOwn(this.#providers, kind) ? this.#providers[kind] : undefined;
  }
}

const notReady = (kind: ResourceKind): ResourceEntry => ({
  ...{ kind, id: '', name: '', available: false, enabled: false },
  reason: RUNTIME_NOT_READY,
});
