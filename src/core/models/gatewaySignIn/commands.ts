// The commands by which people set up a gateway of their company, sign in and out.

import { type AuditEntry, audit } from '../../../base/log/auditTrail.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { validatePayload } from '../../../bridge/payloadChecks.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { GatewayOAuthStatus } from '../../../bridge/requests/models.ts';
import type { GatewayOAuthManager } from './manager.ts';

export function registerModelGatewayAuthHandlers({ handle }: Registrar, manager: GatewayOAuthManager): void {
  handle('MODEL_GATEWAY_AUTH_LIST', () => manager.list());
  handle('MODEL_GATEWAY_AUTH_SAVE', async (payload) => {
    rateLimit('MODEL_GATEWAY_AUTH_SAVE', 30);
    validatePayload(payload, 'MODEL_GATEWAY_AUTH_SAVE', { provider: 'string', config: 'object' });
    const status = await manager.saveConfig(payload.provider, payload.config);
    // The mode comes from the returned status, since the payload may leave it out.
    return audited('config.change', status, `:${status.config.mode}`);
  });
  handle('MODEL_GATEWAY_AUTH_LOGIN', async (payload) => {
    rateLimit('MODEL_GATEWAY_AUTH_LOGIN', 10);
    // The call stays open until the sign-in ends. One that fails or is cancelled throws before
    // anything reaches the audit trail.
    return audited('auth.login', await manager.login(providerIn(payload, 'MODEL_GATEWAY_AUTH_LOGIN')));
  });
  // Answers at once; the login call that is still waiting is the one that fails.
  handle('MODEL_GATEWAY_AUTH_CANCEL', (payload) => {
    manager.cancelLogin(providerIn(payload, 'MODEL_GATEWAY_AUTH_CANCEL'));
    return { ok: true };
  });
  handle('MODEL_GATEWAY_AUTH_LOGOUT', async (payload) =>
    audited('auth.logout', await manager.logout(providerIn(payload, 'MODEL_GATEWAY_AUTH_LOGOUT'))),
  );
}

/**
 * The payload arrives untyped, and the check is what lets the provider be read as a string.
 */
function providerIn(payload: unknown, label: string): string {
  validatePayload(payload, label, { provider: 'string' });
  return payload.provider;
}

/**
 * Called only with the status of a finished action, which is why the result is fixed. Saving OAuth
 * for openai gives the subject "model-gateway-auth:openai:oauth". The status is handed through as
 * the handler's answer.
 */
function audited(action: AuditEntry['action'], status: GatewayOAuthStatus, more = ''): GatewayOAuthStatus {
  audit({ actor: 'user', action, result: 'ok', subject: `model-gateway-auth:${status.provider}${more}` });
  return status;
}
