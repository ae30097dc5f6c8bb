// The prompt studio and its templates. When another account comes, what is being polished ends without a word.

import { send } from '../../bridge/pushes.ts';
import type { LlmNeeds } from '../../core/models/calls/llmOnce.ts';
import { BUILTIN_ROLES, inUiLanguage } from '../../features/conversations/roles/catalogue.ts';
import { registerPromptTemplates } from '../../features/prompts/register.ts';
import { registerPromptStudio } from '../../features/prompts/studio/commands.ts';
import { PromptStudioRunner } from '../../features/prompts/studio/runner.ts';
import { PromptStudioStore } from '../../features/prompts/studio/sessions.ts';
import { studioLlm } from '../../features/prompts/studio/studioCall.ts';
import { PromptTemplateStore } from '../../features/prompts/templates.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface PromptStudioNeeds extends Pick<RuntimeNeeds, 'handlers' | 'mainWindow' | 'scope' | 'settings'> {
  /**
   * Passed on to `studioLlm` only; nothing else here asks a model.
   */
  readonly modelCalls: LlmNeeds;
}

export function openPromptStudio({ handlers, mainWindow, modelCalls, scope, settings }: PromptStudioNeeds): void {
  // One store for the whole run of the application: the runner and the commands get the same
  // object, so they see the same sessions.
  const store = new PromptStudioStore(scope);
  const runner = new PromptStudioRunner({
    store,
    llm: studioLlm(modelCalls),
    // Asks for the window at each event, not once at the start, so events go to whichever window
    // is there by then.
    tell: (event) => send(mainWindow.current(), 'PROMPT_STUDIO_EVENT', event),
    // Translates the roles at each call, so the catalogue follows the language that is set at that
    // moment.
    catalog: () => BUILTIN_ROLES.map(inUiLanguage),
  });
  // The runner isn't built anew for the next account, so work begun under the last one has to be
  // stopped here.
  settings.accountResets.onAccountReset(() => runner.cancelAllSilent());
  registerPromptStudio(handlers, { store, runner });
  registerPromptTemplates(handlers, new PromptTemplateStore(scope));
}
