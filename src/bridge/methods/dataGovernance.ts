// Who may read which company data, where it may go, and who read it.

import { plainClone } from '../page/plainClone.ts';
import { ask, listOrNone, type MethodGroup, unchangedOrEmpty } from './row.ts';

export const dataAccessAudit = {
  query: ask('DATA_ACCESS_AUDIT_QUERY', unchangedOrEmpty),
} satisfies MethodGroup;

export const dataResidencyPolicy = {
  get: ask('DATA_RESIDENCY_POLICY_GET'),
  set: ask('DATA_RESIDENCY_POLICY_SET', ({ noEgressSources, privateModelHosts }) =>
    plainClone({ noEgressSources: listOrNone(noEgressSources), privateModelHosts: listOrNone(privateModelHosts) }),
  ),
} satisfies MethodGroup;

export const dataSourceGrants = {
  get: ask('DATA_SOURCE_GRANTS_GET'),
  set: ask('DATA_SOURCE_GRANTS_SET', ({ subPhone, sources }) =>
    plainClone({ subPhone, sources: listOrNone(sources) ?? null }),
  ),
} satisfies MethodGroup;

export const dbLoopback = {
  get: ask('DATA_DB_LOOPBACK_GET'),
  set: ask('DATA_DB_LOOPBACK_SET', (allow) => ({ allow: allow === true })),
} satisfies MethodGroup;
