// The company's sources of data, as all parts of the place see them.

import { shallowRef } from 'vue';
import { t } from '../../src/base/texts/translate.ts';
import type { CompanyDataSources } from '../../src/bridge/requests/companyData.ts';
import { quorvane } from '../bridge.ts';

/** Nothing until they are known. */
export const sources = shallowRef<CompanyDataSources>();

export async function readSources(): Promise<void> {
  sources.value = await quorvane.companyData.sources();
}

/** As grants and marks name them. The ERP is granted as a whole. */
export const keysOf = ({ databases, erp }: CompanyDataSources): readonly string[] => [
  ...databases.map(({ name }) => `db:${name}`),
  ...(erp.address ? ['erp:*'] : []),
];

/** For people. */
export function nameOfKey(key: string): string {
  if (key === '*') return t('全部');
  return key === 'erp:*' ? 'ERP' : key.replace(/^\w+:/, '');
}
