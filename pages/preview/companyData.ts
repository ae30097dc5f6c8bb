// The company's data of the scripted main process.

import type {
  CompanyDataSources,
  DataAccessPage,
  DatabaseEntry,
  DataMasking,
  ResidencyPolicy,
} from '../../src/bridge/requests/companyData.ts';

/**
 * Keeps a company's database connections, residency policy, masking terms and access grants in
 * memory, so that a setting changed on a page is still there when the page asks again. Each
 * factory call has its own state, held in closure variables. Setters replace these objects instead
 * of editing them, so an answer given earlier doesn't change afterwards. The audit page is built
 * once and stays the same whatever is granted later.
 */
const HOUR_MS = 3_600_000;

export function scriptedCompanyData() {
  let sources: CompanyDataSources = {
    databases: [{ name: 'sales', type: 'postgresql', host: 'db.example.com', database: 'shop', user: 'ai' }],
    shared: ['stock'],
    erp: { provider: '', address: '', hasKey: false },
    residency: 'auto',
  };
  let policy: ResidencyPolicy = { noEgressSources: ['db:sales'], privateModelHosts: ['llm.example.com'] };
  let masking: DataMasking = { enabled: false, terms: [] };
  let grants: Record<string, readonly string[]> = { '13900000001': ['db:sales'] };
  let allowLoopback = false;
  // The newest record comes first: the index times one hour is taken off the current time, so the
  // second record is an hour older than the first. One read succeeded and one was refused, so both
  // looks of a row can be seen.
  const access: DataAccessPage = {
    sources: ['db:sales', 'db:salaries'],
    records: [
      ...[{ source: 'db:sales', ok: true, detail: 'SELECT region, sum(total) FROM orders GROUP BY region' }],
      ...[{ source: 'db:salaries', ok: false, detail: 'SELECT * FROM staff', error: 'The grants do not allow it' }],
    ].map((one, at) => ({ at: Date.now() - at * HOUR_MS, actor: 'ann', action: 'read', via: 'agent', ...one })),
  };
  return {
    companyData: {
      sources: async () => sources,
      // The password is split off and dropped, so it never gets into what sources returns.
      saveDatabase: async ({ password: _, ...entry }: DatabaseEntry) => {
        // The name is the key: saving a known name replaces that entry and moves it to the end of
        // the list.
        const others = sources.databases.filter(({ name }) => name !== entry.name);
        sources = { ...sources, databases: [...others, entry] };
        return { ok: true };
      },
      removeDatabase: async (removed: string) => {
        sources = { ...sources, databases: sources.databases.filter(({ name }) => name !== removed) };
        return { ok: true };
      },
      testDatabase: async () => ({ ok: true }),
      saveErp: async () => ({ ok: true }),
      masking: async () => masking,
      setMasking: async (enabled: boolean) => {
        // Keeps the terms, so switching masking off and on again loses none of them.
        masking = { ...masking, enabled };
        return masking;
      },
    },
    maskingTermsSet: async (terms: readonly string[]) => {
      masking = { ...masking, terms };
      return masking;
    },
    dataResidencyPolicy: {
      get: async () => policy,
      set: async (wanted: Partial<ResidencyPolicy>) => {
        // Merges by field: a list that is given replaces the old list whole, and a field left out
        // keeps its value.
        policy = { ...policy, ...wanted };
        return policy;
      },
    },
    dataSourceGrants: {
      get: async () => ({ grants, canEdit: true }),
      set: async ({ subPhone, sources: granted }: { subPhone: string; sources: readonly string[] | null }) => {
        // Takes this phone's entry out first, so that null can mean no entry at all, while an
        // empty list stays stored as a grant of nothing.
        const { [subPhone]: _, ...others } = grants;
        grants = granted ? { ...others, [subPhone]: granted } : others;
        return { sources: granted };
      },
    },
    dataAccessAudit: { query: async () => access },
    dbLoopback: {
      get: async () => ({ allowLoopback }),
      set: async (allow: boolean) => {
        allowLoopback = allow;
        return { allowLoopback, changed: true, restarted: true };
      },
    },
  };
}
