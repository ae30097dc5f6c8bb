// Answers pages that take over what people have set up in other assistants.

import type { Registrar } from '../../../bridge/handlers.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import { type AssistantImportNeeds, importItems, scanNow } from './importing.ts';

export function registerAssistantImportHandlers({ handle }: Registrar, needs: AssistantImportNeeds): void {
  handle('ASSISTANT_IMPORT_SCAN', () => {
    rateLimit('ASSISTANT_IMPORT_SCAN', 30);
    return scanNow(needs);
  });
  handle('ASSISTANT_IMPORT_RUN', ({ ids }) => {
    rateLimit('ASSISTANT_IMPORT_RUN', 10);
    return { results: importItems(needs, ids) };
  });
}
