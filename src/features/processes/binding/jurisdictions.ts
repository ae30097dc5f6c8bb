// For which countries an employee was made, as its name and id tell.

import type { ProcessRole } from './roleScore.ts';

/**
 * Shared by the names and the ids below, so a role marked for the Gulf serves all six countries.
 */
const GULF = ['AE', 'SA', 'BH', 'KW', 'OM', 'QA'];

/**
 * Several markers may match one name, and their countries add up. Latin short forms stand between
 * word borders, so 'uk' isn't found in 'ukulele'.
 */
const REGION_NAME_MARKERS: readonly (readonly [countries: readonly string[], marker: RegExp])[] = [
  [['CN'], /中国|大陆|\bchina\b|\bprc\b/i],
  [['AE'], /阿联酋|迪拜|阿布扎比|\buae\b|emirates|dubai/i],
  [['SA'], /沙特|\bsaudi|\bksa\b|zatca/i],
  [['US'], /美国|\busa\b/i],
  [['GB'], /英国|\buk\b/i],
  [['JP'], /日本|\bjapan/i],
  [['SG'], /新加坡|singapore/i],
  [['HK'], /香港|hong kong/i],
  [GULF, /海湾|\bgcc\b|\bgulf\b/i],
];

const REGION_ID_TOKENS: ReadonlyMap<string, readonly string[]> = new Map(
  Object.entries({
    ...{ cn: ['CN'], china: ['CN'], ae: ['AE'], uae: ['AE'], sa: ['SA'], ksa: ['SA'] },
    ...{ gcc: GULF, gulf: GULF },
  }),
);

/**
 * Everything but Latin letters and digits separates: 'tax-gcc' gives 'tax' and 'gcc'. An id
 * without such characters gives no tokens.
 */
export const tokensOf = (id: string): string[] =>
  id
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter((token) => token !== '');

/** None for an employee that serves anywhere. */
export const roleJurisdictions = ({ id, name }: Pick<ProcessRole, 'id' | 'name'>): Set<string> =>
  new Set([
    ...REGION_NAME_MARKERS.flatMap(([countries, marker]) => (marker.test(name) ? countries : [])),
    ...tokensOf(id).flatMap((token) => REGION_ID_TOKENS.get(token) ?? []),
  ]);
