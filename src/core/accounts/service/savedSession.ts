// The session of the active account, and who may write it. Only a sign-in creates the file or changes whose session it
// is; everybody else may update a session that is still there. So a reply that comes late, after a sign-out or another
// account's sign-in, changes nothing.

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Loose, number } from '../../../base/loose.ts';
import type { SealedFields } from '../sealedFields.ts';
import { phoneOf, userIdOf } from '../userRecord.ts';
import { diagnose, notify } from './diagnostics.ts';
import { type ProviderConfig, parseProviderConfigs } from './providerConfigs.ts';
import { type AuthSession, SessionFile } from './sessionFile.ts';

export const SESSION_FILENAME = 'service-auth-session.json';

const SESSION_MAX_AGE_DAYS_DEFAULT = 7;
const DAY_MS = 86_400_000;

export interface SessionConfig {
  /** The active account's "auth" folder; asked each time, since the account may change. */
  readonly sessionDirResolver: () => string;
  readonly sealedFields: Pick<SealedFields, 'seal' | 'open'>;
  /** The service has merged the account with another one: its user has another id from now on. */
  readonly onUserIdChanged?: (user: Loose) => unknown;
  /** Receives the provider keys that came with a user record; they are never saved with it. */
  readonly onProviderConfigs?: (configs: readonly ProviderConfig[]) => unknown;
}

export interface SavedSession {
  /** Nothing when signed out. The access token is never empty. */
  readSession(): AuthSession | null;
  /** Rises with every sign-in and every end of a session. Whoever asks the service notes it first. */
  sessionEpoch(): number;
  /** Updates the session that is saved now; false when there is none any more, or somebody else's. */
  writeSession(session: AuthSession): boolean;
  /** The same, but only when nobody signed in or out since that epoch. */
  writeSessionIfSameEpoch(session: AuthSession, epochAtStart: number): boolean;
  clearSession(): void;
}

export interface SignInSession extends SavedSession {
  /** For sign-ins only. `chooseHome` runs before the file's place is asked for. */
  beginSession(session: AuthSession, chooseHome: () => void): void;
}

export function savedSession(
  { sessionDirResolver, sealedFields, onProviderConfigs, onUserIdChanged }: SessionConfig,
  changes: { written(): void; ended(): void; expired(): void },
): SignInSession {
  const file = new SessionFile(sealedFields);
  /** Where sessions ended in this process, with the token that each file held. It may not have let itself be deleted. */
  const endedTokens = new Map<string, string>();
  let epoch = 0;

  const sessionPath = () => join(sessionDirResolver(), SESSION_FILENAME);

  function stored(path: string): AuthSession | undefined {
    try {
      return file.read(path);
    } catch (error) {
      diagnose('会话文件读取失败:', error);
      return undefined;
    }
  }

  function readSession(): AuthSession | null {
    const path = sessionPath();
    const session = stored(path);
    const endedToken = endedTokens.get(path);
    if (endedToken !== undefined) {
      if (!session?.accessToken || session.accessToken === endedToken) {
        if (session) file.remove(path);
        return null;
      }
      endedTokens.delete(path);
    }
    if (!session?.accessToken) return null;
    if (session.loginAt === undefined) return withLoginTime(path, session);
    const maxDays = resolveSessionMaxAgeDays(session);
    if (maxDays <= 0 || Date.now() - session.loginAt <= maxDays * DAY_MS) return session;
    diagnose(`会话已超过最长登录期限 ${maxDays} 天，需要重新登录`);
    clearSession();
    changes.expired();
    return null;
  }

  function withLoginTime(path: string, session: AuthSession): AuthSession {
    const stamped = { ...session, loginAt: Date.now() };
    try {
      file.write(path, stamped);
    } catch {
      // The next read tries again.
    }
    return stamped;
  }

  function save(path: string, session: AuthSession): void {
    const { providerConfigs, ...user } = session.user;
    if (providerConfigs !== undefined) {
      notify('onProviderConfigs', onProviderConfigs, parseProviderConfigs(providerConfigs));
    }
    file.write(path, { ...session, user });
    endedTokens.delete(path);
    changes.written();
  }

  function obstacleTo(path: string, session: AuthSession): string | undefined {
    if (endedTokens.has(path)) return '该账号已登出';
    if (!existsSync(path)) return '当前没有会话文件可更新';
    const saved = stored(path);
    return saved && !isSameAccount(saved, session) ? '身份与当前账号 home 的会话不一致（期间换过账号）' : undefined;
  }

  function writeSession(session: AuthSession): boolean {
    const path = sessionPath();
    const obstacle = obstacleTo(path, session);
    if (obstacle) {
      diagnose(`丢弃迟到的会话回写：${obstacle}`);
      return false;
    }
    const [knownId, id] = [userIdOf(stored(path)?.user), userIdOf(session.user)];
    save(path, session);
    if (knownId && id && id !== knownId) notify('onUserIdChanged', onUserIdChanged, session.user);
    return true;
  }

  function writeSessionIfSameEpoch(session: AuthSession, epochAtStart: number): boolean {
    if (epoch === epochAtStart) return writeSession(session);
    diagnose('丢弃迟到的会话回写：往返期间已登出或换了账号');
    return false;
  }

  function beginSession(session: AuthSession, chooseHome: () => void): void {
    epoch += 1;
    chooseHome();
    save(sessionPath(), session);
  }

  function clearSession(): void {
    epoch += 1;
    changes.ended();
    const path = sessionPath();
    endedTokens.set(path, stored(path)?.accessToken ?? '');
    file.remove(path);
  }

  return { readSession, sessionEpoch: () => epoch, writeSession, writeSessionIfSameEpoch, beginSession, clearSession };
}

/** The service may merge two accounts under one phone; then the id changes. */
export function isSameAccount(one: AuthSession, other: AuthSession): boolean {
  const [id, otherId] = [userIdOf(one.user), userIdOf(other.user)];
  const phone = phoneOf(one.user);
  return !id || !otherId || id === otherId || (phone !== '' && phone === phoneOf(other.user));
}

/** The service's word counts before the computer's own; 0 or less means no limit. */
function resolveSessionMaxAgeDays({ user }: AuthSession): number {
  const ofService = number(user.sessionMaxAgeDays, Number.NaN);
  if (!Number.isNaN(ofService)) return ofService;
  const ofComputer = process.env.QUORVANE_SESSION_MAX_DAYS;
  return number(ofComputer ? Number(ofComputer) : undefined, SESSION_MAX_AGE_DAYS_DEFAULT);
}
