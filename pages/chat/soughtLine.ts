// Leads to the line that the address names, such as one that was found by its words. Where it isn't read yet, earlier lines
// are, until it comes.

import { computed, type ShallowRef, watch } from 'vue';
import { succeeds } from '../notices.ts';
import { partOf } from '../place.ts';
import type { OpenChat } from './openChat.ts';

const MARKED_MS = 2000;

/** `view` scrolls, and the lines stand in its only child. As long as the calling component stands. */
export function leadToSoughtLine(chat: OpenChat, view: Readonly<ShallowRef<HTMLElement | null>>): void {
  const { lines, hasMore, isRead } = chat;
  const sought = computed(() => (isRead.value && partOf('id') === chat.id ? partOf('line') : ''));
  const position = computed(() => lines.value.findIndex(({ utterance }) => utterance?.id === sought.value));
  /** Also one that can't be found. */
  let settled = '';

  watch(
    [sought, position, hasMore],
    async ([id, index, mayComeEarlier]) => {
      if (id === '' || id === settled) return;
      if (index >= 0) {
        settled = id;
        show(view.value?.firstElementChild?.children[index]);
      } else if (mayComeEarlier && !(await succeeds(chat.readEarlier()))) settled = id;
    },
    { immediate: true, flush: 'post' },
  );
}

function show(line: Element | undefined): void {
  line?.scrollIntoView({ block: 'center' });
  line?.classList.add('sought');
  setTimeout(() => line?.classList.remove('sought'), MARKED_MS);
}
