// The profile of the user's company, which the account service keeps for each user and brand.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, type Loose, record } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { SignedInClient } from './signedInRequests.ts';

const PATH = '/api/enterprise-leads';

export function enterpriseProfileOperations({ apiRequest, readSession, withRetryOn401 }: SignedInClient) {
  const ask = (method: string, path: string, body?: object) =>
    withRetryOn401(async () => {
      const session = readSession();
      if (!session) throw new CodedError('AUTH_TOKEN_INVALID', t('未登录'));
      return apiRequest(method, path, { bearer: session.accessToken, body });
    });

  return {
    /** Null when none was saved. */
    async enterpriseLeadMine(brand: string): Promise<Loose | null> {
      const reply = await ask('GET', `${PATH}/mine?brand=${encodeURIComponent(brand)}`);
      return isRecord(reply) ? reply : null;
    },

    /** The credits for a first profile. Never fails: null when the service doesn't tell. */
    async enterpriseLeadBonusConfig(): Promise<{ readonly bonusOrvel: number } | null> {
      try {
        const { bonusOrvel } = record(await ask('GET', `${PATH}/bonus-config`));
        return isCreditCount(bonusOrvel) ? { bonusOrvel } : null;
      } catch {
        return null; // older services don't know the path
      }
    },

    /** Gives the profile as it is saved now, with `bonusGranted` when it brought credits. */
    enterpriseLeadSave: async (profile: object): Promise<Loose> => record(await ask('POST', PATH, profile)),
  };
}

export const isCreditCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0;
