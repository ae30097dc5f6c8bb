/*
 * Notes which chats were told which fragments, then asks a second ToldChats on the same account
 * folder who has to forget, so the answers can come only from the stored file.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { createFragment } from './fragments.ts';
import { ToldChats } from './toldChats.ts';

const fragment = (fields: object) =>
  createFragment(
    {
      ...{ sourceAgentId: 'a', sourceRoleId: 'r', sessionId: '', type: 'fact', content: 'x', importance: 1, tags: [] },
      ...{ distillLevel: 1, ...fields },
    },
    0,
  );

test('chats that were told forget with each source of what they were told, once, also after a restart', () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'told-')));
  const told = new ToldChats(scope);
  const written = fragment({ distillLevel: 0, sessionId: 'manual' });
  // Same session, other id: at level 0 the id is the source, so nobody was told of this one.
  const other = { ...fragment({ distillLevel: 0, sessionId: 'manual' }), id: 'another' };
  const merged = fragment({ distillLevel: 2, parts: [{ sessionId: 'chat1' }, { sessionId: 'chat2' }] });
  told.note('reader', [merged]);
  told.note('listener', [written]);
  told.note('both', [merged, written]);

  const later = new ToldChats(scope);
  assert.deepEqual(later.takeTold(other), []);
  // Being named removes a chat's whole entry. That is why 'both' is missing below, although it was
  // told of chat1 and of `written` too.
  assert.deepEqual(later.takeToldOf('chat2'), ['reader', 'both']);
  assert.deepEqual(later.takeToldOf('chat1'), []);
  assert.deepEqual(later.takeTold(written), ['listener']);
});
