// Who may manage the members of a team, and how such commands tell that they failed.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { AccountContext } from '../accountContext.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import { isAccountOwner, isSubAccount } from '../userRecord.ts';

/** Each command for team members begins with this. */
export function subAcctGuard(
  { authState, serviceAuth }: Pick<AccountContext, 'authState' | 'serviceAuth'>,
  requireOwner = false,
): ServiceAuth {
  if (!serviceAuth) throw new Error(t('认证服务未初始化'));
  if (!authState.authenticated) throw new CodedError('AUTH_REQUIRED', t('请先登录账号后再执行此操作'));
  const user = serviceAuth.readSession()?.user;
  if (isSubAccount(user)) throw new CodedError('SUB_ACCOUNT_FORBIDDEN', t('子账号不能管理团队成员'));
  if (requireOwner && !isAccountOwner(user)) {
    throw new CodedError('OWNER_REQUIRED', t('仅主账号可以管理团队成员'));
  }
  return serviceAuth;
}

export interface TeamCommandFailure {
  readonly ok: false;
  readonly code?: string;
  readonly message: string;
}

/** The service writes some codes in front of its message: "MEMBER_LIMIT: …". */
export function normSubAcctErr(error: unknown): TeamCommandFailure {
  const fallback = t('操作失败');
  const raw = messageOf(error) || fallback;
  const [, leadingCode, said = ''] = /^([A-Z][A-Z0-9_]+):(.*)$/s.exec(raw) ?? [];
  const code = leadingCode || text(record(error).code);
  const message = userFacingError(said.trim() || raw, fallback);
  return { ok: false, ...(code && { code }), message };
}
