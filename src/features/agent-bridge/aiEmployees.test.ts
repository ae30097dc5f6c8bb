/*
 * Runs listAiEmployees once over a mix of chats and roles and checks who is listed, in what order
 * and with how many chats.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Conversation } from '../../bridge/requests/conversations.ts';
import type { LoadedRole } from '../conversations/roles/catalogue.ts';
import { listAiEmployees } from './aiEmployees.ts';

test('those with chats come first, then those that the user made; others of the catalogue work for nobody', () => {
  const chat = (members: string[], more = {}) => ({ kind: 'single', members, ...more }) as unknown as Conversation;
  const role = (id: string, source: string) =>
    ({ id, name: `The ${id}`, description: '', department: 'law', source }) as LoadedRole;
  // Two of the legal chats count. The others fail by platform origin, by kind or by deleted role,
  // so tax and fired end up with none.
  const chats = [
    chat(['legal']),
    chat(['gone']),
    chat(['legal']),
    chat(['legal'], { origin: { platform: 'weixin' } }),
    chat(['tax'], { origin: { platform: 'weixin' } }),
    chat(['tax', 'legal'], { kind: 'task' }),
    chat(['fired'], { deletedRole: { id: 'fired' } }),
  ];
  // Mine stands before legal here, yet comes last in the result because it has no chat.
  const roles = [role('mine', 'custom'), role('tax', 'bundled'), role('legal', 'custom')];
  const employees = listAiEmployees(chats, roles);
  // 'gone' has no role, so its id serves as the name.
  assert.deepEqual(
    employees.map(({ hiredCount, inUse, name }) => [name, inUse, hiredCount]),
    [
      ['The legal', true, 2],
      ['gone', true, 1],
      ['The mine', false, 0],
    ],
  );
});
