// Asks a model in the role of somebody on the panel.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { getLocale, t } from '../../../base/texts/translate.ts';
import { type LlmNeeds, llmOnce } from '../../../core/models/calls/llmOnce.ts';
import { GENERAL_ASSISTANT } from '../../conversations/conversation.ts';
import type { StudioCall } from './runner.ts';

/**
 * Three minutes, handed to llmOnce as timeoutMs.
 */
const STUDIO_CALL_IDLE_TIMEOUT_MS = 180_000;
/**
 * Tested against the error's message without regard to case. The last alternative lets anything,
 * line breaks included, stand between "not" and "ready", so "not yet ready" matches as well.
 */
const notReady = /SessionProvider|engineRegistry|未就绪|API key|api_key|未配置|not[\s\S]*ready/i;

export const studioLlm =
  (needs: LlmNeeds) =>
  async ({ role, systemPrompt, prompt, signal }: StudioCall): Promise<string> => {
    // The form becomes the first line of the system prompt, as in "[task:prompt-studio-host]" for
    // the host.
    const form = role.kind === 'host' ? 'prompt-studio-host' : 'prompt-studio';
    try {
      return await llmOnce(needs, {
        purpose: 'prompt-studio',
        prompt,
        roleId: role.roleId ?? GENERAL_ASSISTANT,
        systemPrompt: `[task:${form}]\n${systemPrompt}`,
        responseLocale: getLocale(),
        plainCompletion: true,
        thinkingTask: 'single_chat',
        timeoutMs: STUDIO_CALL_IDLE_TIMEOUT_MS,
        signal,
      });
    } catch (error) {
      // The abort is looked at first, so a stopped call keeps its own error even when the message
      // would match. Errors that don't match go on unchanged, and the rest become MODEL_NOT_READY.
      if (signal.aborted || !notReady.test(messageOf(error))) throw error;
      throw new CodedError('MODEL_NOT_READY', t('AI 大脑尚未就绪，请到「设置 → 模型配置」完成配置后重试'));
    }
  };
