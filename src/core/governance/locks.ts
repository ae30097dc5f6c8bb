// Refuses changes of settings that the company decides, and records each refusal.

import { CodedError } from '../../base/codedError.ts';
import { audit } from '../../base/log/auditTrail.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Governance, GovernanceOverride } from './governance.ts';

export const GOVERNANCE_LOCKED = 'GOVERNANCE_LOCKED';

export class GovernanceLockedError extends CodedError {
  /** The setting that is locked. */
  readonly key: string;

  constructor(key: string, message = t('该设置由企业策略管理，不能在本机修改')) {
    super(GOVERNANCE_LOCKED, message);
    this.name = 'GovernanceLockedError';
    this.key = key;
  }
}

export type Lookup = Pick<Governance, 'getGovernanceOverride'>;
/** Such as "hooks" and "hooks.<id>"; absent ones don't count. */
type Keys = readonly (string | undefined)[];

export interface LockedWrite {
  /** For the audit trail, such as "hook.save". */
  readonly action: string;
  readonly subject?: string;
  readonly actor?: string;
  readonly message?: string;
}

const MAX_SUBJECT = 500;

export const lockedKey = (governance: Lookup, keys: Keys): string | undefined =>
  keys.find((key) => key && governance.getGovernanceOverride(key).locked);

/** Of the first key that has one. */
export function forcedValue(
  governance: Lookup,
  keys: Keys,
): { readonly key: string; readonly value: unknown } | undefined {
  for (const key of keys) {
    const { hasValue, value }: Partial<GovernanceOverride> = key ? governance.getGovernanceOverride(key) : {};
    if (key && hasValue) return { key, value };
  }
  return undefined;
}

/** Fails with the code "GOVERNANCE_LOCKED" when the company locks one of the keys. */
export function assertNotLocked(governance: Lookup, keys: Keys, write: LockedWrite): void {
  const key = lockedKey(governance, keys);
  if (key === undefined) return;
  const { actor = 'user', action, subject, message } = write;
  const reason = t('企业策略锁定：{p0}', { p0: key });
  recordRefusal({ actor, action, subject, reason });
  throw new GovernanceLockedError(key, message);
}

interface Refusal {
  readonly actor: string;
  readonly action: string;
  readonly subject: string | undefined;
  readonly reason: string;
  readonly sessionId?: string | undefined;
}

export function recordRefusal({ subject, sessionId, ...refusal }: Refusal): void {
  audit({
    ...refusal,
    result: 'deny',
    source: 'requirements',
    ...(subject && { subject: text(subject).slice(0, MAX_SUBJECT) }),
    ...(sessionId && { sessionId }),
  });
}
