/*
 * Checks the keymap store against real files in temporary folders, and the focus-bound shortcut
 * against small fakes. Most cases open a store, send it changes through set(), and look at the
 * bindings it gives or at the overrides in its file. Others start from a prepared file or from
 * company decisions, to see how conflicts are resolved and what stays locked. The store is opened
 * as on Linux, whichever system runs the tests, so "Mod" reads as Ctrl throughout.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { KEY_ACTION_NAMES } from '../../bridge/vocabulary/keys.ts';
import type { CompanyDecision } from '../../core/accounts/companyRules.ts';
import { installFocusScopedShortcut } from './focusShortcut.ts';
import { KeymapStore } from './keymapStore.ts';

/**
 * Each call makes its own folder, so tests share no state. `company` maps names such as
 * "keymap.newConversation" to decisions; a name that isn't there has no decision. saved() can be
 * called only once a file exists.
 */
function openKeymap({
  stored = '',
  company = {} as Record<string, CompanyDecision>,
  platform = 'linux' as const,
} = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'keymap-'));
  const file = join(folder, 'keymap.json');
  if (stored) writeFileSync(file, stored);
  const store = new KeymapStore({
    scope: { accountPath: (...parts) => join(folder, ...parts) },
    company: { decisionOn: (name) => company[name] ?? {} },
    platform,
  });
  const keysOf = (action: string) => store.get().bindings.find((binding) => binding.action === action)?.keys;
  return { store, keysOf, saved: () => JSON.parse(readFileSync(file, 'utf8')).overrides };
}

// The last row shows that empty keys take the key away; they don't bring back the usual one.
for (const [written, read] of [
  ['ctrl+shift+t', 'Ctrl+Shift+T'],
  ['Shift+Control+T', 'Ctrl+Shift+T'],
  ['CmdOrCtrl + Shift + T', 'Ctrl+Shift+T'],
  ['Ctrl+Plus', 'Ctrl+Plus'],
  ['f5', 'F5'],
  ['', ''],
] as const) {
  test(`"${written}" is kept as "${read}"`, () => {
    const { store, keysOf } = openKeymap();
    store.set([{ action: 'openTranscript', keys: written }]);
    assert.equal(keysOf('openTranscript'), read);
  });
}

// Each row breaks one rule, from the syntax of the keys to a conflict: "Ctrl+K" is refused because
// the search already has it.
for (const [action, keys, sentence] of [
  ['newConversation', 'Ctrl++', /键位格式不正确/],
  ['newConversation', 'Cmd+K', /Windows 徽标键/],
  ['newConversation', 'Ctrl+C', /已被系统或编辑操作占用/],
  ['newConversation', 'Escape', /该动作在全局生效/],
  ['newConversation', 'Ctrl+Control+K', /修饰键重复/],
  ['newConversation', 'Ctrl+K', /Ctrl\+K 同时绑定给了 新对话、搜索/],
  ['send', 'a', /会影响正常打字/],
  ['send', 5, /必须是文本/],
  ['fly', 'F5', /未知动作：fly/],
] as const) {
  test(`${action} can't have "${keys}", and then nothing changes`, () => {
    const { store, keysOf } = openKeymap();
    // Valid and first in the list, so it would show if set() saved changes one by one. Ctrl+L is
    // the usual key of this action.
    const good = { action: 'focusInput', keys: 'F6' };
    assert.throws(() => store.set([good, { action, keys }]), sentence);
    assert.equal(keysOf('focusInput'), 'Ctrl+L');
  });
}

test('only what differs from the usual keys is saved, readable on any system', () => {
  const { store, saved } = openKeymap();
  store.set([
    { action: 'newConversation', keys: 'Ctrl+J' },
    { action: 'stop', keys: '' },
    { action: 'send', keys: 'return' },
  ]);
  // "return" is read as Enter, the usual key of `send`, so it isn't saved. An empty text differs
  // from the usual key and is.
  assert.deepEqual(saved(), { newConversation: 'Mod+J', stop: '' });
  // Going back to the usual key removes the entry, and `stop`, which isn't mentioned, keeps its
  // own.
  store.set([{ action: 'newConversation', keys: 'Ctrl+N' }]);
  assert.deepEqual(saved(), { stop: '' });
  // One more than the limit. The number is checked before the entries are, so empty ones will do.
  assert.throws(() => store.set(Array(2 * KEY_ACTION_NAMES.length + 1).fill({})), /条目过多/);
});

test('where a file gives two actions the same keys, the usual ones come back, or none', () => {
  const stored = JSON.stringify({
    overrides: { newConversation: 'Mod+J', focusInput: 'Mod+J', openTranscript: 'Mod+K', fly: 'F1', send: 'a' },
  });
  const { keysOf } = openKeymap({ stored });
  const kept = ['newConversation', 'focusInput', 'openTranscript', 'commandPalette', 'send'].map(keysOf);
  // The two that share Mod+J both get their usual keys back. Mod+K meets the usual key of
  // commandPalette, so openTranscript loses it. `fly` is no action and "a" isn't allowed for
  // `send`, so both entries are passed over.
  assert.deepEqual(kept, ['Ctrl+N', 'Ctrl+L', 'Ctrl+Shift+T', 'Ctrl+K', 'Enter']);
  const forced = openKeymap({ company: { 'keymap.newConversation': { value: 'Mod+K' } } });
  // The policy's key can't give way, and going back to the usual key doesn't help commandPalette,
  // as that is the same Ctrl+K. It ends without a key.
  assert.deepEqual(['newConversation', 'commandPalette'].map(forced.keysOf), ['Ctrl+K', '']);
});

test('what the company decides stays, whatever else is wrong', () => {
  const { store, keysOf } = openKeymap({ company: { 'keymap.newConversation': { value: 'Mod+J' } } });
  assert.equal(keysOf('newConversation'), 'Ctrl+J');
  // Sending a fixed key unchanged is accepted, and doesn't throw.
  store.set([{ action: 'newConversation', keys: 'Ctrl+J' }]);
  const change = () => store.set([{ action: 'fly' }, { action: 'newConversation', keys: 'F5' }]);
  // The message ends with the name of the locked action: the unknown action in the same call isn't
  // reported along with it.
  assert.throws(change, { code: 'GOVERNANCE_LOCKED', message: /新对话$/ });
  const all = openKeymap({ company: { keymap: { locked: true } } });
  assert.throws(() => all.store.set([{ action: 'send', keys: 'Mod+S' }]), { code: 'GOVERNANCE_LOCKED' });
});

test('a key of the application is free while another program is in front', () => {
  const listeners = new Map<string, () => void>();
  const registered = new Set<string>();
  const end = installFocusScopedShortcut({
    accelerator: 'CommandOrControl+Shift+B',
    shortcuts: {
      isRegistered: (keys) => registered.has(keys),
      register: (keys) => registered.add(keys),
      unregister: (keys) => registered.delete(keys),
    },
    app: {
      on(event, listener) {
        listeners.set(event, listener);
        return () => listeners.delete(event);
      },
    },
    isAppFocused: () => true,
    onTrigger: () => {},
  });
  // Registered at once, as the application already has the focus when the shortcut is installed.
  assert.equal(registered.size, 1);
  listeners.get('blurred')?.();
  assert.equal(registered.size, 0);
  listeners.get('focused')?.();
  end();
  // Ending it releases the key and takes off both listeners.
  assert.deepEqual([registered.size, listeners.size], [0, 0]);
});
