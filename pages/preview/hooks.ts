// The hooks of the scripted main process.

import type { HookDef, HookRun, ListedHook } from '../../src/bridge/requests/hooks.ts';

export function scriptedHooks() {
  // Spread first into each hook, so that later fields win: "dlp" turns the source into "managed",
  // "guard" turns trusted into false.
  const usual = { timeoutMs: 30_000, onFailure: 'continue', enabled: true, source: 'user', trusted: true } as const;
  let hooks: readonly ListedHook[] = [
    {
      ...usual,
      ...{ id: 'dlp', name: 'Customer data', event: 'post-tool-use', command: '/opt/company/dlp', source: 'managed' },
      contentHash: 'a',
    },
    {
      ...usual,
      ...{ id: 'guard', name: 'No deletions', event: 'pre-tool-use', command: '/home/ann/guards/no-rm.sh' },
      toolMatcher: ['terminal'],
      contentHash: 'b',
      trusted: false,
    },
  ];
  const runs: readonly HookRun[] = [
    {
      ...{ hookId: 'guard', name: 'No deletions', event: 'pre-tool-use', outcome: 'deny' },
      message: 'Nothing is deleted here',
      startedAt: Date.now() - 60_000,
      durationMs: 12,
    },
    {
      ...{ hookId: 'dlp', name: 'Customer data', event: 'post-tool-use', outcome: 'allow' },
      startedAt: Date.now() - 90_000,
      durationMs: 40,
    },
  ];
  // Puts a new list in place of the old one and gives it back, so save, delete and trust all
  // answer with the whole list as it now is.
  const change = (next: readonly ListedHook[]) => {
    hooks = next;
    return hooks;
  };
  return {
    list: async () => hooks,
    runs: async () => runs,
    save: async (hook: HookDef) => {
      // A hook without an id goes by its name, so saving the same name again replaces it.
      const id = hook.id ?? hook.name;
      // The last three fields must follow the hook's own: whatever it brings along, a saved hook
      // is untrusted until trust is called.
      const saved = { ...usual, ...hook, id, contentHash: 'c', trusted: false };
      // The saved hook moves to the end: saving "dlp" leaves "guard", then "dlp".
      return change([...hooks.filter((other) => other.id !== id), saved]);
    },
    delete: async (id: string) => change(hooks.filter((hook) => hook.id !== id)),
    trust: async (id: string) => change(hooks.map((hook) => (hook.id === id ? { ...hook, trusted: true } : hook))),
  };
}
