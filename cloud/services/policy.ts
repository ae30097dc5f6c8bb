// A company's policy for the computers of its people: whoever runs the cloud may lay it into its folder. It goes out signed,
// for one account and for a week; without the file the signed answer is that the company decides nothing.

import { createHmac, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Accounts } from '../accounts.ts';
import type { Service } from '../http.ts';
import type { Sessions } from '../sessions.ts';

const FILE = 'policy.json';
const VALID_MS = 7 * 24 * 60 * 60_000;
/** What stands before the 32 bytes of such a key. */
const KEY_HEADER = Buffer.from('302e020100300506032b657004220420', 'hex');

export function policyService(folder: string, accounts: Accounts, sessions: Sessions): Service {
  const seed = createHmac('sha256', accounts.secret).update('company policy').digest();
  const key = createPrivateKey({ key: Buffer.concat([KEY_HEADER, seed]), format: 'der', type: 'pkcs8' });
  return {
    routes: [
      ['GET', '/api/policy/key', () => ({ key: createPublicKey(key).export({ format: 'jwk' }).x })],
      [
        'GET',
        '/api/policy',
        async (call) => {
          const { id } = sessions.caller(call);
          const content = await readFile(join(folder, FILE), 'utf8').catch(() => 'null');
          const policy = { account: id, expiresAt: Date.now() + VALID_MS, requirements: JSON.parse(content) };
          const payload = Buffer.from(JSON.stringify(policy));
          return { payload: payload.toString('base64url'), signature: sign(null, payload, key).toString('base64url') };
        },
      ],
    ],
  };
}
