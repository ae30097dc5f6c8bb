// The members of a team: who may manage them, and the commands for it.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { list, record, text } from '../../../base/loose.ts';
import { i18nKey, t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { TeamAnswer } from '../../../bridge/requests/company.ts';
import type { AccountContext } from '../accountContext.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import { fieldText, isAccountOwner, isSubAccount } from '../userRecord.ts';
import { isMainlandMobile, lastDigits } from './credentialForms.ts';

/** Each command for team members begins with this. */
export function subAcctGuard(
  { authState, serviceAuth }: Pick<AccountContext, 'authState' | 'serviceAuth'>,
  requireOwner = false,
): ServiceAuth {
  // The checks go from the general to the particular, so the first reason that applies is the one
  // that is told. A caller gets the client only from here, after all of them have passed.
  if (!serviceAuth) throw new Error(t('认证服务未初始化'));
  if (!authState.authenticated) throw new CodedError('AUTH_REQUIRED', t('请先登录账号后再执行此操作'));
  // Who asks is read from the saved session, not from what the page sends.
  const user = serviceAuth.readSession()?.user;
  // Comes before the owner check, so a team member is told SUB_ACCOUNT_FORBIDDEN even where an
  // owner is required.
  if (isSubAccount(user)) throw new CodedError('SUB_ACCOUNT_FORBIDDEN', t('子账号不能管理团队成员'));
  if (requireOwner && !isAccountOwner(user)) {
    throw new CodedError('OWNER_REQUIRED', t('仅主账号可以管理团队成员'));
  }
  return serviceAuth;
}

/**
 * Has no code field when neither the message nor the error gives one.
 */
export interface TeamCommandFailure {
  readonly ok: false;
  readonly code?: string;
  readonly message: string;
}

/** The service writes Chinese. */
const REFUSALS: ReadonlyMap<string, string> = new Map([
  ['ACCOUNT_EXISTS', i18nKey('这个手机号已经有自己的账号')],
  ['MEMBER_UNKNOWN', i18nKey('团队里没有这个成员')],
]);

/** The service writes some codes in front of its message: "MEMBER_LIMIT: …". */
export function normSubAcctErr(error: unknown): TeamCommandFailure {
  const fallback = t('操作失败');
  const raw = messageOf(error) || fallback;
  // "MEMBER_LIMIT: full" gives the code MEMBER_LIMIT and the text " full". The s flag lets the
  // text run over several lines. Without a match both codes fall to the error's own field and the
  // whole message is used.
  const [, leadingCode, said = ''] = /^([A-Z][A-Z0-9_]+):(.*)$/s.exec(raw) ?? [];
  const code = leadingCode || text(record(error).code);
  const known = REFUSALS.get(code);
  // A known code gets our text, translated at the time of the call. Otherwise the words after the
  // colon count, or the whole message when nothing follows it.
  const message = known ? t(known) : userFacingError(said.trim() || raw, fallback);
  return { ok: false, ...(code && { code }), message };
}

export function registerTeamCommands(
  { handle }: Registrar,
  context: Pick<AccountContext, 'authState' | 'log' | 'serviceAuth'>,
): void {
  /** Each command answers with the members as they are then. */
  const withMembers = async (change: (client: ServiceAuth) => Promise<unknown>): Promise<TeamAnswer> => {
    // Outside the try, so a refusal by the guard is thrown, while errors of the change itself are
    // answered as ok false.
    const client = subAcctGuard(context, true);
    try {
      await change(client);
      // Asked for after the change has ended, so the list already reflects it.
      const members = list(record(await client.listSubAccounts()).items).map(record);
      return {
        ok: true,
        members: members.map(({ id, phone, displayName }) => ({
          id: fieldText(id),
          phone: fieldText(phone),
          displayName: text(displayName),
        })),
      };
    } catch (error) {
      return normSubAcctErr(error);
    }
  };

  // Changes nothing and just lists, but passes the same owner check.
  handle('SUB_ACCOUNT_LIST', () => withMembers(async () => {}));
  handle('SUB_ACCOUNT_ADD', ({ phone, displayName }) =>
    withMembers(async (client) => {
      const number = text(phone).trim();
      // Thrown within the change, so the page gets it as an answer from normSubAcctErr.
      if (!isMainlandMobile(number)) throw new CodedError('PHONE_FORMAT_INVALID', t('仅支持中国大陆手机号'));
      // A blank name is replaced by the number, so a new member is never sent without a name.
      await client.addSubAccount({ phone: number, displayName: text(displayName).trim() || number });
      context.log.audit('auth', '添加子账号', { phone: lastDigits(number) });
    }),
  );
  handle('SUB_ACCOUNT_REMOVE', ({ id }) =>
    withMembers(async (client) => {
      await client.removeSubAccount(text(id));
      // Logged after the await, so a removal that failed leaves no audit entry.
      context.log.audit('auth', '移除子账号', { id: text(id) });
    }),
  );
}
