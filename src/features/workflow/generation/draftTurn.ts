// One turn of a model that writes a workflow. Whoever adds a word or stops the generation aborts it.

import { ChannelReplyError, channelReplyError } from '../../../base/billing/channelReplyError.ts';
import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { redactSecrets } from '../../../base/log/redaction.ts';
import { getLocale } from '../../../base/texts/translate.ts';
import { CutOffReply } from '../../../core/models/calls/engineChat.ts';
import { type LlmNeeds, llmOnce } from '../../../core/models/calls/llmOnce.ts';
import { humanizeReplyError } from '../../../core/models/calls/replyErrors.ts';
import type { StreamedReply } from './continuation.ts';
import { makeGenerationRestartError, type RegisterAbort } from './interjection.ts';

const TIMEOUT_MS = 600_000;

export interface DraftTurn {
  readonly systemPrompt: string;
  readonly prompt: string;
  /** Hears all that the turn has written so far. */
  readonly onText: (written: string) => void;
  readonly registerAbort: RegisterAbort;
}

/** Throws the error that asks for a new start when it was aborted. */
export async function draftTurn(llm: LlmNeeds, turn: DraftTurn): Promise<StreamedReply> {
  const { systemPrompt, prompt, onText, registerAbort } = turn;
  const controller = new AbortController();
  const { signal } = controller;
  let streamed = '';
  try {
    // A word that came earlier aborts it here: then nothing is sent.
    registerAbort(() => controller.abort(makeGenerationRestartError()));
    signal.throwIfAborted();
    const final = await llmOnce(llm, {
      purpose: 'workflow-generation',
      systemPrompt,
      prompt,
      plainCompletion: true,
      thinkingTask: 'json_output',
      responseLocale: getLocale(),
      timeoutMs: TIMEOUT_MS,
      signal,
      onText: (written) => {
        if (signal.aborted) return;
        streamed = written;
        onText(written);
      },
    });
    const refusal = final === '' && channelReplyError(streamed);
    if (refusal) throw refusal;
    return { final, streamed, cut: false };
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof CutOffReply) return { final: error.final, streamed: error.streamed, cut: true };
    if (error instanceof ChannelReplyError) {
      const raw = redactSecrets(error.raw).slice(0, 300);
      llm.log.warn('workflowGenerator', '模型回复是通道错误提示，按失败处理', { raw });
    }
    throw error instanceof CodedError
      ? error
      : new CodedError('WORKFLOW_GENERATE_FAILED', humanizeReplyError(messageOf(error)));
  } finally {
    release(registerAbort);
  }
}

function release(registerAbort: RegisterAbort): void {
  try {
    registerAbort(null);
  } catch {
    // The turn is over, whoever hears of it.
  }
}
