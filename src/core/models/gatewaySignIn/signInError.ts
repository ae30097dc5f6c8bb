// Why a sign-in to a gateway, or its renewal, failed. The message is for people.

import { CodedError } from '../../../base/codedError.ts';

export type GatewayFailure =
  | 'invalid_config'
  | 'policy_locked'
  | 'not_logged_in'
  | 'authorization_denied'
  | 'state_mismatch'
  | 'missing_code'
  | 'timeout'
  | 'cancelled'
  | 'token_exchange_failed'
  | 'refresh_transient'
  | 'refresh_rejected';

export class GatewayOAuthError extends CodedError {
  readonly kind: GatewayFailure;

  constructor(kind: GatewayFailure, message: string) {
    super(`GATEWAY_${kind.toUpperCase()}`, message);
    this.name = 'GatewayOAuthError';
    this.kind = kind;
  }
}
