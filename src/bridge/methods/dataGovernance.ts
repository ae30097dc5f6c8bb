// Who may read which company data, where it may go, and who read it.

import { plainClone } from '../page/plainClone.ts';
import type { ResidencyPolicy } from '../requests/companyData.ts';
import { ask, copied, fields, listOrNone, type MethodGroup, unchangedOrEmpty } from './row.ts';

/**
 * Handles company data sources and the rules on who may read them and where they may go. Databases
 * are addressed by name, both to test and to remove them.
 */
export const companyData = {
  sources: ask('COMPANY_DATA_SOURCES'),
  saveDatabase: ask('COMPANY_DATABASE_SAVE', copied),
  removeDatabase: ask('COMPANY_DATABASE_REMOVE', fields('name')),
  testDatabase: ask('COMPANY_DATABASE_TEST', fields('name')),
  saveErp: ask('COMPANY_ERP_SAVE', copied),
  masking: ask('DATA_MASKING_GET'),
  setMasking: ask('DATA_MASKING_SET', fields('enabled')),
} satisfies MethodGroup;

export const dataAccessAudit = {
  query: ask('DATA_ACCESS_AUDIT_QUERY', unchangedOrEmpty),
} satisfies MethodGroup;

export const dataResidencyPolicy = {
  get: ask('DATA_RESIDENCY_POLICY_GET'),
  set: ask('DATA_RESIDENCY_POLICY_SET', ({ noEgressSources, privateModelHosts }: Partial<ResidencyPolicy>) => {
    // Takes just these two lists, so any other property of the argument is dropped. Both are
    // optional, but the argument itself is not: destructuring undefined throws.
    const given = { noEgressSources: listOrNone(noEgressSources), privateModelHosts: listOrNone(privateModelHosts) };
    return plainClone(given) as Partial<ResidencyPolicy>;
  }),
} satisfies MethodGroup;

interface Grant {
  readonly subPhone: string;
  /**
   * null is a value of its own, kept apart from an empty list.
   */
  readonly sources: readonly string[] | null;
}

/**
 * A missing list is sent as an explicit null, so the sources field does not vanish from the
 * request.
 */
export const dataSourceGrants = {
  get: ask('DATA_SOURCE_GRANTS_GET'),
  set: ask(
    'DATA_SOURCE_GRANTS_SET',
    ({ subPhone, sources }: Grant) => plainClone({ subPhone, sources: listOrNone(sources) ?? null }) as Grant,
  ),
} satisfies MethodGroup;

/**
 * Only a real true allows it: 1, 'true' and undefined are all sent as false.
 */
export const dbLoopback = {
  get: ask('DATA_DB_LOOPBACK_GET'),
  set: ask('DATA_DB_LOOPBACK_SET', (allow: boolean) => ({ allow: allow === true })),
} satisfies MethodGroup;
