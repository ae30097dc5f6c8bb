// Which provider answers when a call names none, and which models can be used now, as the runtime service has them.

import { type Loose, list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import { endpointKey } from '../catalog/addresses.ts';
import { failure, type RuntimeConnection } from './connection.ts';

export interface ActiveProvider {
  /** Empty while the agent has no model. */
  readonly id: string;
  /** The settings hold another address for it than the service uses: a channel of the same name is in the way. */
  readonly isShadowed: boolean;
}

export class RuntimeProviders {
  readonly #connection: RuntimeConnection;
  #active: Promise<ActiveProvider> | undefined;

  constructor(connection: RuntimeConnection) {
    this.#connection = connection;
  }

  /** Asked once, until the providers change. A failed answer isn't kept. */
  active(): Promise<ActiveProvider> {
    if (this.#active) return this.#active;
    const asked = this.#ask();
    this.#active = asked;
    asked.catch(() => {
      if (this.#active === asked) this.#active = undefined;
    });
    return asked;
  }

  async activeId(): Promise<string> {
    const { id } = await this.active();
    if (id) return id;
    throw failure('NO_PROVIDER', t('agent 未配置默认模型(config.yaml model.provider 为空):去「设置 → AI 模型」配置'));
  }

  /** An answer that is still on its way is for those who wait for it, nobody else. */
  invalidate(): void {
    this.#active = undefined;
  }

  async #ask(): Promise<ActiveProvider> {
    const reply = record(await this.#connection.client().getRaw('/v1/models/providers'));
    const active = record(reply.active);
    const id = text(active.provider).trim();
    const saved = endpointKey(text(record(record(reply.configured)[id]).base_url));
    const used = endpointKey(text(active.base_url));
    return { id, isShadowed: saved !== '' && used !== '' && saved !== used };
  }
}

/** As "provider/model"; empty while the service isn't ready. */
export async function usableModels(connection: RuntimeConnection): Promise<readonly string[]> {
  const client = connection.clientIfReady();
  if (!client) return [];
  const [chat, catalog] = await Promise.allSettled([
    client.get('/v1/chat/providers'),
    client.get('/v1/models/catalog'),
  ]);
  const offered = chat.status === 'fulfilled' ? list(record(chat.value).providers).map(record) : [];
  const providers = offered.filter(({ enabled, configured }) => enabled !== false && configured !== false);
  const known = catalog.status === 'fulfilled' ? list(record(catalog.value).models) : [];
  const configured = new Set(providers.map(providerId));
  return [...new Set([...providers.flatMap(modelsOf), ...known.flatMap((model) => servedModel(model, configured))])];
}

const providerId = (provider: Loose) => text(provider.slug) || text(provider.name) || text(provider.id);
const qualified = (provider: string, model: string) => (model.includes('/') ? model : `${provider}/${model}`);

function modelsOf(provider: Loose): readonly string[] {
  const names = list(provider.models ?? provider.modelList).map((model) => {
    const { id, name, model: other } = record(model);
    return text(model) || text(id) || text(name) || text(other);
  });
  return names.filter(Boolean).map((name) => qualified(providerId(provider), name));
}

function servedModel(model: unknown, configured: ReadonlySet<string>): readonly string[] {
  const entry = record(model);
  const id = text(model) || text(entry.id) || text(entry.name) || text(entry.model);
  const others = [...list(entry.providers), ...list(entry.alsoServedBy ?? entry.servedBy)];
  const servers = [entry.provider, entry.preferredProvider, ...others]
    .map((server) => text(server) || providerId(record(server)))
    .filter(Boolean);
  const server = servers.find((name) => configured.has(name));
  if (id && server) return [qualified(server, id)];
  return id && configured.size === 0 && servers.length === 0 ? [id] : [];
}
