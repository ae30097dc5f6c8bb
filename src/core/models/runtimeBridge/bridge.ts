// What features reach the agent's runtime service through, without a client of their own. The service may be absent,
// starting or down at any time: each call says what that means for it.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { record, text } from '../../../base/loose.ts';
import {
  completeText,
  completeVision,
  type TextCompletion,
  type VisionCompletion,
  type VisionReply,
} from './completions.ts';
import { type ConnectionNeeds, type RuntimeClient, RuntimeConnection } from './connection.ts';
import { PendingDeletes } from './deletes.ts';
import { RuntimeProviders, usableModels } from './providers.ts';
import { type ReminderNeeds, sendReminder } from './reminders.ts';

export interface BridgeNeeds extends ConnectionNeeds, Omit<ReminderNeeds, 'connection'> {
  readonly log: Log;
}

export interface ProviderState {
  readonly id: string;
  readonly apiKeySet: boolean;
  readonly baseUrl: string;
  readonly model: string;
}

const CREDENTIALS_TIMEOUT_MS = 30_000;
const RELOAD_TIMEOUT_MS = 10_000;

export class YelvoApiBridge {
  readonly #needs: BridgeNeeds & { readonly connection: RuntimeConnection; readonly providers: RuntimeProviders };
  readonly #deletes: PendingDeletes;

  constructor(needs: BridgeNeeds) {
    const connection = new RuntimeConnection(needs);
    this.#needs = { ...needs, connection, providers: new RuntimeProviders(connection) };
    this.#deletes = new PendingDeletes(connection, needs.log);
  }

  isReady(): boolean {
    return this.#needs.connection.isReady();
  }

  waitReady(timeoutMs = 15_000): Promise<boolean> {
    return this.#needs.connection.waitReady(timeoutMs);
  }

  getClientIfReady(): RuntimeClient | undefined {
    return this.#needs.connection.clientIfReady();
  }

  /** Fails with "[YELVO_API_…]" in front of the message while the service isn't ready, as the next four do. */
  chatCompletionsForText(options: TextCompletion): Promise<string> {
    return completeText(this.#needs, options);
  }

  chatCompletionsForVision(options: VisionCompletion): Promise<VisionReply> {
    return completeVision(this.#needs, options);
  }

  /** To a message platform's default chat. */
  sendReminder(platform: string, content: string): Promise<void> {
    return sendReminder(this.#needs, platform, content);
  }

  /** The service writes the key into the agent's settings: never while the application writes there too. */
  async postProviderCredentials(provider: string, apiKey: string, baseUrl = ''): Promise<ProviderState> {
    const body = { api_key: apiKey, ...(baseUrl.trim() && { base_url: baseUrl.trim() }) };
    const path = `/v1/models/providers/${encodeURIComponent(provider)}/credentials`;
    const state = record(await this.#needs.connection.client().post(path, body, CREDENTIALS_TIMEOUT_MS));
    return {
      id: text(state.id) || provider,
      apiKeySet: state.apiKeySet === true,
      baseUrl: text(state.baseUrl),
      model: text(state.model),
    };
  }

  getAgentDefaultProvider(): Promise<string> {
    return this.#needs.providers.activeId();
  }

  /** The provider that answers when a call names none. Nothing when that can't be told. */
  async activeProvider(): Promise<string | undefined> {
    try {
      const { id, isShadowed } = await this.#needs.providers.active();
      return isShadowed ? undefined : id || undefined;
    } catch {
      return undefined;
    }
  }

  /** As "provider/model"; none while the service isn't ready. */
  getUsableModels(): Promise<readonly string[]> {
    return usableModels(this.#needs.connection);
  }

  /** After every change of the model settings. */
  invalidateProvidersCache(): void {
    this.#needs.providers.invalidate();
  }

  /** Never fails: what can't be deleted now is deleted later. */
  deleteConversation(sessionId: string): Promise<void> {
    return this.#deletes.add(sessionId);
  }

  /** Makes the next turn read the agent's settings again; its history stays. False when the service didn't take it. */
  async reloadSessionAgent(sessionId: string): Promise<boolean> {
    const client = sessionId ? this.getClientIfReady() : undefined;
    if (!client) return false;
    try {
      await client.post(`/v1/chat/conversation/${encodeURIComponent(sessionId)}/reload-agent`, {}, RELOAD_TIMEOUT_MS);
      return true;
    } catch (error) {
      this.#needs.log.warn('yelvo-api', `[yelvo-api] reload-agent 失败 sid=${sessionId}: ${messageOf(error)}`);
      return false;
    }
  }

  /** Each time when the service has become ready. Never fails. */
  async warmProvidersCache(): Promise<void> {
    void this.#deletes.flush();
    await this.activeProvider();
  }
}
