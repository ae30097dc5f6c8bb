// The plugin bundles of the scripted main process.

import type { BundleContents, PluginBundle } from '../../src/bridge/requests/plugins.ts';

/**
 * Keeps the installed bundles as a list in its closure and hands out the calls that read and
 * replace it. Installing and uninstalling both go through `change`, which swaps the whole array
 * and returns the new one, so either call answers with the list as it now stands. A new call of
 * this function starts again from the one sales bundle.
 */
export function scriptedBundles() {
  let bundles: readonly PluginBundle[] = [
    {
      ...{
        id: 'sales',
        name: 'Sales kit',
        version: '1.2.0',
        description: 'What a salesperson needs on the first day.',
      },
      ...{ skills: ['offer', 'visit-report'], connectors: ['crm'], hooks: ['bundle.sales.guard'], installedAt: 1 },
    },
  ];
  const contents: BundleContents = {
    skills: [
      { id: 'office/meeting-minutes', name: 'Meeting minutes' },
      { id: 'finance/invoice-check', name: 'Invoice check' },
    ],
    connectors: [{ id: 'tickets', name: 'Tickets' }],
    hooks: [{ id: 'guard', name: 'No deletions' }],
  };
  const change = (next: readonly PluginBundle[]) => {
    bundles = next;
    return bundles;
  };
  return {
    list: async () => bundles,
    contents: async () => contents,
    install: async () =>
      change([
        ...bundles,
        {
          ...{ id: 'hr', name: 'HR kit', version: '2.0.0', description: '', installedAt: 2 },
          ...{ skills: ['welcome'], connectors: [], hooks: ['bundle.hr.privacy'] },
        },
      ]),
    // An id that no bundle has leaves the content of the list as it was.
    uninstall: async (id: string) => change(bundles.filter((bundle) => bundle.id !== id)),
    export: async () => ({ ok: true, path: '/home/ann/Downloads/kit.zip' }),
  };
}
