// After a start the registry knows the agent sessions of earlier runs too: those of the window's first chat panel, and
// those of the members of groups.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { AppConfig } from '../../core/accounts/appConfig.ts';
import type { PanelSessions } from '../../core/engines/panelSessions.ts';
import type { SessionRegistry } from '../../core/engines/sessionRegistry.ts';
import { defaultModelRef } from '../../core/models/settings/modelSettings.ts';
import type { GroupSessionStore } from '../../features/conversations/turns/group/memberSessions.ts';

const UNKNOWN = 'unknown';

export interface AdoptNeeds {
  readonly appConfig: AppConfig;
  readonly panelSessions: Pick<PanelSessions, 'listSessions'>;
  readonly memberSessions: Pick<GroupSessionStore, 'all'>;
  readonly sessionRegistry: Pick<SessionRegistry, 'adopt'>;
  readonly log: Log;
}

interface Found {
  readonly id: string;
  readonly roleId: string;
  readonly conversationId?: string;
}

/** A store that can't be read only keeps its own sessions back. */
export function adoptExistingSessions(needs: AdoptNeeds): void {
  const { appConfig, log, memberSessions, panelSessions, sessionRegistry } = needs;
  const { model, provider } = defaultModelRef(appConfig);
  const about = { engineId: 'quorvane-agent', brain: { provider: provider || UNKNOWN, model: model || UNKNOWN } };

  const adopt = (store: string, source: string, find: () => readonly Found[]) => {
    try {
      const found = find();
      for (const session of found) sessionRegistry.adopt({ ...session, ...about, source });
      if (found.length > 0) log.info('session-registry', `adopt ${store}: ${found.length}`);
    } catch (error) {
      log.warn('session-registry', `adopt ${store} 失败`, { error: messageOf(error) });
    }
  };
  adopt('sessionStore', 'session-store', () =>
    panelSessions.listSessions().map(({ roleId, sessionId }) => ({ id: sessionId, roleId: roleId || UNKNOWN })),
  );
  // A task and its group have one id.
  adopt('groupSessionStore', 'group-session-store', () =>
    Object.entries(memberSessions.all()).flatMap(([conversationId, sessions]) =>
      sessions.map(({ roleId, sessionId }) => ({ id: sessionId, roleId, conversationId })),
    ),
  );
}
