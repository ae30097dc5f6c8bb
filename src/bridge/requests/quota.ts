// How much of every balance, limit and budget is used, in one list.

export interface QuotaRequests {
  USAGE_QUOTA_GET: { gets: UsageQuota };
}

export interface UsageQuota {
  readonly windows: readonly UsageWindow[];
  /** Times are milliseconds since 1970. */
  readonly fetchedAt: number;
  /** "local" when the account's service didn't answer. */
  readonly source: 'server' | 'local';
}

export interface UsageWindow {
  readonly id: string;
  readonly title: string;
  readonly used: number;
  /** Absent where there is none. */
  readonly limit?: number;
  /** Credits are Orvel: 100 of them are a yuan. */
  readonly unit: 'credits' | 'percent' | 'tokens';
  /** When it starts over; absent when it never does. */
  readonly resetsAt?: number;
  /** People are to be warned from this share of the limit on. */
  readonly warnAtRatio: number;
}
