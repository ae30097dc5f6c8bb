// What the desktop tells its agents in environment variables: how to call back, whose account they work for, what the
// company allows. Read anew at each start of an agent. A source that isn't there or fails tells nothing.

import { ENVIRONMENT } from '../../../agent/contract.ts';
import { type Loose, record } from '../../base/loose.ts';
import { type Environment, readDynamicEnv } from '../../base/processes/environment.ts';
import { fieldText, isAccountOwner, masterRefOf, phoneOf } from '../accounts/userRecord.ts';
import { AGENT_ENV_DEFAULTS } from './environment.ts';
import type { AgentRuntimeFlagStore } from './runtimeFlags.ts';

type Variables = Record<string, string>;

export interface AgentVariableSources {
  /** The application's own data: the agent keeps its tools and commands away from it. */
  readonly dataFolder: string;
  readonly flags: Pick<AgentRuntimeFlagStore, 'variables'>;
  /** The bridge through which agents call back; nothing until it listens. */
  readonly bridge?: () => { readonly url: string; readonly token: string } | undefined;
  /** Who is signed in, and the folder with the credentials shared in the team. */
  readonly identity?: () => { readonly user: Loose; readonly sharedDir: string } | undefined;
  readonly region?: () => string;
  /** Of connectors: what the agent's configuration refers to. */
  readonly connectorTokens?: () => Variables;
  /** What installers of connectors have to be told, so that packages are looked at before they come in. */
  readonly connectorGuard?: () => Readonly<Record<string, string | null>>;
  /** How long a permission request waits for a person, where people or their company decide it. */
  readonly approvalTimeoutSeconds?: () => number | undefined;
  /** Whether databases on this machine may be used. */
  readonly databaseSwitch?: () => Variables;
  /** Only in the offline edition. */
  readonly offline?: () => OfflineNetwork;
}

export interface OfflineNetwork {
  /** Besides private addresses. */
  readonly hosts: readonly string[];
  /** Gets a line for each request that was refused. */
  readonly logFile: string;
}

const offlineEnv = (offline: AgentVariableSources['offline']): Variables =>
  readDynamicEnv(
    offline &&
      (() => {
        const { hosts, logFile } = offline();
        return {
          [ENVIRONMENT.offline]: '1',
          [ENVIRONMENT.offlineAllowHosts]: hosts.join(','),
          [ENVIRONMENT.offlineEgressLog]: logFile,
        };
      }),
  );

export class AgentVariables {
  readonly #sources: AgentVariableSources;

  constructor(sources: AgentVariableSources) {
    this.#sources = sources;
  }

  /** What the user set himself goes first, except for the region and the offline edition. */
  agentEnvDefaults(userEnv: Readonly<Environment> = process.env): Variables {
    const { offline, region } = this.#sources;
    const defaults = Object.entries(AGENT_ENV_DEFAULTS).map(([name, value]) => [name, userEnv[name] ?? value]);
    const regionVariable = region && (() => ({ [ENVIRONMENT.region]: region() }));
    return { ...Object.fromEntries(defaults), ...offlineEnv(offline), ...readDynamicEnv(regionVariable) };
  }

  /** Until the bridge listens its variables are blank, so that a child inherits none from elsewhere. */
  agentBridgeEnv({ blankWhenUnset = true } = {}): Variables {
    const { approvalTimeoutSeconds, bridge, dataFolder, offline } = this.#sources;
    const { url = '', token = '' } = bridge?.() ?? {};
    const { DESKTOP_EXECUTION_MODE: wanted } = process.env;
    const executionMode = wanted === 'foreground' || wanted === 'background' ? wanted : 'auto';
    return {
      ...((blankWhenUnset || url !== '') && { [ENVIRONMENT.bridgeUrl]: url, [ENVIRONMENT.bridgeToken]: token }),
      [ENVIRONMENT.approvalTimeout]: String(approvalTimeoutSeconds?.() ?? ''),
      [ENVIRONMENT.computerUseStrict]: '1',
      [ENVIRONMENT.dataFolder]: dataFolder,
      [ENVIRONMENT.desktopPid]: String(process.pid),
      DESKTOP_EXECUTION_MODE: executionMode,
      DESKTOP_INPUT_BACKEND: executionMode,
      ...offlineEnv(offline),
    };
  }

  sessionDynamicEnv(): Variables {
    const { connectorGuard, connectorTokens, databaseSwitch, flags } = this.#sources;
    const guard = connectorGuard && (() => ({ [ENVIRONMENT.connectorGuard]: JSON.stringify(connectorGuard()) }));
    return {
      ...readDynamicEnv(connectorTokens),
      ...readDynamicEnv(guard),
      ...flags.variables(),
      ...this.accountIdentityEnv(),
      ...readDynamicEnv(databaseSwitch),
    };
  }

  accountIdentityEnv(): Variables {
    return readDynamicEnv(() => {
      const { user, sharedDir } = record(this.#sources.identity?.());
      const id = phoneOf(user) || (isAccountOwner(user) ? fieldText(record(user).id) : '');
      if (id === '' || !sharedDir) return {};
      const master = masterRefOf(user);
      const department = fieldText(record(user).department);
      return {
        QUORVANE_SHARED_CREDENTIALS_DIR: sharedDir,
        QUORVANE_ACCOUNT_ID: id,
        ...(master && { QUORVANE_ACCOUNT_MASTER_ID: master }),
        ...(department && { QUORVANE_ACCOUNT_DEPARTMENT: department }),
      };
    });
  }
}
