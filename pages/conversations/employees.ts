// The AI employees with whom people can chat.

import { shallowRef } from 'vue';
import { type Conversation, type Employee, quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';

export const employees = shallowRef<readonly Employee[]>([]);

export async function readEmployees(): Promise<void> {
  employees.value = await quorvane.expertList();
}

/** Gives the function that ends it. */
export const followEmployees = (): (() => void) => quorvane.onExpertsChanged(() => void succeeds(readEmployees()));

/** Also of an employee who has been deleted since. */
export function employeeOf({ id: chatId, kind, members, deletedRole, title }: Conversation): Employee {
  // A group has a face of its own.
  if (kind === 'task' && members.length > 1) return { id: chatId, name: title };
  const [id = ''] = members;
  return employees.value.find((employee) => employee.id === id) ?? { id, name: deletedRole?.name ?? title };
}
