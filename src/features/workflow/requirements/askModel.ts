// How the work on requirements asks a model.

import type { RequirementProgress } from '../../../bridge/requests/workflows.ts';
import { type LlmNeeds, llmOnce } from '../../../core/models/calls/llmOnce.ts';

const TIMEOUT_MS = 180_000;

/** One prompt, one reply. The prompt's first line names the form of the reply, such as `[task:checklist]`. */
export type AskModel = (prompt: string) => Promise<string>;

/** What all steps of it take. */
export interface RequirementWork {
  readonly llm?: AskModel | undefined;
  readonly onProgress?: ((progress: RequirementProgress) => void) | undefined;
  readonly signal?: AbortSignal | undefined;
}

/** The user's main model, through the runtime service: several questions at once need no agents of their own. */
export const requirementsLlm = (needs: LlmNeeds, signal?: AbortSignal): AskModel =>
  formLlm(needs, 'requirements', signal);

/** For prompts that want an answer in a fixed form. `purpose` names the asking feature in the log. */
export const formLlm =
  (needs: LlmNeeds, purpose: string, signal?: AbortSignal): AskModel =>
  (prompt) => {
    const [form = '', ...question] = prompt.split('\n');
    return llmOnce(needs, {
      purpose,
      via: 'agent-api',
      plainCompletion: true,
      temperature: 0,
      systemPrompt: form,
      prompt: question.join('\n'),
      timeoutMs: TIMEOUT_MS,
      signal,
    });
  };
