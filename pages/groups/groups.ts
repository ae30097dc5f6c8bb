// Groups of employees who discuss what the user asks, and their project manager.

import { shallowRef } from 'vue';
import { clampByWidth } from '../../src/base/displayWidth.ts';
import { t } from '../../src/base/texts/translate.ts';
import { withoutAttachments } from '../../src/bridge/vocabulary/attachments.ts';
import { type Conversation, type Employee, quorvane } from '../bridge.ts';
import { startGroup } from '../conversations/conversations.ts';
import { employees } from '../conversations/employees.ts';
import { succeeds } from '../notices.ts';

const LONGEST_TITLE = 40;
export const PROJECT_MANAGER = 'project_manager';

export const isGroup = ({ kind, members }: Conversation): boolean => kind === 'task' && members.length > 1;

export const membersOf = ({ members }: Conversation): readonly Employee[] =>
  members.flatMap((id) => employees.value.find((employee) => employee.id === id) ?? []);

/** What the project manager is called; empty until a group stands open. */
export const managerName = shallowRef('');

/** The project manager, too, listens to its name. */
export const calledIn = (group: Conversation): readonly Employee[] => [
  ...membersOf(group).filter(({ id }) => id !== PROJECT_MANAGER),
  ...(managerName.value ? [{ id: PROJECT_MANAGER, name: managerName.value }] : []),
];

export const namesOf = (members: readonly Employee[]): string => members.map(({ name }) => name).join(t('、'));

/** The first question names the chat. Gives its id. */
export async function askTogether(members: readonly string[], content: string, purpose?: 'prompt'): Promise<string> {
  const [firstLine = ''] = withoutAttachments(content).text.trim().split('\n');
  const id = await startGroup(members, clampByWidth(firstLine, LONGEST_TITLE), purpose);
  if (content) await quorvane.conversation.sendMessage({ id, content, requestId: crypto.randomUUID() });
  return id;
}

export const readManagerName = (): Promise<boolean> => keep(quorvane.pm.getName());
export const renameManager = (displayName: string): Promise<boolean> => keep(quorvane.pm.setName(displayName));

const keep = (answer: ReturnType<typeof quorvane.pm.getName>): Promise<boolean> =>
  succeeds(
    answer.then(({ displayName }) => {
      managerName.value = displayName;
    }),
  );
