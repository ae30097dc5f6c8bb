// What employees can use, and the runtime's settings, for looking at the pages.

import type { ResourceEntry } from '../../src/bridge/requests/resources.ts';
import type { RuntimeSettings } from '../../src/bridge/requests/runtimeSettings.ts';
import type { ResourceKind } from '../../src/bridge/vocabulary/resources.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Holds two small stores in closures: the resources that employees can use, and the runtime's
 * settings. Both replace their state as a whole on a change, and later reads see the new one.
 * Getting a resource first pushes a `resource` event, waits 800 ms, and then turns the entry into
 * an available one.
 */
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * `fields` come last and so win over the defaults: an entry is available and enabled unless they
 * say otherwise. Without a name, the id is shown.
 */
const entry = (kind: ResourceKind, id: string, name = id, fields: Partial<ResourceEntry> = {}): ResourceEntry => ({
  ...{ kind, id, name, available: true, enabled: true },
  ...fields,
});
const missing = { available: false, reason: 'driver_missing', acquirable: true } as const;

export function scriptedResources({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  let entries: readonly ResourceEntry[] = [
    entry('runtime', 'launcher', 'AI engine launcher'),
    entry('runtime', 'embed-python', 'Python', { available: false, reason: 'alternate_layout' }),
    entry('mcp', 'crm', 'Customers'),
    entry('mcp', 'preset:fetch', 'Web pages', { ...missing, reason: 'not_installed' }),
    entry('model', 'main-model'),
    entry('model', 'other-model', 'other-model', { enabled: false, reason: 'provider_not_configured' }),
    entry('skill', 'sales/offer', 'offer'),
    entry('tool', 'read_file'),
    entry('tool', 'terminal'),
    entry('toolset', 'file'),
    entry('toolset', 'terminal', 'terminal', { enabled: false, reason: 'globally_disabled' }),
    entry('sandbox', 'bubblewrap'),
    entry('package', 'postgresql', 'PostgreSQL', { acquirable: true }),
    entry('package', 'oracle', 'Oracle', missing),
  ];
  return {
    // A kind without entries has no key in the answer, not an empty list.
    enumerateAll: async () => Object.groupBy(entries, ({ kind }) => kind),
    onAcquireProgress: hear('resource'),
    async acquire(kind: ResourceKind, id: string) {
      push('resource', { kind, id, phase: 'installing', message: 'Installing…' });
      await wait(800);
      // The entry is built anew and not spread from the old one, which would keep `available:
      // false` and its reason. Kind and id are compared together, since `terminal` is both a tool
      // and a toolset.
      entries = entries.map((one) =>
        one.kind === kind && one.id === id ? entry(kind, id, one.name, { acquirable: true }) : one,
      );
      return { ok: true, message: 'Installed' };
    },
  };
}

export function scriptedRuntimeSettings() {
  let settings: RuntimeSettings = {
    email: { address: '', smtpHost: '', smtpPort: '', imapHost: '', imapPort: '', hasPassword: false },
    pipPython: '',
  };
  return {
    settings: async () => settings,
    async emailConfigure({ password, ...email }: { password: string } & RuntimeSettings['email']) {
      // The password is taken out of what is stored; only whether there is one is kept. An empty
      // password leaves that as it was, so changing the host alone doesn't lose it.
      settings = { ...settings, email: { ...email, hasPassword: settings.email.hasPassword || password !== '' } };
      return { ok: true, restarted: true, message: 'Saved' };
    },
    emailPasswordReveal: async () => ({ ok: true, password: 'hunter2' }),
    async sidecarConfigure(pipPython: string) {
      settings = { ...settings, pipPython };
      return { ok: true, restarted: true, message: 'Saved' };
    },
  };
}
