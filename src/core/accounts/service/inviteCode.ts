// Invite codes, as people type them and as the service knows them.

import { record } from '../../../base/loose.ts';
import type { ServiceClient } from './client.ts';

const INVITE_CODE_RE = /^[A-Z0-9]{6}$/;

export const normalizeInviteCode = (typed = ''): string => typed.trim().toUpperCase();

/** The fields of a registration that carry the code; without one they are not sent. */
export function invitation(typed?: string) {
  const channelCode = normalizeInviteCode(typed) || undefined;
  return { channelCode, channelSource: channelCode && 'manual' };
}

export function inviteCodeLookup({ apiRequest }: ServiceClient) {
  return {
    /** Asked while the code is typed. What can't be a code is not looked up. */
    async lookupInviteCode(typed: string): Promise<{ found: boolean; valid: boolean }> {
      const code = normalizeInviteCode(typed);
      if (!INVITE_CODE_RE.test(code)) return { found: false, valid: false };
      const { found, valid } = record(await apiRequest('GET', `/api/channels/lookup/${code}`));
      return { found: Boolean(found), valid: Boolean(found && valid) };
    },
  };
}
