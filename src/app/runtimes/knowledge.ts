// What the company's own papers say: kept in the account's knowledge folder, for people and for employees.

import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { t } from '../../base/texts/translate.ts';
import { broadcast } from '../../bridge/pushes.ts';
import { type LlmNeeds, llmOnce } from '../../core/models/calls/llmOnce.ts';
import type { YelvoApiProc } from '../../core/runtime/service.ts';
import { remoteEmbedders } from '../../features/knowledge/embedders.ts';
import { registerKnowledgeBaseHandlers } from '../../features/knowledge/register.ts';
import { KnowledgeService } from '../../features/knowledge/service.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

const PURPOSE = 'knowledge-facts';
const LONGEST_ANSWER_MS = 90_000;
/** By then the window stands, and hardly anybody has asked anything yet. */
const PREPARE_AFTER_MS = 5000;

export interface KnowledgeNeeds extends Pick<RuntimeNeeds, 'backgroundWork' | 'desktop' | 'handlers' | 'scope'> {
  readonly modelCalls: LlmNeeds;
  readonly yelvoApiProc: YelvoApiProc | null;
}

export function openKnowledge({ backgroundWork, desktop, handlers, modelCalls, scope, yelvoApiProc }: KnowledgeNeeds): {
  readonly knowledge: KnowledgeService;
} {
  const knowledge: KnowledgeService = new KnowledgeService({
    scope,
    log: desktop.log,
    askModel: (prompt, signal) =>
      llmOnce(modelCalls, {
        ...{
          purpose: PURPOSE,
          systemPrompt: `[task:${PURPOSE}]`,
          via: 'agent-api',
          plainCompletion: true,
          jsonObject: true,
          temperature: 0,
        },
        ...{ tier: 'economy', prompt, signal, timeoutMs: LONGEST_ANSWER_MS },
      }),
    embedders: remoteEmbedders(yelvoApiProc),
    onEvent: (event) => {
      broadcast('KNOWLEDGE_EVENT', event);
      backgroundWork.note(t('阅读公司资料'), knowledge.builder.busy());
    },
  });
  onAppWillQuit('knowledge-base-watch', () => knowledge[Symbol.dispose]());
  registerKnowledgeBaseHandlers(handlers, { service: knowledge, system: desktop.host.system });
  // What keeps it from being opened is told to whoever needs it.
  setTimeout(() => void knowledge.prepare().catch(() => {}), PREPARE_AFTER_MS).unref();
  return { knowledge };
}
