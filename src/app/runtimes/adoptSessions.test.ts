/*
 * Writes session files as an earlier run would have left them, lets both stores read them, and
 * checks what the registry then knows. Each registry gets its own temporary folder, so the tests
 * share no state.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import { AccountScope } from '../../core/accounts/accountScope.ts';
import { PanelSessions } from '../../core/engines/panelSessions.ts';
import { SessionRegistry } from '../../core/engines/sessionRegistry.ts';
import { GroupSessionStore } from '../../features/conversations/turns/group/memberSessions.ts';
import { adoptExistingSessions } from './adoptSessions.ts';

/**
 * Takes file contents as raw text rather than objects, so that a test can also hand over broken
 * JSON. The files must be in place before the sessions are adopted.
 */
function registryAfter(files: Readonly<Record<string, string>>) {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'adopt-')));
  for (const [name, content] of Object.entries(files)) {
    const path = scope.accountPath(name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
  }
  const sessionRegistry = new SessionRegistry(silentLog);
  adoptExistingSessions({
    appConfig: { brain: { profiles: { default: { provider: 'openai' } } } },
    panelSessions: new PanelSessions(scope),
    memberSessions: new GroupSessionStore(scope),
    sessionRegistry,
    log: silentLog,
  });
  return sessionRegistry;
}

test('sessions of earlier runs are known after a start, one in both stores once', () => {
  // "both" stands in each store, without a role here and as "tax" in the group. The plain strings
  // are entries of the wrong shape, which must be passed over without losing their neighbours.
  const panel = { one: { roleId: 'legal', messages: [] }, both: { messages: [] } };
  const groups = { task1: [{ sessionId: 'both', roleId: 'tax' }, 'no session'], task2: 'no list' };
  const registry = registryAfter({
    'sessions.json': JSON.stringify(panel),
    'group-sessions.json': JSON.stringify(groups),
  });
  const found = registry.list().map(({ id, roleId, state, attachedConversationIds }) => ({
    ...{ id, roleId, state },
    places: attachedConversationIds,
  }));
  // Sorted by id from the end, so the order of adoption doesn't matter. "both" keeps the "unknown"
  // role from the panel's record and gains only its place, task1, from the group.
  assert.deepEqual(
    found.toSorted((one, other) => other.id.localeCompare(one.id)),
    [
      { id: 'one', roleId: 'legal', state: 'idle', places: [] },
      { id: 'both', roleId: 'unknown', state: 'idle', places: ['task1'] },
    ],
  );
  // The provider comes from the default profile of the configuration, which names no model.
  assert.deepEqual(registry.snapshot('one')?.brain, { provider: 'openai', model: 'unknown' });
});

// The lone bracket can't be parsed, yet the session from the group file still arrives.
test('a damaged store keeps only its own sessions back', () => {
  const registry = registryAfter({
    'sessions.json': '[',
    'group-sessions.json': JSON.stringify({ task1: [{ sessionId: 'a', roleId: 'tax' }] }),
  });
  assert.deepEqual(
    registry.list().map(({ id }) => id),
    ['a'],
  );
});
