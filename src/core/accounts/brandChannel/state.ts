// How the connection to the brand's own models stands. In memory only: each start connects anew.

import type { BrandRecord } from '../../../base/brand/record.ts';
import { t } from '../../../base/texts/translate.ts';
import type { BrandChannelModel, BrandChannelStatus } from '../../../bridge/requests/models.ts';
import { unavailable } from './failures.ts';

export type ChannelBrand = Pick<BrandRecord, 'channel' | 'productName'>;

interface Connection {
  readonly apiKey: string;
  /** Milliseconds since 1970. */
  readonly connectedAt: number;
}

export class ChannelState {
  readonly brand: ChannelBrand;
  /** What people call the channel. */
  readonly name: string;
  /** Where its models are called, connected or not; empty when the brand has none yet. */
  readonly address: string;
  /** This and the chosen one outlast a lost connection. */
  models: readonly BrandChannelModel[] = [];
  model = '';
  #connection: Connection | undefined;
  /** Why the last attempt failed. */
  #detail = '';

  constructor(brand: ChannelBrand, billingUrl: string) {
    const { apiPrefix, displayName } = brand.channel;
    this.brand = brand;
    this.name = displayName || brand.productName;
    this.address = apiPrefix && `${billingUrl}${apiPrefix}/v1`;
  }

  get apiKey(): string {
    return this.#connection?.apiKey ?? '';
  }

  /** Chats can go through it. */
  get isReady(): boolean {
    return this.address !== '' && this.apiKey !== '' && this.model !== '';
  }

  connected(connection: Connection & { readonly model: string }): void {
    this.#connection = connection;
    this.model = connection.model;
    this.#detail = '';
  }

  /** `reason`: for people; empty when nothing went wrong. */
  disconnected(reason = ''): void {
    this.#connection = undefined;
    this.#detail = reason;
  }

  status(isSignedIn = true): BrandChannelStatus {
    const reason = this.#reason(isSignedIn);
    const { channel } = this.brand;
    return {
      branded: true,
      channelId: channel.id,
      displayName: this.name,
      configured: this.address !== '',
      connected: this.#connection !== undefined,
      ready: this.isReady,
      reason,
      ...(reason === 'pending' && { detail: this.#detail }),
      baseUrl: this.#connection ? this.address : '',
      model: this.model,
      models: this.models,
      ...(this.#connection && { connectedAt: this.#connection.connectedAt }),
    };
  }

  #reason(isSignedIn: boolean): BrandChannelStatus['reason'] {
    if (this.isReady) return 'ok';
    if (this.address === '') return 'not_configured';
    if (!isSignedIn) return 'not_logged_in';
    return this.#detail === '' ? 'not_connected' : 'pending';
  }

  /** Why nobody can chat, for people who are signed in. */
  unavailableMessage(): string {
    const { name } = this;
    const { reason, detail = '' } = this.status();
    if (reason === 'not_configured') {
      return t('{name}待开通，暂时无法对话。开通后登录即自动连接，无需手动设置。', { name });
    }
    if (reason === 'pending') return unavailable(name, detail);
    return t('{name}尚未连接，请登录后在「设置 → 连接」里连接。', { name });
  }
}
