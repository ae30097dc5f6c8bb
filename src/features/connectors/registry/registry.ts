// The connectors that the vendor publishes: one index, and a manifest for each that is fetched when somebody wants it. The
// last index stays on disk, so that the market opens at once and without a network.

import { readFileSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { parse } from 'yaml';
import { CodedError } from '../../../base/codedError.ts';
import { CODE_HOSTS } from '../../../base/codeHosts.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import type { Log } from '../../../base/log/log.ts';
import { isRecord, jsonIn, type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { httpGetBuffer } from '../../skills/archives/download.ts';
import type { ConnectorCatalogEntry } from '../catalog/catalog.ts';
import { enforcedVariablesOf } from './enforcedVariables.ts';
import { AGENT_LAUNCHER, type McpRegistryItem, toRegistryItems } from './items.ts';
import { manifestToCatalogEntry } from './manifest.ts';

const CACHE_TTL_MS = 6 * 60 * 60_000;
const FAILURE_TTL_MS = 10 * 60_000;
const REPOSITORY = 'quorvane-mcp-registry';
const BRANCH = 'master';
const INDEX = 'registry.json';
const MANIFEST = 'mcp.yaml';

export interface RegistryList {
  readonly items: readonly McpRegistryItem[];
  /** "cache": it couldn't be asked anew. */
  readonly source: 'remote' | 'cache' | 'none';
  /** Milliseconds since 1970. */
  readonly fetchedAt: number;
  readonly error?: string;
}

export interface RegistryNeeds {
  readonly cacheFile: string;
  /** Where the files lie, unless the environment names another place; without either, on the public code host. */
  readonly base?: () => string;
  readonly env?: Readonly<Record<string, string | undefined>>;
  readonly now?: () => number;
  readonly get?: (url: string) => Promise<Buffer>;
  readonly agentExecutable?: () => string | undefined;
  /** Gets the records of all servers whenever they were read. */
  readonly onServers?: (servers: readonly Loose[]) => void;
  readonly log: Log;
}

const none: readonly Loose[] = [];

interface Cached {
  readonly fetchedAt: number;
  readonly body: string;
}

export class McpRegistry {
  /** Undefined before the first load. */
  #servers: readonly Loose[] | undefined;
  #items: readonly McpRegistryItem[] = [];
  #failure: { readonly at: number; readonly answer: RegistryList } | undefined;
  #onDisk:
    | { readonly stamp: string; readonly servers: readonly Loose[]; readonly items: readonly McpRegistryItem[] }
    | undefined;
  readonly #needs: RegistryNeeds;
  readonly #now: () => number;

  constructor(needs: RegistryNeeds) {
    this.#needs = needs;
    this.#now = needs.now ?? Date.now;
  }

  /** Of a file of the registry. */
  url(path: string): string {
    const { base, env = process.env } = this.#needs;
    const own = env.QUORVANE_MCP_REGISTRY_BASE?.trim().replace(/\/+$/, '');
    if (own) return `${own}/${path}`;
    const encoded = path.split('/').map(encodeURIComponent).join('/');
    const { main, owner } = CODE_HOSTS.gitee;
    const token = env.QUORVANE_MCP_REGISTRY_TOKEN?.trim();
    if (token) {
      const query = `ref=${BRANCH}&access_token=${encodeURIComponent(token)}`;
      return `https://${main}/api/v5/repos/${owner}/${REPOSITORY}/raw/${encoded}?${query}`;
    }
    return `${base?.() ?? `https://${main}/${owner}/${REPOSITORY}/raw/${BRANCH}`}/${encoded}`;
  }

  /** Tokens stand in no error. */
  async fetch(path: string): Promise<Buffer> {
    const url = this.url(path);
    const { get = httpGetBuffer } = this.#needs;
    try {
      return await (url.startsWith('file://') ? readFile(fileURLToPath(url)) : get(url));
    } catch (error) {
      throw new Error(messageOf(error).replace(/(access_token=)[^&\s]*/g, '$1***'));
    }
  }

  /** All records that are known without a network, withdrawn ones too. */
  knownServers(): readonly Loose[] {
    return this.#servers ?? this.#fromDisk()?.servers ?? none;
  }

  /** What the market offers, as far as it is known without a network. */
  cachedItems(): readonly McpRegistryItem[] {
    return this.#items.length > 0 ? this.#items : (this.#fromDisk()?.items ?? []);
  }

  /** Never fails: without an answer it gives what it has, and why. */
  async list(refresh = false): Promise<RegistryList> {
    const answer = await this.#list(refresh);
    if (answer.source !== 'remote') return answer;
    try {
      this.#needs.onServers?.(this.#servers ?? []);
    } catch (error) {
      this.#needs.log.warn('mcp-doctor', '检查已装连接器失败', { error: messageOf(error) });
    }
    return answer;
  }

  async #list(refresh: boolean): Promise<RegistryList> {
    const cached = this.#readCache();
    const now = this.#now();
    if (!refresh && cached && now - cached.fetchedAt < CACHE_TTL_MS) {
      const items = this.#loadCached(cached);
      if (items) return { items, source: 'remote', fetchedAt: cached.fetchedAt };
    }
    if (!refresh && this.#failure && now - this.#failure.at < FAILURE_TTL_MS) return this.#failure.answer;
    try {
      const body = (await this.fetch(INDEX)).toString('utf8');
      const items = this.#load(body);
      this.#failure = undefined;
      const fetchedAt = this.#now();
      this.#writeCache({ fetchedAt, body });
      return { items, source: 'remote', fetchedAt };
    } catch (failure) {
      const error = messageOf(failure);
      const items = cached && this.#loadCached(cached);
      const answer: RegistryList =
        cached && items
          ? { items, source: 'cache', fetchedAt: cached.fetchedAt, error }
          : { items: [], source: 'none', fetchedAt: 0, error };
      const details = { error, fallback: answer.source };
      this.#needs.log.warn('mcp-doctor', 'MCP 注册表拉取失败，本次不检查已装连接器', details);
      this.#failure = { at: this.#now(), answer };
      return answer;
    }
  }

  /** What has to be filled in for one of them. Fails with a sentence for people. */
  async entry(name: string): Promise<ConnectorCatalogEntry> {
    if (!this.#servers) await this.list();
    const item = this.#items.find((one) => one.name === name);
    const server = this.#servers?.find((one) => one.name === name);
    const path = text(server?.path);
    if (!item || !server || path === '') {
      throw new CodedError('NOT_IN_MARKET', t('MCP 市场里没有「{p0}」', { p0: name }));
    }
    const manifest = await this.fetch(`${path}/${MANIFEST}`);
    const file = list(server.files)
      .map(record)
      .find((each) => each.path === MANIFEST);
    if (text(file?.sha256) !== sha256Hex(manifest)) {
      const message = t('「{p0}」的清单和市场索引对不上，可能刚更新过，请刷新后再试', { p0: item.displayName });
      throw new CodedError('MANIFEST_CHANGED', message);
    }
    const needsAgent = item.runtime.kind === 'stdio' && item.runtime.command === AGENT_LAUNCHER;
    return manifestToCatalogEntry(parse(manifest.toString('utf8')), item, {
      agentExecutable: needsAgent ? this.#needs.agentExecutable?.() : undefined,
      enforcedEnv: enforcedVariablesOf(server),
    });
  }

  #load(body: string): readonly McpRegistryItem[] {
    const read = readIndex(body);
    this.#servers = read.servers;
    this.#items = read.items;
    return read.items;
  }

  #loadCached({ body }: Cached): readonly McpRegistryItem[] | undefined {
    try {
      return this.#load(body);
    } catch {
      return undefined; // as if there were none
    }
  }

  #readCache(): Cached | undefined {
    try {
      const { body, fetchedAt } = record(jsonIn(readFileSync(this.#needs.cacheFile, 'utf8')));
      return typeof body === 'string' && typeof fetchedAt === 'number' ? { body, fetchedAt } : undefined;
    } catch {
      return undefined; // never fetched
    }
  }

  #writeCache(cached: Cached): void {
    try {
      writeFileAtomicSync(this.#needs.cacheFile, JSON.stringify(cached));
    } catch {
      // The next start asks again.
    }
  }

  /** Parsed once for each state of the file. */
  #fromDisk() {
    try {
      const { mtimeMs, size } = statSync(this.#needs.cacheFile);
      const stamp = `${mtimeMs}:${size}`;
      if (this.#onDisk?.stamp !== stamp) this.#onDisk = { stamp, ...readIndex(this.#readCache()?.body ?? '') };
      return this.#onDisk;
    } catch {
      return undefined;
    }
  }
}

function readIndex(body: string) {
  const index = jsonIn(body);
  const items = toRegistryItems(index);
  return { items, servers: list(record(index).servers).filter(isRecord) };
}
