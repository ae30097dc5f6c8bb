// Which work stands in the few bubbles above the pet: what needs people first, each in its place as long as it is there.

import type { ActivityPhase, ActivityStatus } from '../../bridge/requests/activity.ts';

const MAX_BUBBLES = 4;
/** Smallest first. */
const PRIORITY: Readonly<Record<ActivityPhase, number>> = { waiting: 0, error: 1, working: 2, thinking: 2, done: 3 };

export function withFewBubbles(status: ActivityStatus): ActivityStatus {
  const { sessions } = status;
  const wanted = sessions.toSorted(
    (one, other) => PRIORITY[one.phase] - PRIORITY[other.phase] || other.updatedAt - one.updatedAt,
  );
  const chosen = new Set(wanted.slice(0, MAX_BUBBLES));
  return { ...status, sessions: sessions.filter((session) => chosen.has(session)) };
}
