// What people look for in the whole window: places and commands, then chats, by their titles and by what was said.

import { shallowRef, watch } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import { chatAddress } from '../../src/bridge/vocabulary/places.ts';
import { quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';
import type { IconName } from '../parts/icons.ts';
import { openPlace } from '../place.ts';

const PAUSE_MS = 80;
const MAX_CHATS = 12;

export interface Found {
  readonly id: string;
  readonly icon: IconName;
  readonly name: string;
  /** Where it belongs, or the words around those that were found. */
  readonly detail?: string;
  /** Where what was looked for stands in the detail; the end is excluded. */
  readonly match?: readonly [start: number, end: number];
  readonly open: () => Promise<unknown> | undefined;
}

export const isSearchOpen = shallowRef(false);
export const sought = shallowRef('');
export const found = shallowRef<readonly Found[]>([]);
/** The chats may hold more. */
export const isFoundInPart = shallowRef(false);

export function openSearch(): void {
  sought.value = '';
  isSearchOpen.value = true;
}

watch([isSearchOpen, sought], async ([isOpen, words], _before, onCleanup) => {
  if (!isOpen) return;
  let isStale = false;
  onCleanup(() => {
    isStale = true;
  });
  const show = (all: readonly Found[]) => {
    if (!isStale) found.value = all;
  };
  await succeeds(
    (async () => {
      const places = await findPlaces(words);
      show(places);
      isFoundInPart.value = false;
      if (words.trim() === '') return;
      // While somebody types, the chats aren't read for every letter.
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      // What is found at once is shown at once.
      for (const quick of [true, false]) {
        if (isStale) return;
        const { chats, isAll } = await findChats(words, quick);
        show([...places, ...chats]);
        if (!isStale) isFoundInPart.value = !isAll && !quick;
        if (isAll) return;
      }
    })(),
  );
});

async function findPlaces(words: string): Promise<readonly Found[]> {
  const commands = await quorvane.commandPalette.search(words);
  return commands.map(({ id, label, description }) => ({
    id,
    icon: 'chevron',
    name: label,
    ...(description && { detail: description }),
    open: async () => {
      const { action } = await quorvane.commandPalette.execute(id);
      if (action) openPlace(action);
    },
  }));
}

async function findChats(
  words: string,
  quick: boolean,
): Promise<{ readonly chats: readonly Found[]; readonly isAll: boolean }> {
  const { hits, truncated } = await quorvane.conversationRuntime.search({ query: words, limit: MAX_CHATS, quick });
  const chats = hits.map(
    ({ conversationId, title, field, match, snippet, utteranceId }): Found => ({
      id: `${conversationId} ${utteranceId ?? ''}`,
      icon: 'thought',
      name: title || t('对话'),
      ...(field === 'message' && { detail: snippet, match }),
      open: async () => openPlace(chatAddress(conversationId, { line: utteranceId })),
    }),
  );
  return { chats, isAll: !truncated };
}
