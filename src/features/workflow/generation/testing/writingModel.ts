// A model that writes what a test says, a piece at a time, and may be cut off.

import { silentLog } from '../../../../base/log/log.ts';
import type { AppConfig } from '../../../../core/accounts/appConfig.ts';
import { EngineSession } from '../../../../core/engines/session.ts';
import type { LlmNeeds } from '../../../../core/models/calls/llmOnce.ts';
import { ModelRegistry } from '../../../../core/models/catalog/registry.ts';
import { resolveEffectiveBrain } from '../../../../core/models/settings/brain.ts';

/**
 * What one prompt is answered with. The text is sent in any case; `isCut` marks it as partial,
 * while `failure` alone makes it incomplete but not partial.
 */
export interface Written {
  readonly text: string;
  readonly isCut?: boolean;
  readonly failure?: string;
}

type Reply = (prompt: string) => Written | Promise<Written>;

class WritingSession extends EngineSession {
  readonly engineId = 'writing';
  readonly #reply: Reply;

  constructor(id: string, reply: Reply) {
    super(id, silentLog);
    this.#reply = reply;
  }

  /**
   * Sends the tokens first and `complete` last, with the whole text again. If the reply function
   * throws, neither is sent and the promise rejects.
   */
  async sendMessage(prompt: string): Promise<void> {
    const { text, isCut = false, failure } = await this.#reply(prompt);
    // 90 characters arrive as 40, 40 and 10. The `s` flag keeps line breaks within the pieces; an
    // empty text sends no token.
    for (const piece of text.match(/.{1,40}/gs) ?? []) this.emit('token', { text: piece });
    // A given failure message wins over the general one for a cut text.
    const message = failure ?? (isCut ? 'cut off' : undefined);
    const stats = { tokensIn: 0, tokensOut: 0, durationMs: 0, toolsUsed: [] };
    const outcome = {
      completed: !message,
      partial: isCut,
      ...(message && { failure: { kind: 'incomplete' as const, message } }),
    };
    this.emit('complete', { finalMessage: text, stats, outcome });
  }

  /**
   * Does nothing, so a reply under way is still written to its end.
   */
  cancel(): void {}

  close(): void {
    this.setState('closed');
  }
}

/** `onAsk` answers what is asked apart from workflows, such as checklists. */
export function writingModel(write: Reply, onAsk: (prompt: string) => string = () => ''): LlmNeeds {
  const appConfig: AppConfig = { brain: { profiles: { default: { provider: 'openai', model: 'gpt-5.2' } } } };
  return {
    appConfig,
    log: silentLog,
    modelRegistry: new ModelRegistry(appConfig),
    resolveBrainForRole: (roleId) => resolveEffectiveBrain(appConfig, roleId),
    // Overrides are ignored: the brain stays as it was resolved from the configuration above.
    applyModelOverride: (brain) => brain,
    resolveSessionProvider: () => ({
      // Each session is new, but all share one `write`, so a counter kept in there runs on across
      // sessions.
      create: ({ sessionId }) => new WritingSession(sessionId, write),
      close: () => {},
    }),
    yelvoApiBridge: {
      chatCompletionsForText: async ({ messages = [] }) => onAsk(messages.map(({ content }) => content).join('\n')),
      deleteConversation: async () => {},
    },
  };
}
