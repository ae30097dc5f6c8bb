// Finds the home of a team member's main account on this device.

import { record } from '../../base/loose.ts';
import type { AccountRegistry } from './accountRegistry.ts';
import { deriveAccountKey, fieldText, phoneOf, userIdOf } from './userRecord.ts';

/** Nothing when the main account has no saved session here. Never the home of somebody else. */
export function findOwnMasterKey(registry: AccountRegistry, user: unknown): string | undefined {
  const masterId = fieldText(record(user).masterId);
  const masterPhone = fieldText(record(user).masterPhone);
  const belongsToMaster = (key: string) => {
    const owner = registry.readHomeSession(key)?.user;
    return masterId ? userIdOf(owner) === masterId : phoneOf(owner) === masterPhone;
  };
  const candidates = [
    masterId && registry.resolveAccountKey(deriveAccountKey({ id: masterId })),
    masterPhone && registry.findAccountKeyByPhone(masterPhone),
  ];
  return candidates.find((key) => key && belongsToMaster(key)) || undefined;
}
