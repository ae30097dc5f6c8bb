// Signing in with a connector's service. The agent opens the service's page when it uses the connector: so it is asked to
// use any tool that changes nothing, and the answer is whether it has its credentials then.

import { setTimeout as wait } from 'node:timers/promises';
import { userFacingError } from '../../base/errors/userFacing.ts';
import { t } from '../../base/texts/translate.ts';
import type { SignInAnswer } from '../../bridge/requests/connectors.ts';
import type { ConnectorsService } from './connectorsService.ts';

export interface SignInNeeds {
  readonly connectors: Pick<ConnectorsService, 'clearAgentPark' | 'oauthLoginPage' | 'oauthStatus'>;
  /** One turn of an agent with its tools. */
  readonly askAgent: (prompt: string) => Promise<unknown>;
  readonly openPage: (url: string) => unknown;
  readonly now?: () => number;
  readonly wait?: (milliseconds: number) => Promise<unknown>;
}

export const OAUTH_POLL_MS = 1000;
/** After the page is gone, the agent still fetches the credentials. */
export const OAUTH_TOKEN_GRACE_MS = 5000;

export class ConnectorSignIn {
  readonly #needs: Required<SignInNeeds>;
  readonly #running = new Map<string, Promise<SignInAnswer>>();

  constructor(needs: SignInNeeds) {
    this.#needs = { now: Date.now, wait, ...needs };
  }

  /** Never fails: the answer says why nobody is signed in. */
  signIn(id: string): Promise<SignInAnswer> {
    const running = this.#running.get(id) ?? this.#signIn(id).finally(() => this.#running.delete(id));
    this.#running.set(id, running);
    return running;
  }

  async #signIn(id: string): Promise<SignInAnswer> {
    const { askAgent, connectors } = this.#needs;
    const isSignedIn = () => connectors.oauthStatus(id).state === 'logged_in';
    if (isSignedIn()) return { ok: true, status: connectors.oauthStatus(id) };
    connectors.clearAgentPark(id);
    const prompt = t(
      '请调用连接器「{p0}」提供的任意一个只读工具（列表 / 查询 / 状态类，参数用最小合法值）以完成登录授权；如果需要登录，等待授权完成后再试一次。不要调用会修改数据的工具。完成后只回复 OK。',
      { p0: id },
    );
    const failure = await Promise.resolve(askAgent(prompt)).then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    const page = isSignedIn() ? undefined : await this.#pageClosed(id);
    const status = connectors.oauthStatus(id);
    if (status.state === 'logged_in') return { ok: true, status };
    if (page?.hasExpired) {
      return { ok: false, status, message: t('登录页已过期（5 分钟内没有完成登录）。请再点一次登录。') };
    }
    const message =
      failure && !page
        ? userFacingError(failure.error, t('登录未完成')).slice(0, 500)
        : t('没有拿到登录凭据，请在浏览器里完成授权后再试');
    return { ok: false, status, message };
  }

  /** Waits as long as the page is open. Nothing when there was none. */
  async #pageClosed(id: string): Promise<{ readonly hasExpired: boolean } | undefined> {
    const { connectors, now } = this.#needs;
    let seen: { readonly hasExpired: boolean; readonly at: number } | undefined;
    while (connectors.oauthStatus(id).state !== 'logged_in') {
      const page = connectors.oauthLoginPage(id);
      if (page) seen = { hasExpired: page.expiresAt - now() <= 2 * OAUTH_POLL_MS, at: now() };
      else if (!seen || now() - seen.at >= OAUTH_TOKEN_GRACE_MS) break;
      await this.#needs.wait(OAUTH_POLL_MS);
    }
    return seen;
  }

  async reopenPage(id: string): Promise<SignInAnswer & { readonly pending: boolean }> {
    const { connectors, now, openPage } = this.#needs;
    const status = connectors.oauthStatus(id);
    if (status.state === 'logged_in') return { ok: true, pending: false, status };
    const page = connectors.oauthLoginPage(id);
    if (!page) {
      const message = this.#running.has(id)
        ? t('登录页还没准备好，请过几秒再试')
        : t('现在没有等待中的登录页，请点登录重新发起');
      return { ok: false, pending: false, status, message };
    }
    try {
      await openPage(page.url);
      const minutes = Math.max(1, Math.round((page.expiresAt - now()) / 60_000));
      const message = t('已重新打开登录页，请在约 {p0} 分钟内完成登录', { p0: minutes });
      return { ok: false, pending: true, status, message };
    } catch (error) {
      const message = userFacingError(error, t('没能打开浏览器，请稍后再试')).slice(0, 300);
      return { ok: false, pending: true, status, message };
    }
  }
}
