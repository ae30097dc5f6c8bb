// Who may read which company data, where it may go, and who read it.

import { plainClone } from '../page/plainClone.ts';
import { listOrNone, type MethodGroup, planned, unchangedOrEmpty } from './row.ts';

export const dataAccessAudit = {
  query: planned.ask('DATA_ACCESS_AUDIT_QUERY', unchangedOrEmpty),
} satisfies MethodGroup;

export const dataResidencyPolicy = {
  get: planned.ask('DATA_RESIDENCY_POLICY_GET'),
  set: planned.ask('DATA_RESIDENCY_POLICY_SET', ({ noEgressSources, privateModelHosts }) =>
    plainClone({ noEgressSources: listOrNone(noEgressSources), privateModelHosts: listOrNone(privateModelHosts) }),
  ),
} satisfies MethodGroup;

export const dataSourceGrants = {
  get: planned.ask('DATA_SOURCE_GRANTS_GET'),
  set: planned.ask('DATA_SOURCE_GRANTS_SET', ({ subPhone, sources }) =>
    plainClone({ subPhone, sources: listOrNone(sources) ?? null }),
  ),
} satisfies MethodGroup;

export const dbLoopback = {
  get: planned.ask('DATA_DB_LOOPBACK_GET'),
  set: planned.ask('DATA_DB_LOOPBACK_SET', (allow) => ({ allow: allow === true })),
} satisfies MethodGroup;
