// What the main window shows beside the list of conversations.

import { shallowRef } from 'vue';

export type Place =
  /** Until the conversations are there. */
  | { readonly name: 'start' }
  | { readonly name: 'new-chat' }
  | { readonly name: 'settings' }
  | { readonly name: 'chat'; readonly conversationId: string };

export const place = shallowRef<Place>({ name: 'start' });

/** In a narrow window the list lies over the place and goes when one is chosen. */
export const isListOpen = shallowRef(false);

export function go(to: Place): void {
  place.value = to;
  isListOpen.value = false;
}
