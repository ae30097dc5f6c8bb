import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import { openChatWith } from '../turns/testing/chat.ts';
import type { LoadedRole } from './catalogue.ts';
import { generalAssistant } from './generalAssistant.ts';
import { PM_ROLE_ID } from './projectManager.ts';
import { ensureRolesInstalled, resolveRoleById } from './resolveRole.ts';

const writer: LoadedRole = { ...generalAssistant, id: 'writer', name: 'Writer' };

test('the project manager is always there; for unknown employees the general assistant answers', () => {
  // A `Map` has the `get` that the lookup needs.
  const lookup = { roleLoader: new Map<string, LoadedRole>(), log: silentLog };
  assert.equal(resolveRoleById(lookup, PM_ROLE_ID).id, PM_ROLE_ID);
  assert.equal(resolveRoleById(lookup, 'nobody').id, generalAssistant.id);
});

test('only employees that are nowhere to be found are fetched, each once, and a failure stops nobody', async () => {
  const asked: unknown[] = [];
  const packageHub = {
    ensureInstalled: async (...request: unknown[]) => {
      asked.push(request);
      throw new Error('offline');
    },
  };
  const roleLoader = { get: (id: string) => (id === 'writer' ? writer : undefined) };
  const needs = { roleLoader, packageHub, log: silentLog };
  // Nothing is asked for here: the first two ids are skipped by their form, `writer` is in the
  // loader, and the general assistant is among `BUILTIN_ROLES`.
  await ensureRolesInstalled(needs, ['', '__team', 'writer', 'general_assistant']);
  await ensureRolesInstalled(needs, ['seller', 'writer', 'seller', 'buyer']);
  // One request for both, without the repeated `seller`, and the thrown error didn't come through.
  assert.deepEqual(asked, [['role', ['seller', 'buyer']]]);
});

test('an employee who is not here yet is fetched before the turn, and answers it', async () => {
  const roles = new Map<string, LoadedRole>();
  const lookup = { roleLoader: roles, log: silentLog };
  const packageHub = {
    // Fills the same map that `lookup` reads, so the employee is found only if fetching is over
    // before resolving. Otherwise the general assistant's name would stand in the last line.
    ensureInstalled: async () => {
      roles.set('writer', writer);
    },
  };
  const chat = await openChatWith(
    {
      resolveRoleById: (roleId) => resolveRoleById(lookup, roleId),
      ensureRolesInstalled: (roleIds) => ensureRolesInstalled({ ...lookup, packageHub }, roleIds),
    },
    (agent) => agent.end('Hello.'),
  );
  await chat.conversations.update(chat.id, { members: ['writer'] });
  await chat.send('Hello');
  assert.equal(chat.lastLine()?.speakerName, 'Writer');
});
