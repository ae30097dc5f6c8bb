// What the agent keeps of people's sign-ins with their connectors' services. Whatever can't be read counts as no sign-in.

import { readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { CONNECTOR_FILES } from '../../../../agent/contract.ts';
import { finiteNumber, isRecord, jsonIn, type Loose, text } from '../../../base/loose.ts';
import type { OauthStatus } from '../../../bridge/requests/connectors.ts';

export interface LoginPage {
  readonly url: string;
  /** Milliseconds since 1970. */
  readonly expiresAt: number;
  readonly pid: number;
}

const signInFile = (home: string, id: string) => join(home, CONNECTOR_FILES.signIns, `${id}.json`);
const loginPageFile = (home: string, id: string) => join(home, CONNECTOR_FILES.signIns, `${id}.login.json`);

/** Some services count in milliseconds. */
const millisecondsOf = (time: number): number => (time > 1e12 ? time : time * 1000);

/**
 * An absolute expires_at wins over expires_in, which counts from changedAt and gives nothing when
 * that is unknown. With expires_in 3600 and a change at 1700000000000, the token ends at
 * 1700003600000.
 */
export function oauthStatusFromToken(token: Loose, changedAt: number | undefined, now: number): OauthStatus {
  const canRefresh = text(token.refresh_token) !== '';
  const at = finiteNumber(token.expires_at);
  const after = finiteNumber(token.expires_in);
  const byAge = after !== undefined && changedAt !== undefined ? changedAt + after * 1000 : undefined;
  // Values up to 1e12 are taken as seconds: 1700000000 becomes 1700000000000, while 1700000000000
  // stays as it is.
  const expiresAt = at === undefined ? byAge : millisecondsOf(at);
  // A refresh token keeps the state at logged_in even after the end, and so does an unknown end. A
  // token that ends exactly now is over.
  const isOver = expiresAt !== undefined && expiresAt <= now && !canRefresh;
  return { state: isOver ? 'expired' : 'logged_in', canRefresh, ...(expiresAt !== undefined && { expiresAt }) };
}

export function readOauthAccessToken(
  home: string,
  id: string,
  now: number = Date.now(),
): { readonly status: OauthStatus; readonly accessToken?: string } {
  try {
    const path = signInFile(home, id);
    const token = jsonIn(readFileSync(path, 'utf8'));
    if (isRecord(token)) {
      const accessToken = text(token.access_token).trim();
      // The file's last change stands in for the time of issue, as expires_in is only a span.
      // Should the stat fail, the catch below turns the result into logged_out.
      const status = oauthStatusFromToken(token, statSync(path).mtimeMs, now);
      return { status, ...(accessToken && { accessToken }) };
    }
  } catch {
    // Nobody has signed in yet.
  }
  return { status: { state: 'logged_out', canRefresh: false } };
}

/** True when nothing is left of the sign-in. */
export function clearOauthToken(home: string, id: string): boolean {
  try {
    // With force, a missing file is no error, so clearing twice returns true both times.
    rmSync(signInFile(home, id), { force: true });
    return true;
  } catch {
    return false;
  }
}

/** The page where somebody is to sign in, as long as the agent waits for it. */
export function readPendingOauthLoginPage(
  home: string,
  id: string,
  now: number = Date.now(),
  isAlive: (pid: number) => boolean = isRunning,
): LoginPage | undefined {
  try {
    const page = jsonIn(readFileSync(loginPageFile(home, id), 'utf8'));
    if (!isRecord(page)) return undefined;
    const url = text(page.url);
    // A missing time becomes 0, which is never after now, so such a page is dropped.
    const expiresAt = millisecondsOf(finiteNumber(page.expires_at) ?? 0);
    const { pid } = page;
    // Zero and negative numbers would address process groups in process.kill, so they must not
    // reach isAlive.
    const isWaiting = typeof pid === 'number' && Number.isInteger(pid) && pid > 0 && isAlive(pid);
    return isWaiting && isSafePage(url) && expiresAt > now ? { url, expiresAt, pid } : undefined;
  } catch {
    return undefined;
  }
}

function isRunning(pid: number): boolean {
  try {
    // Signal 0 delivers nothing and only checks that the process exists; for one that is gone it
    // throws ESRCH, which gives false.
    return process.kill(pid, 0);
  } catch (error) {
    // It runs, but belongs to somebody else.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

function isSafePage(url: string): boolean {
  // URL.parse gives null for an invalid address; the empty object then leaves protocol undefined
  // and the answer false.
  const { protocol, hostname } = URL.parse(url) ?? {};
  return (
    protocol === 'https:' || (protocol === 'http:' && ['127.0.0.1', 'localhost', '[::1]'].includes(hostname ?? ''))
  );
}
