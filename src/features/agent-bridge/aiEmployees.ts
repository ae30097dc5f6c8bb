// Who works for the user: the employees that have a chat, and those that the user made without ever talking to them.

import type { Conversation } from '../../bridge/requests/conversations.ts';
import { inUiLanguage, type LoadedRole } from '../conversations/roles/catalogue.ts';

export interface AiEmployee {
  readonly id: string;
  readonly name: string;
  readonly department: string;
  readonly inUse: boolean;
  /** In how many chats. */
  readonly hiredCount: number;
}

/** Chats that came from a messaging platform don't count, nor do those whose employee was deleted. */
export function listAiEmployees(
  conversations: readonly Conversation[],
  roles: readonly LoadedRole[],
): readonly AiEmployee[] {
  const known = new Map(roles.map((role) => [role.id, inUiLanguage(role)]));
  const chats = new Map<string, number>();
  for (const { deletedRole, kind, members, origin } of conversations) {
    const [id] = members;
    if (kind === 'single' && id && !origin && !deletedRole) chats.set(id, (chats.get(id) ?? 0) + 1);
  }
  const made = roles.filter(({ id, source }) => source === 'custom' && !chats.has(id)).map(({ id }) => id);
  return [...chats.keys(), ...made].map((id) => {
    const { department = '', name = id } = known.get(id) ?? {};
    return { id, name, department, inUse: chats.has(id), hiredCount: chats.get(id) ?? 0 };
  });
}
