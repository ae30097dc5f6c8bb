// The profile that a company leaves with its vendor, in the branded editions that ask for it. Elsewhere both commands
// answer that there is none.

import { brandEnterpriseLead } from '../../../base/brand/accountService.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import { rateLimit } from '../../../bridge/rateLimit.ts';
import type { ServiceReply } from '../../../bridge/requests/account.ts';
import type { RequestName, Sent } from '../../../bridge/requests/index.ts';
import type { AccountContext } from '../accountContext.ts';
import { isCreditCount } from '../service/enterpriseProfile.ts';
import { AuthHttpError } from '../service/errors.ts';
import type { ServiceAuth } from '../service/serviceAuth.ts';
import { refused } from './accountCommand.ts';
import { validateEnterpriseLead } from './enterpriseProfileForm.ts';

/** What a first profile brings when the service names no credits: nobody is promised any. */
const ENTERPRISE_LEAD_BONUS = 0;

/**
 * The work of a command once an edition with a profile and a service client are certain, so it
 * need not check for either.
 */
type Run<Name extends RequestName> = (client: ServiceAuth, brand: string, payload: Sent<Name>) => Promise<ServiceReply>;

export function registerEnterpriseProfileCommands(registrar: Registrar, context: AccountContext): void {
  const { log } = context;

  // Registers a command behind the checks that both share. Brand and client are looked up at each
  // request, not at registration. `rateLimit` comes after them, so requests that are unavailable
  // anyway do not use up the allowance.
  function command<Name extends 'ENTERPRISE_LEAD_MINE' | 'ENTERPRISE_LEAD_SAVE'>(
    name: Name,
    perMinute: number,
    run: Run<Name>,
  ): void {
    registrar.handle(name, async (payload) => {
      const brand = brandEnterpriseLead();
      if (!brand || !context.serviceAuth) return refused('UNAVAILABLE', t('暂不可用'));
      rateLimit(name, perMinute);
      return run(context.serviceAuth, brand, payload);
    });
  }

  command('ENTERPRISE_LEAD_MINE', 30, async (client, brand) => {
    if (!client.readSession()) return refused('NO_SESSION', t('未登录'));
    // Both requests run at once and are settled apart: a failure of the bonus configuration does
    // not cost people their profile, and the other way round.
    const [saved, bonus] = await Promise.allSettled([
      client.enterpriseLeadMine(brand),
      client.enterpriseLeadBonusConfig(),
    ]);
    const lead = saved.status === 'fulfilled' ? saved.value : null;
    // Ordered by precedence: the configuration first, then what the profile says. A failed request
    // leaves false or undefined, which `find` passes over, so false and 300 give 300.
    const told = [bonus.status === 'fulfilled' && bonus.value?.bonusOrvel, lead?.bonusConfiguredOrvel];
    const bonusConfiguredOrvel = told.find(isCreditCount) ?? ENTERPRISE_LEAD_BONUS;
    if (saved.status === 'rejected') {
      const msg = userFacingError(saved.reason, t('网络异常，请稍后重试'));
      // The credits go along even when the profile could not be read, as the configuration may
      // have arrived all the same.
      return { ...refused('FETCH_FAILED', msg), bonusConfiguredOrvel };
    }
    // A reply without a company name counts as no profile, though the credits it names have been
    // considered above.
    return { ok: true, lead: text(lead?.companyName) ? lead : null, bonusConfiguredOrvel };
  });

  command('ENTERPRISE_LEAD_SAVE', 10, async (client, brand, payload) => {
    // Faulty input ends here and no request is sent. The error is still an untranslated key, so it
    // is translated on the way out.
    const checked = validateEnterpriseLead(payload);
    if (!checked.ok) return refused('INVALID', t(checked.error));
    // Anything but 'register' counts as 'profile', so the service gets one of two known values
    // whatever the page sends.
    const source = payload.source === 'register' ? 'register' : 'profile';
    try {
      const lead = await client.enterpriseLeadSave({ ...checked.value, brand, source });
      // A missing or malformed count becomes 0 in the answer and in the log; `lead` itself is
      // passed on as the service gave it.
      const bonusGranted = isCreditCount(lead.bonusGranted) ? lead.bonusGranted : 0;
      log.audit('auth', '企业信息已保存', { source, bonusGranted });
      return { ok: true, lead, bonusGranted };
    } catch (error) {
      log.warn('auth', '企业信息保存失败', { status: record(error).status, error: messageOf(error) });
      return refused('SAVE_FAILED', saveFailure(error));
    }
  });
}

/** Without an answer from the service the network is to blame, unless nobody is signed in any more. */
function saveFailure(error: unknown): string {
  // An AuthHttpError means that the service did answer, for example with 409 and a reason that
  // people should read. An invalid token means that the session is gone. Any other error is put
  // down to the connection.
  const hasReason = error instanceof AuthHttpError || record(error).code === 'AUTH_TOKEN_INVALID';
  return hasReason ? userFacingError(error, t('提交失败')) : t('提交失败，请检查网络后重试');
}
