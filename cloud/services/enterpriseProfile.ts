// The profiles that companies leave with a brand: one for each account and brand. They bring no credits here, since nothing
// is charged either.

import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import { record, text } from '../../src/base/loose.ts';
import { type Call, Refusal, type Service } from '../http.ts';
import type { Sessions } from '../sessions.ts';

/**
 * Keeps all profiles in one state file, as a record in which account and brand together form the
 * key. Reading and saving both get that key from placeOf, so they meet at the same entry.
 */
export function enterpriseProfileService(folder: string, sessions: Sessions): Service {
  const profiles = new StateFile(join(folder, 'enterprise-profiles.json'), record);

  function placeOf(call: Call, brand: string): string {
    const { id } = sessions.caller(call);
    if (brand === '') throw new Refusal(400, 'INVALID_REQUEST', '缺少品牌');
    // Account 7 and brand acme give "7 acme".
    return `${id} ${brand}`;
  }

  function save(call: Call) {
    const place = placeOf(call, text(call.body.brand));
    if (text(call.body.companyName) === '') throw new Refusal(400, 'INVALID_REQUEST', '请填写企业名称');
    // The new body replaces the earlier entry whole, without merging fields. Reading and writing
    // stay in one expression: an await between them could lose another request's save.
    profiles.write({ ...profiles.read(), [place]: call.body });
    return { ...call.body, bonusGranted: 0 };
  }

  // A missing brand parameter becomes '' and is refused by placeOf; a brand without a profile
  // answers null.
  return {
    routes: [
      [
        'GET',
        '/api/enterprise-leads/mine',
        (call) => profiles.read()[placeOf(call, call.url.searchParams.get('brand') ?? '')] ?? null,
      ],
      ['GET', '/api/enterprise-leads/bonus-config', (call) => sessions.caller(call) && { bonusOrvel: 0 }],
      ['POST', '/api/enterprise-leads', save],
    ],
  };
}
