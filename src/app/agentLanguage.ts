// The agent's service learns which language people read: their own choice as soon as it can hear it, and otherwise what
// the system asks for, each time it starts.

import { messageOf } from '../base/errors/messageOf.ts';
import type { Log } from '../base/log/log.ts';
import {
  flushPendingUserLocale,
  getMainLocaleState,
  hostLocaleStateFromOs,
  type MainLocaleState,
  markPendingUserLocale,
  observeOsUiLocale,
} from '../base/texts/mainLocale.ts';
import type { AgentLocaleResult } from '../bridge/requests/app.ts';
import { type LocaleService, syncAgentLocale } from '../core/runtime/agentLocale.ts';
import type { YelvoApiProc } from '../core/runtime/service.ts';

export interface AgentLanguageNeeds {
  /** Best first, as the system has them now. */
  readonly preferredLanguages: () => readonly string[];
  readonly log: Log;
}

export class AgentLanguage {
  readonly #needs: AgentLanguageNeeds;
  #service: LocaleService | undefined;

  constructor(needs: AgentLanguageNeeds) {
    this.#needs = needs;
  }

  /** Null while nobody can be told. */
  readonly sync = (state: MainLocaleState): Promise<AgentLocaleResult | null> => syncAgentLocale(this.#service, state);

  follow(service: LocaleService & Pick<YelvoApiProc, 'on'>): void {
    this.#service = service;
    // The last run may have ended before it could tell.
    const { locale, source } = getMainLocaleState();
    if (source === 'config') markPendingUserLocale(locale);
    service.on('status', ({ status }) => {
      if (status === 'ready') void this.#tell();
    });
  }

  async #tell(): Promise<void> {
    const { log, preferredLanguages } = this.#needs;
    try {
      const chosen = await flushPendingUserLocale(this.sync);
      if (chosen) {
        log.info('i18n', '已补投用户手选语言到 agent', toLog(chosen));
        return;
      }
      const observed = await this.sync(hostLocaleStateFromOs(observeOsUiLocale({ preferredLanguages })));
      if (observed) log.info('i18n', 'OS 语言已下发到 agent (ready)', { ...toLog(observed), ...observed.systemPage });
    } catch (error) {
      const message = '语言下发到 agent 失败（不阻塞启动，下次 ready 再试）';
      log.warn('i18n', message, { error: messageOf(error) });
    }
  }
}

const toLog = ({ effectiveLocale, layer, requestedLocale }: AgentLocaleResult) => ({
  requested: requestedLocale,
  effective: effectiveLocale,
  layer,
});
