// Compiled, never run: what doesn't fit a declaration doesn't compile. Each line below it is such a mistake.

import { IPC_CHANNELS } from '../channels/index.ts';
import type { Registrar } from '../handlers.ts';
import type { bridgeMethods } from '../methods/index.ts';
import type { Methods } from '../methods/pageMethods.ts';
import { ask, copied, fields, planned } from '../methods/row.ts';
import { broadcast } from '../pushes.ts';
import type { PushName, RequestName } from './index.ts';

/** Every declaration has its channel. */
export const channels: Readonly<Record<RequestName | PushName, string>> = IPC_CHANNELS;

export function rows() {
  ask('CONVERSATION_RENAME', fields('conversationId', 'title'));
  // @ts-expect-error: a misspelt field
  ask('CONVERSATION_RENAME', fields('conversationId', 'titel'));
  // @ts-expect-error: a field is left out
  ask('CONVERSATION_RENAME', fields('conversationId'));
  // @ts-expect-error: nothing is sent
  ask('CONVERSATION_RENAME');
  // @ts-expect-error: nobody has declared it
  ask('CRON_TASK_SAVE', copied);
  // @ts-expect-error: it isn't planned any more
  planned.ask('CONVERSATION_RENAME', copied);
}

export function handlers({ handle }: Registrar) {
  handle('APPROVAL_APPROVE', ({ id }) => ({ ok: id === 'a' }));
  // @ts-expect-error: a misspelt field
  handle('APPROVAL_APPROVE', ({ ids }) => ({ ok: ids === 'a' }));
  // @ts-expect-error: what was sent is used unread
  handle('APPROVAL_APPROVE', ({ id }) => ({ ok: id.startsWith('a') }));
  // @ts-expect-error: another answer
  handle('APPROVAL_APPROVE', () => ({ done: true }));
  // @ts-expect-error: another push
  broadcast('CONVERSATION_TYPING', { conversationId: 'a', typing: 'yes', speakerName: '' });
}

export async function pages({ conversation, conversationRuntime, ...quorvane }: Methods<typeof bridgeMethods>) {
  const renamed = await conversationRuntime.rename('a', 'Budget');
  renamed.title.trim();
  // @ts-expect-error: the title is missing
  await conversationRuntime.rename('a');
  // @ts-expect-error: an unknown method
  await conversation.pin('a');
  // @ts-expect-error: a planned method
  await conversationRuntime.fork({});
  // @ts-expect-error: a group without a method that is ready
  await quorvane.cronTask.list();
  // @ts-expect-error: another field of the answer
  for (const { name } of await conversation.list()) name.trim();
  // @ts-expect-error: a mode that doesn't exist
  await conversationRuntime.setMode('a', 'autopilot');
}
