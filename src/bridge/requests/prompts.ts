// Prompts that people keep to use again.

interface Favorites {
  /** The newest first. */
  readonly favorites: readonly PromptFavorite[];
}

export interface PromptRequests {
  CLIENT_GROWTH_FAVORITE_LIST: { gets: Favorites };
  CLIENT_GROWTH_FAVORITE_ADD: {
    asks: Pick<PromptFavorite, 'name' | 'prompt'> &
      Partial<Pick<PromptFavorite, 'kind' | 'roles' | 'category' | 'fromConversationId'>>;
    gets: Favorites & { readonly item: PromptFavorite };
  };
  CLIENT_GROWTH_FAVORITE_REMOVE: { asks: { readonly id: string }; gets: Favorites };
  /** Counts that it was used. */
  CLIENT_GROWTH_FAVORITE_USE: { asks: { readonly id: string }; gets: Favorites };
}

export interface PromptFavorite {
  readonly id: string;
  /** A discussion has its employees with it. */
  readonly kind: 'prompt' | 'discussion';
  readonly name: string;
  readonly prompt: string;
  readonly roles?: readonly string[];
  readonly category: string;
  readonly fromConversationId?: string;
  /** ISO 8601. */
  readonly createdAt: string;
  readonly useCount: number;
}
