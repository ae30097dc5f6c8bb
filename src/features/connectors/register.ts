// Answers what pages ask about connectors, and tells them when a test begins and ends.

import { record, text } from '../../base/loose.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { ConnectorsService } from './connectorsService.ts';
import type { ConnectorSignIn } from './signIn.ts';
import type { ToolDescriptions } from './toolDescriptions.ts';
import { withSecretsApart } from './typedSecrets.ts';

/**
 * Every id from a page goes through text() before the service or the sign-in sees it. Handlers
 * return what the called method gives, and failures aren't caught here.
 */
export function registerConnectors(
  { handle }: Registrar,
  connectors: ConnectorsService,
  signIn: Pick<ConnectorSignIn, 'reopenPage' | 'signIn'>,
  descriptions: Pick<ToolDescriptions, 'translate'>,
): void {
  connectors.on('tested', (connector) => broadcast('CONNECTORS_STATUS_CHANGED', connector));
  handle('CONNECTORS_LIST', () => connectors.list());
  // An id that no connector has leads to an empty list of descriptions, not to an error. Tools
  // marked as collided are left out before anything is translated.
  handle('CONNECTORS_TOOL_TEXTS', ({ id }) => {
    const offered = connectors.get(text(id))?.tools.filter(({ collided }) => !collided) ?? [];
    return descriptions.translate(offered.map(({ description }) => description));
  });
  handle('SETTINGS_CONNECTORS_SAVE', ({ connector, secrets }) => {
    const typed = withSecretsApart(connector);
    // The connector is saved first, in the form that withSecretsApart leaves, and the values
    // follow under their refs.
    connectors.save(typed.connector);
    // The later spread wins: when both hold the same ref, the value taken out of the connector
    // replaces the one from the secrets field.
    for (const [ref, value] of Object.entries({ ...record(secrets), ...typed.secrets }))
      connectors.setSecret(ref, text(value));
    return connectors.list();
  });
  handle('SETTINGS_CONNECTORS_REMOVE', ({ id }) => connectors.remove(text(id)));
  // Nothing but a literal true switches a connector on; a missing field, 1 or "true" switches it
  // off.
  handle('SETTINGS_CONNECTORS_SWITCH', ({ id, enabled }) => connectors.setEnabled(text(id), enabled === true));
  handle('SETTINGS_CONNECTORS_APPROVAL', ({ id, approval }) => connectors.setApproval(text(id), approval));
  // Leaving approval out means the same as sending null, so the service never gets undefined for
  // it. Access below follows the same rule.
  handle('SETTINGS_CONNECTORS_TOOL_APPROVAL', ({ id, tool, approval = null }) =>
    connectors.setToolApproval(text(id), text(tool), approval),
  );
  handle('SETTINGS_CONNECTORS_TOOL_ACCESS', ({ id, tool, access = null }) =>
    connectors.setToolAccess(text(id), text(tool), access),
  );
  handle('SETTINGS_CONNECTORS_TEST', ({ id }) => connectors.test(text(id)));
  handle('SETTINGS_CONNECTORS_SIGN_IN', async ({ id }) => {
    const answer = await signIn.signIn(text(id));
    // Read only after the sign-in has ended, so that pages get the connector as it is then. If
    // signIn rejects, nothing is broadcast; if the connector is gone by now, the answer still goes
    // back.
    const connector = connectors.get(text(id));
    if (connector) broadcast('CONNECTORS_STATUS_CHANGED', connector);
    return answer;
  });
  handle('SETTINGS_CONNECTORS_SIGN_IN_PAGE', ({ id }) => signIn.reopenPage(text(id)));
  handle('SETTINGS_CONNECTORS_SIGN_OUT', ({ id }) => connectors.oauthLogout(text(id)));
}
