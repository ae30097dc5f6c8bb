// The commands of the account, for the application's pages.

import { messageOf } from '../../../base/errors/messageOf.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { AccountContext } from '../accountContext.ts';
import { applyUserApiKeysFromService, ensureDefaultQuorvaneKey } from '../keysAfterSignIn.ts';
import { accountCommands } from './accountCommand.ts';
import { registerBillingCommands } from './billing.ts';
import { registerBindingCommands } from './bindings.ts';
import { registerEnterpriseProfileCommands } from './enterpriseProfile.ts';
import { registerSessionCommands } from './session.ts';
import { registerSignInCommands } from './signIn.ts';
import { registerTeamCommands } from './team.ts';

/**
 * Call it once, when the account client and the models are there. What it gives ends when the model keys of a user who is
 * signed in already have arrived; it never fails.
 */
export function registerAuthHandlers(registrar: Registrar, context: AccountContext): Promise<void> {
  const command = accountCommands(registrar, context);
  registerSessionCommands(registrar, context, command);
  registerSignInCommands(context, command);
  registerBindingCommands(context, command);
  registerBillingCommands(registrar, command, context.brandChannel);
  registerEnterpriseProfileCommands(registrar, context);
  registerTeamCommands(registrar, context);
  return context.authState.authenticated ? bringKeys(context) : Promise.resolve();
}

/** A sign-in with another account leaves all of this to the process that starts after it. */
async function bringKeys(context: AccountContext): Promise<void> {
  const warn = (error: unknown) =>
    context.log.warn('auth', '启动静默恢复:同步账号 API key 失败(可手动重登兜底)', { error: messageOf(error) });
  await applyUserApiKeysFromService(context).catch(warn);
  await ensureDefaultQuorvaneKey(context).catch(warn);
}
