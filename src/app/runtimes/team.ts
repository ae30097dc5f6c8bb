// What a company rules for its people on every computer: which data and models sub-accounts may use, and who may open which
// workbench.

import { CodedError } from '../../base/codedError.ts';
import type { Loose } from '../../base/loose.ts';
import { onAppWillQuit } from '../../base/quitCleanups.ts';
import { t } from '../../base/texts/translate.ts';
import { normalizeBaseUrl } from '../../core/accounts/cloudAddresses.ts';
import { registerOrgAccessHandlers } from '../../core/accounts/organisation/commands.ts';
import { OrgAccess } from '../../core/accounts/organisation/orgAccess.ts';
import { signInRequired } from '../../core/accounts/service/errors.ts';
import { LibraryClient } from '../../core/accounts/service/libraryClient.ts';
import { TeamGrants } from '../../core/accounts/teamGrants/teamGrants.ts';
import { isAccountOwner } from '../../core/accounts/userRecord.ts';
import { ownerGrantKeys } from '../../core/company-data/grants.ts';
import { MODEL_TIERS } from '../../core/models/tiers/rules.ts';
import type { ModelTiers } from '../../core/models/tiers/tierState.ts';
import type { CompanyData } from './companyData.ts';
import type { RuntimeNeeds } from './runtimeNeeds.ts';

export interface TeamNeeds extends RuntimeNeeds {
  readonly companyData: CompanyData;
}

/** Agents start with the data that the main account granted when it was last asked. It is asked anew once there are tiers. */
export function openTeam(needs: TeamNeeds): { readonly followTeam: (modelTiers: ModelTiers) => void } {
  // Two users share one client: the commands for the organisation's access reach it through
  // `connected`, which throws when there is no connection to be had, while the team's grants take
  // it directly and ask `isEnabled` instead.
  const { account, desktop, handlers, offline, scope, sealedFields } = needs;
  const { serviceAuth } = account;
  const { fetch } = desktop.host.system;
  const client = new LibraryClient({
    // Address and token are functions, so a request made after signing in again, or to another
    // address, uses what holds then. Plain values would freeze the state of the start.
    baseUrl: () => normalizeBaseUrl(serviceAuth.getApiBaseUrl()),
    token: () => serviceAuth.readSession()?.accessToken,
    fetch,
  });
  // Checked at each use, not at opening, because a session can come and go. The offline edition is
  // asked first: there the error is `OFFLINE_EDITION` even when nobody is signed in, since signing
  // in wouldn't help.
  const connected = () => {
    if (offline) throw new CodedError('OFFLINE_EDITION', t('离线版不连接Velmaro云'));
    if (!serviceAuth.readSession()) throw signInRequired();
    return client;
  };
  const orgAccess = new OrgAccess({ dir: () => scope.accountPath('org-access'), client: connected, log: desktop.log });
  registerOrgAccessHandlers(handlers, {
    access: orgAccess,
    client: connected,
    scope,
    sealedFields,
    dataScopes: () => ({}),
    fetch,
    wecomApi: desktop.installation.isPackagedApp ? undefined : process.env.QUORVANE_WECOM_API,
  });
  return { followTeam: keepTeamGrants(needs, client) };
}

/**
 * Works in two steps, because grants are needed before model tiers exist. The first step builds
 * the team's grants and connects their data sources; the returned function supplies the tiers and
 * starts the work.
 */
function keepTeamGrants({ account, companyData, desktop, offline, scope }: TeamNeeds, client: LibraryClient) {
  // Unset until the returned function runs. The `tiers` functions below read it, so they must not
  // be called earlier; that is why `team.start()` waits for the second step.
  let modelTiers: ModelTiers;
  const { currentUser, grants } = companyData;
  // For a sub-account the list is empty, so its own keys never stand for the main account. It is
  // worked out at each call because the current user can change.
  const master = () => (isAccountOwner(currentUser()) ? ownerGrantKeys(currentUser()) : []);
  const team = new TeamGrants({
    scope,
    client,
    isEnabled: () => !offline && account.serviceAuth.readSession() !== null,
    currentUser,
    dataSources: {
      // Undefined tells that this account has decided nothing yet, which is kept apart from
      // decisions that exist.
      grants: () => (grants.hasDecisionsOf(master()) ? grants.grantsOfMaster(master()) : undefined),
      adopt: (held, decidedHere) => void grants.hydrateMasterGrants(master(), held, decidedHere),
      replace: (phone, sources) => void grants.setGrant(master(), phone, sources),
    },
    tiers: {
      names: MODEL_TIERS,
      // A mapping without entries counts as no decision: `{}` gives undefined, while a mapping
      // with one tier is handed over whole.
      mapping: () => {
        const { mapping } = modelTiers.readModelTierState();
        return Object.keys(mapping).length > 0 ? (mapping as Readonly<Record<string, Loose>>) : undefined;
      },
      // The state is read again and spread first, so only `mapping` is replaced and the other tier
      // settings stay.
      adopt: (mapping) => modelTiers.writeModelTierState({ ...modelTiers.readModelTierState(), mapping }),
    },
    onSourcesChanged: () => grants.notifyDataSourceGrantsChanged(),
    log: desktop.log,
  });
  // Connected at once, so data grants can already draw on the team's sources while there are no
  // tiers. Writes are reported only from the second step on.
  grants.configureDataSourceGrants({ teamSources: team.teamSources });
  return (tiers: ModelTiers) => {
    // Has to be the first step here: `start` and `sync` may reach the `tiers` functions, which
    // would fail on an unset variable.
    modelTiers = tiers;
    grants.configureDataSourceGrants({ onWrite: team.noteChange });
    modelTiers.configureModelTiers({ teamMapping: team.teamTiers, onWrite: team.noteChange });
    // Not awaited, so whoever calls `followTeam` goes on at once. Writes are already connected by
    // now, and a later change of account asks anew through `sync`.
    void team.start();
    scope.onAccountKeyChange(() => void team.sync());
    onAppWillQuit('team-grants-sync', () => team.stop());
  };
}
