// What pages ask of saved prompts.

import { text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { PromptFavorites } from './favorites.ts';

export function registerPromptFavorites({ handle }: Registrar, favorites: PromptFavorites): void {
  handle('CLIENT_GROWTH_FAVORITE_LIST', () => favorites.all());
  handle('CLIENT_GROWTH_FAVORITE_ADD', (input) => favorites.add(input));
  handle('CLIENT_GROWTH_FAVORITE_REMOVE', ({ id }) => favorites.remove(text(id)));
  handle('CLIENT_GROWTH_FAVORITE_USE', ({ id }) => favorites.markUsed(text(id)));
}
