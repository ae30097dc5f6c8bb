// Answers what pages ask about hooks.

import { text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { HooksService } from './hooksService.ts';

/**
 * text() makes strings of the id and the hash before the service sees them, while the hook to save
 * and the limit are handed on as they came.
 */
export function registerHooks({ handle }: Registrar, hooks: HooksService): void {
  handle('HOOKS_LIST', () => hooks.list());
  handle('HOOKS_SAVE', (hook) => hooks.save(hook));
  handle('HOOKS_DELETE', ({ id }) => hooks.remove(text(id)));
  handle('HOOKS_TRUST', ({ id, contentHash }) => hooks.trust(text(id), text(contentHash)));
  handle('HOOKS_RUNS', ({ limit }) => hooks.runs(limit));
}
