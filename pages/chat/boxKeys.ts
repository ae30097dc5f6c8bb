// What the keys do that people chose for the message box and for the chat around it.

import { onKeyAction } from '../keyboard.ts';
import { isPressed } from '../keymap.ts';
import { succeeds } from '../notices.ts';
import type { OpenChat } from './openChat.ts';

/** Takes the keys pressed in the box. */
export function boxKeys(chat: OpenChat): (event: KeyboardEvent) => void {
  const { draft, isBusy } = chat;
  onKeyAction('copyLastReply', () => {
    const reply = chat.utterances.value.findLast(({ speakerId, kind }) => speakerId !== 'user' && kind !== 'system');
    if (reply) void succeeds(navigator.clipboard.writeText(reply.content));
  });
  const walk = sentBefore(chat);

  return (event) => {
    // While a word is being composed, keys pick it.
    if (event.isComposing) return;
    if (isPressed(event, 'send') || (isPressed(event, 'steer') && isBusy.value)) void chat.send();
    else if (isPressed(event, 'newline')) {
      // With these the browser begins one by itself.
      if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey && !event.altKey) return;
      document.execCommand('insertText', false, '\n');
    } else if (isPressed(event, 'stop')) {
      // Whatever lies over the page closes first.
      if (!isBusy.value || document.querySelector(':popover-open')) return;
      void chat.stop();
    } else {
      const step = isPressed(event, 'historyPrev') ? 1 : isPressed(event, 'historyNext') ? -1 : 0;
      const text = step && walk(draft.value, step);
      if (typeof text !== 'string') return;
      draft.value = text;
    }
    event.preventDefault(); // nothing else happens with it
  };
}

/** Steps through what the user has sent, from an empty box on; nothing when the key means something else there. */
function sentBefore({ utterances }: OpenChat) {
  let steps = 0;
  return (draft: string, step: 1 | -1): string | undefined => {
    const sent = utterances.value.filter(({ speakerId }) => speakerId === 'user').map(({ content }) => content);
    const shown = steps > 0 ? sent.at(-steps) : '';
    if (draft !== shown) steps = 0;
    if (draft !== (steps > 0 ? shown : '')) return undefined;
    const next = steps + step;
    if (next < 0 || next > sent.length) return undefined;
    steps = next;
    return next > 0 ? sent.at(-next) : '';
  };
}
