// What pages ask about translations of a conversation's content. A run never throws: when nothing may be sent to the
// model, or something goes wrong, it says so and lists every item as not translated.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Log } from '../../../base/log/log.ts';
import { list, record, text } from '../../../base/loose.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { TranslationItem, TranslationResult } from '../../../bridge/requests/translations.ts';
import type { ContentTranslateService } from '../../../core/models/translation/service.ts';

const MAX_ITEMS = 300;
const MAX_ID = 300;
const MAX_OWNER = 200;

export interface TranslationNeeds {
  readonly translations: Pick<ContentTranslateService, 'state' | 'setConsent' | 'translate'>;
  /** Whether a data source must not leave the company, and the model that translates is outside. */
  readonly translationBlockedByResidency: () => Promise<boolean>;
  readonly log: Log;
}

export function registerContentTranslateHandlers({ handle }: Registrar, needs: TranslationNeeds): void {
  const { translations, translationBlockedByResidency, log } = needs;
  handle('CONTENT_TRANSLATE_STATE', ({ conversationId, locale, items }) =>
    translations.state(text(conversationId).trim(), text(locale), itemsOf(items)),
  );
  handle('CONTENT_TRANSLATE_CONSENT', ({ conversationId, locale, consent }) => ({
    ok: translations.setConsent(text(conversationId).trim(), text(locale), consent),
  }));
  handle('CONTENT_TRANSLATE_RUN', async ({ conversationId, locale, items, manual }): Promise<TranslationResult> => {
    const wanted = itemsOf(items);
    const refused = (reason: 'residency' | 'error') => {
      return { ok: false, reason, translations: {}, failed: wanted.map(({ id }) => id) };
    };
    try {
      if (await translationBlockedByResidency()) return refused('residency');
      return await translations.translate(text(conversationId).trim(), text(locale), wanted, manual === true);
    } catch (error) {
      log.warn('content-translate', 'translate failed', { message: messageOf(error).slice(0, 200) });
      return refused('error');
    }
  });
}

export function itemsOf(sent: unknown): readonly TranslationItem[] {
  return list(sent)
    .map(record)
    .filter(({ id, text: content }) => text(id) !== '' && typeof content === 'string')
    .slice(0, MAX_ITEMS)
    .map(({ id, text: content, batch, owner, user }) => ({
      id: text(id).slice(0, MAX_ID),
      text: text(content),
      ...(batch === true && { batch }),
      ...(text(owner) && { owner: text(owner).slice(0, MAX_OWNER) }),
      ...(user === true && { user }),
    }));
}
