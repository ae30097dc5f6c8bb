// Connects the brand's channel with the account's own key, and brings the connection back when it is lost. Whatever goes
// wrong becomes a sentence in the status.

import { list, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type {
  BrandChannelModel,
  BrandChannelModels,
  BrandChannelStatus,
  BrandChannelTest,
} from '../../../bridge/requests/models.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import { fieldText } from '../userRecord.ts';
import { errorKindOf, failureReason } from './failures.ts';
import type { ChannelState } from './state.ts';

const AUTO_RECONNECT_GAP_MS = 300_000;

export interface ConnectOptions {
  readonly preferredModel?: string;
  /** Distrusts the saved key. */
  readonly refreshKey?: boolean;
}

export type ConnectClient = Pick<ServiceAuth, 'beginRoundTrip' | 'ensureDefaultApiKey' | 'tokenWebRequest'>;

export function connectOperations(state: ChannelState, client: ConnectClient, now: () => number) {
  const { apiPrefix, defaultModel } = state.brand.channel;
  let reconnector: (() => Promise<unknown>) | undefined;
  let lastAutoReconnect = Number.NEGATIVE_INFINITY;
  let underWay: Promise<unknown> = Promise.resolve();
  let recovery: Promise<unknown> | undefined;

  async function askModels(): Promise<readonly BrandChannelModel[]> {
    const reply = await client.tokenWebRequest('GET', `${apiPrefix}/models`);
    const rows = [reply, record(reply).items, record(reply).data].find(Array.isArray);
    return list(rows)
      .map(parseModel)
      .filter(({ name }) => name !== '');
  }

  /** Fails with what the service says when it doesn't take the key. */
  const verify = (bearer: string) => client.tokenWebRequest('GET', `${apiPrefix}/v1/models`, { bearer });

  /** The saved key may be stale: then a fresh one is tried, once. */
  async function keyThatWorks(refresh: boolean): Promise<string | null> {
    const key = await client.ensureDefaultApiKey({ refresh });
    if (!key) return null;
    try {
      await verify(key);
      return key;
    } catch (error) {
      if (refresh || errorKindOf(error) !== 'reconnect') throw error;
      return keyThatWorks(true);
    }
  }

  /** The key and the model, or why there is no connection. */
  async function attempt({ preferredModel, refreshKey = false }: ConnectOptions) {
    try {
      state.models = await askModels();
      const model = pickBrandChannelModel(state.models, preferredModel || state.model, defaultModel);
      if (!model) return t('通道暂无可用对话模型');
      const apiKey = await keyThatWorks(refreshKey);
      return apiKey ? { apiKey, model } : t('未能取得账号密钥，请重新登录后再试');
    } catch (error) {
      return failureReason(error, state.name);
    }
  }

  async function connect(options: ConnectOptions): Promise<BrandChannelStatus> {
    const trip = state.address ? client.beginRoundTrip() : undefined;
    if (!trip) return state.status(false);
    const outcome = await attempt(options);
    // Nobody may go on with the key of somebody who has signed out.
    if (!trip.isCurrent()) return state.status(false);
    if (typeof outcome === 'string') state.disconnected(outcome);
    else state.connected({ ...outcome, connectedAt: now() });
    return state.status();
  }

  /** Whoever asks meanwhile waits for the same attempt. */
  function recover(): Promise<unknown> {
    recovery ??= Promise.resolve(reconnector?.()).finally(() => {
      recovery = undefined;
    });
    return recovery;
  }

  return {
    connectBrandChannel(options: ConnectOptions): Promise<BrandChannelStatus> {
      const connecting = connect(options);
      underWay = connecting;
      return connecting;
    },

    /** Connects with a fresh key and brings it to everything that runs. */
    setBrandChannelReconnector(connectAnew: () => Promise<unknown>): void {
      reconnector = connectAnew;
    },

    /** After a model has refused the key: at most every five minutes. */
    async reconnectAfterRefusal(): Promise<void> {
      if (now() - lastAutoReconnect < AUTO_RECONNECT_GAP_MS) return;
      lastAutoReconnect = now();
      await recover();
    },

    /** Before a turn: waits for a connection that is under way. Without one, each message is a new attempt. */
    async readyForTurn(): Promise<void> {
      await underWay;
      if (!state.isReady) await recover();
    },

    async listBrandChannelModels(): Promise<BrandChannelModels> {
      if (!state.address) return { ok: false, models: [], error: state.unavailableMessage() };
      try {
        state.models = await askModels();
        if (state.model) state.model = pickBrandChannelModel(state.models, state.model, defaultModel);
        return { ok: true, models: state.models };
      } catch (error) {
        return { ok: false, models: state.models, error: failureReason(error, state.name) };
      }
    },

    /** Nothing when the channel has no such model for chats. */
    setBrandChannelModel(model: string): BrandChannelStatus | undefined {
      if (!state.models.some(({ name, chat }) => chat && name === model)) return undefined;
      state.model = model;
      return state.status();
    },

    async testBrandChannel(): Promise<BrandChannelTest> {
      if (!state.isReady) return { ok: false, error: state.unavailableMessage() };
      const begin = now();
      try {
        await verify(state.apiKey);
        return { ok: true, latencyMs: now() - begin };
      } catch (error) {
        return { ok: false, error: failureReason(error, state.name) };
      }
    },
  };
}

/** The first of the wanted ones that can chat, else the first that can; empty when none can. */
function pickBrandChannelModel(models: readonly BrandChannelModel[], ...wanted: readonly string[]): string {
  const chats = models.filter(({ chat }) => chat).map(({ name }) => name);
  return wanted.find((name) => chats.includes(name)) ?? chats[0] ?? '';
}

function parseModel(stored: unknown): BrandChannelModel {
  const row = record(stored);
  const price = (name: string) => fieldText(row[name]) || null;
  return {
    name: text(row.modelName).trim(),
    chat: (row.quotaType ?? 'per_token') === 'per_token',
    inputCnyPer1M: price('inputPriceCnyPer1M'),
    outputCnyPer1M: price('outputPriceCnyPer1M'),
    cachedInputCnyPer1M: price('cachedInputPriceCnyPer1M'),
    perRequestCny: price('pricePerRequestCny'),
  };
}
