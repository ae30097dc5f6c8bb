// What pages ask of saved prompts and templates.

import { text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { PromptFavorites } from './favorites.ts';
import type { PromptTemplateStore } from './templates.ts';

/**
 * Every answer carries the list as it is after the request. `add` gets the input whole, since it
 * picks out and cuts the fields itself.
 */
export function registerPromptFavorites({ handle }: Registrar, favorites: PromptFavorites): void {
  handle('CLIENT_GROWTH_FAVORITE_LIST', () => favorites.all());
  handle('CLIENT_GROWTH_FAVORITE_ADD', (input) => favorites.add(input));
  handle('CLIENT_GROWTH_FAVORITE_REMOVE', ({ id }) => favorites.remove(text(id)));
  handle('CLIENT_GROWTH_FAVORITE_USE', ({ id }) => favorites.markUsed(text(id)));
}

/**
 * Here a page gets what the store's own methods return; only the result of `delete` is wrapped, as
 * `ok`.
 */
export function registerPromptTemplates({ handle }: Registrar, templates: PromptTemplateStore): void {
  handle('PROMPT_TEMPLATE_LIST', () => templates.list());
  handle('PROMPT_TEMPLATE_SAVE', (request) => templates.save(request));
  handle('PROMPT_TEMPLATE_DELETE', ({ id }) => ({ ok: templates.delete(text(id)) }));
}
