// Whose work is recorded, and with which token it may be told.

import type { ServiceAuth } from '../../accounts/service/serviceAuth.ts';
import { organisationIdOf, userIdOf } from '../../accounts/userRecord.ts';

/** For whom work is done that starts by itself. */
export interface TaskOwner {
  readonly userId: string;
  readonly orgId: string | null;
}

export interface TelemetryIdentity extends TaskOwner {
  readonly token: string;
}

/** Nothing when nobody is signed in. */
export function telemetryIdentity({ readSession }: Pick<ServiceAuth, 'readSession'>): TelemetryIdentity | undefined {
  const session = readSession();
  const userId = userIdOf(session?.user);
  if (!session || !userId) return undefined;
  return { userId, orgId: organisationIdOf(session.user) || null, token: session.accessToken };
}
