// The list of conversations, newest first, kept up to date by the main process.

import { computed, shallowReactive } from 'vue';
import { NEW_CHAT } from '../../src/bridge/vocabulary/places.ts';
import { type Conversation, quorvane } from '../bridge.ts';
import { openConversationId, router } from '../place.ts';

const known = shallowReactive(new Map<string, Conversation>());
const typing = shallowReactive(new Set<string>());

export const conversations = computed(() =>
  [...known.values()]
    .filter(({ status }) => status !== 'archived')
    .sort((one, other) => (one.lastMessageAt < other.lastMessageAt ? 1 : -1)),
);
export const conversationWith = (id: string): Conversation | undefined => known.get(id);
export const isTyping = (id: string): boolean => typing.has(id);

/** Gives the function that ends it. */
export function followConversations(): () => void {
  const { conversation } = quorvane;
  const endings = [
    conversation.onCreated((created) => known.set(created.id, created)),
    conversation.onUpdated((updated) => {
      if ('deleted' in updated) forget(updated.id);
      else known.set(updated.id, updated);
    }),
    conversation.onTyping(({ conversationId, typing: isTypingNow }) => noteTyping(conversationId, isTypingNow)),
  ];
  return () => {
    for (const end of endings) end();
    known.clear();
    typing.clear();
  };
}

export function noteTyping(id: string, isTypingNow: boolean): void {
  if (isTypingNow) typing.add(id);
  else typing.delete(id);
}

function forget(id: string): void {
  known.delete(id);
  typing.delete(id);
  if (openConversationId.value === id) void router.replace(NEW_CHAT);
}

export async function readConversations(): Promise<void> {
  for (const conversation of await quorvane.conversation.list()) known.set(conversation.id, conversation);
}

/** A chat with this employee in which nobody has said anything yet is used again. */
export async function startChatWith(employeeId: string): Promise<string> {
  const isUnused = ({ members, lastMessagePreview }: Conversation) =>
    members.length === 1 && members[0] === employeeId && lastMessagePreview === '';
  const chat = conversations.value.find(isUnused) ?? (await quorvane.conversation.create({ members: [employeeId] }));
  known.set(chat.id, chat);
  return chat.id;
}

/** Without a name it is called after its members. With the purpose "prompt" they write one together. */
export async function startGroup(members: readonly string[], title = '', purpose?: 'prompt'): Promise<string> {
  const group = await quorvane.conversation.create({ members, title, ...(purpose && { purpose }) });
  known.set(group.id, group);
  return group.id;
}

/** Says this in a chat of its own; gives the chat's id. */
export async function sayFirst(employeeId: string, content: string): Promise<string> {
  const id = await startChatWith(employeeId);
  await quorvane.conversation.sendMessage({ id, content, requestId: crypto.randomUUID() });
  return id;
}
