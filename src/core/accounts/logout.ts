// What a sign-out ends besides the session: the account's settings and keys in memory, and the services that act for the
// account. Those that ran come back when the same account signs in again.

import { messageOf } from '../../base/errors/messageOf.ts';
import type { Log } from '../../base/log/log.ts';
import type { AccountContext } from './accountContext.ts';

export interface AccountService {
  /** Also when it fails to answer, a service counts as idle. */
  readonly isRunning: () => boolean;
  readonly start: () => unknown;
  readonly stop: () => unknown;
}

/** What the log calls them. */
const labels = { yelvo: 'yelvo-api', gateway: 'IM 网关', cluster: '集群发现', pairing: '配对审批' } as const;
type ServiceName = keyof typeof labels;
const names = Object.keys(labels) as ServiceName[];
type WhichServices = Readonly<Record<ServiceName, boolean>>;
const none: WhichServices = { yelvo: false, gateway: false, cluster: false, pairing: false };

export class AccountServices {
  readonly #log: Log;
  readonly #services = new Map<ServiceName, AccountService>();
  #stoppedByLogout: WhichServices | undefined;

  constructor(log: Log) {
    this.#log = log;
  }

  /** For whoever builds the service. */
  add(name: ServiceName, service: AccountService): void {
    this.#services.set(name, service);
  }

  /** For a service that waits since the application started with nobody signed in. */
  startAtSignIn(name: ServiceName): void {
    this.#stoppedByLogout = { ...none, ...this.#stoppedByLogout, [name]: true };
  }

  /** A second sign-out doesn't forget what the first one stopped. */
  stopForLogout(): void {
    this.#stoppedByLogout ??= {
      yelvo: this.#isRunning('yelvo'),
      gateway: this.#isRunning('gateway'),
      cluster: this.#isRunning('cluster'),
      pairing: this.#isRunning('pairing'),
    };
    for (const service of this.#services.values()) {
      attempt(service.stop).catch(() => {}); // the next start of the application ends what is left
    }
  }

  /** Doesn't wait for them. `tag` names the cause in the log. */
  resumeStoppedByLogout(tag: string): void {
    const stopped = this.#stoppedByLogout;
    this.#stoppedByLogout = undefined;
    if (!stopped) return;
    for (const name of names.filter((one) => stopped[one])) {
      attempt(() => this.#services.get(name)?.start()).catch((error) =>
        this.#log.warn('auth', `${tag} 后重新拉起${labels[name]}失败`, { error: messageOf(error) }),
      );
    }
    this.#log.info('auth', `${tag}：同一账号重新登录，已拉回登出时停掉的后台服务`, stopped);
  }

  /** Another account signed in: its own process decides what runs. */
  forgetStoppedByLogout(): void {
    this.#stoppedByLogout = undefined;
  }

  #isRunning(name: ServiceName): boolean {
    try {
      return this.#services.get(name)?.isRunning() ?? false;
    } catch {
      return false;
    }
  }
}

/** Whatever it throws, now or later, is the promise's failure. */
const attempt = async (action: () => unknown) => action();

export function clearAccountStateOnLogout({ onLogout, services }: Pick<AccountContext, 'onLogout' | 'services'>): void {
  onLogout();
  services.stopForLogout();
}
