// Sends a text to the chat that a message platform has as its default one.

import { CodedError } from '../../../base/codedError.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { RuntimeClient, RuntimeConnection } from './connection.ts';

/**
 * What sendReminder borrows from its surroundings. The agent's way is optional, and without it a
 * failed send simply reaches the caller.
 */
export interface ReminderNeeds {
  readonly connection: RuntimeConnection;
  readonly agentHome: () => string;
  /** The way around a service whose platforms aren't running yet. */
  readonly sendReminderViaAgent?: (home: string, platform: string, chatId: string, content: string) => Promise<void>;
}

const BINDING_TIMEOUT_MS = 10_000;
const SEND_TIMEOUT_MS = 15_000;

export async function sendReminder(needs: ReminderNeeds, channel: string, content: string): Promise<void> {
  const platform = channel === 'whatsapp_personal' ? 'whatsapp' : channel;
  // The name becomes part of the request path below, so anything but lower-case letters, digits
  // and underscores after a first letter stops here, before a request is made. "Slack" and an
  // empty name both fail.
  if (!/^[a-z][a-z0-9_]*$/.test(platform)) {
    throw new CodedError('REMINDER_CHANNEL_INVALID', t('请选择系统通知或已配置的消息平台'));
  }
  const client = needs.connection.client();
  const binding = record(await client.getRaw(`/v1/platform/bindings/${platform}`, BINDING_TIMEOUT_MS));
  const chatId = text(binding.home_channel);
  if (!chatId) {
    throw new CodedError('REMINDER_CHAT_MISSING', t('该消息平台尚未设置默认接收位置，请先在平台设置中配置'));
  }
  try {
    await send(client, platform, chatId, content);
  } catch (error) {
    const home = needs.agentHome();
    // Only a 503 whose detail names the platform runtime as not ready goes round through the
    // agent, and only when a home is known. Other errors go on unchanged.
    if (!needs.sendReminderViaAgent || !home || !isPlatformDown(error)) throw error;
    await needs.sendReminderViaAgent(home, platform, chatId, content);
  }
}

function isPlatformDown(error: unknown): boolean {
  const { status, detail } = record(error);
  return status === 503 && text(detail).includes('platform_runtime_not_ready');
}

async function send(client: RuntimeClient, platform: string, chatId: string, content: string): Promise<void> {
  const params = { platform, chat_id: chatId, content };
  const reply = record(await client.post('/acp/cluster', { verb: 'platform.send', params }, SEND_TIMEOUT_MS));
  const result = record(reply.data);
  // Silence counts as success: an "ok" reply without data passes. An "ok" reply whose data has
  // success false and error "x" fails with "x" as the message.
  if (reply.status === 'ok' && result.ok !== false && result.success !== false) return;
  const reason = text(record(reply.error).message) || text(result.error) || text(reply.message);
  throw new CodedError('REMINDER_FAILED', reason || t('提醒通知发送失败'));
}
