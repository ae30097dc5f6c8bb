// Accounts on chat programs. The runtime's service writes them down, then the service and the gateway start anew to use them.
// What was saved stays saved when one of them doesn't: the answer says whether all has taken effect.

import { CodedError } from '../../base/codedError.ts';
import { messageOf } from '../../base/errors/messageOf.ts';
import { record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf, validatePayload } from '../../bridge/payloadChecks.ts';
import { rateLimit } from '../../bridge/rateLimit.ts';
import { CONFIGURABLE_PLATFORMS, type ConfiguredPlatform } from '../../bridge/requests/platforms.ts';
import { upsertEnv } from '../../core/models/agentHome/envFile.ts';
import type { YelvoApiClient } from '../../core/runtime/client.ts';
import { writeCredentials } from '../../core/runtime/credentialsFile.ts';
import type { PlatformGateway, PlatformReload } from './platformGateway.ts';
import type { CommandNeeds } from './register.ts';

export interface PlatformCommandNeeds extends CommandNeeds {
  /** Absent until there is a messaging gateway. */
  readonly quorvaneGatewayProc?: PlatformGateway | undefined;
}

/**
 * Tag that this file's log lines carry.
 */
const SOURCE = 'yelvo-api';
const OWNER_VARIABLE = 'QUORVANE_SOLO_WECOM_USER_ID';

/**
 * The map of confirmed sign-ins lives as long as the registration, so repeated requests share it.
 */
export function registerPlatforms({ handle }: Registrar, needs: PlatformCommandNeeds): void {
  const { door, log, quorvaneGatewayProc: gateway, scope, yelvoApiProc } = needs;
  /** A sign-in is asked about again and again: what follows from it happens once. */
  const confirmedSignIns = new Map<string, Promise<boolean>>();

  handle('YELVO_API_PLATFORM_UNBIND', async (payload) => {
    door.ensureAuth();
    const platform = text(payload.platform).trim();
    if (platform === '') return { ok: false, restarted: false, message: t('缺 platform') };
    // Without a gateway nothing is unbound, and the stored credentials stay as they are.
    if (!gateway) return { ok: false, restarted: false, message: t('网关未托管') };
    const { ok, restarted } = await gateway.unbindPlatform(platform);
    // The credentials are touched only after the gateway has agreed, so a failed unbinding leaves
    // them in place.
    if (ok) writeCredentials(scope, platform, undefined);
    log.info(SOURCE, '平台解绑请求', { platform, ok, restarted });
    if (!ok) return { ok, restarted, message: t('未能解绑该平台：{platform}，请检查配置后重试', { platform }) };
    return { ok, restarted, message: restarted ? t('已解绑') : t('已解绑,但网关重启失败,请手动重启 App') };
  });

  handle('YELVO_API_WECOM_CONFIGURE', async (payload) => {
    rateLimit('YELVO_API_WECOM_CONFIGURE', 30);
    validatePayload(payload, 'YELVO_API_WECOM_CONFIGURE', { botId: 'string', secret: 'string' });
    // The user's id is split off here because it goes to the agent's .env and not to the service.
    const { selfUserId, ...account } = payload;
    return configure('wecom', account, () => rememberOwner(text(selfUserId).trim()));
  });

  handle('YELVO_API_PLATFORM_CONFIGURE', async ({ platform, ...account }) => {
    rateLimit('YELVO_API_PLATFORM_CONFIGURE', 30);
    // The platform becomes part of a URL path in configure, so it is first matched against the
    // list.
    return configure(oneOf(CONFIGURABLE_PLATFORMS, platform), account);
  });

  handle('YELVO_API_QQBOT_QR_STATUS', async (payload) => {
    // Pages poll this one, hence 240 where the configuring commands have 30.
    rateLimit('YELVO_API_QQBOT_QR_STATUS', 240);
    validatePayload(payload, 'YELVO_API_QQBOT_QR_STATUS', { sessionId: 'string' });
    door.ensureAuth();
    const client = door.ensureReady('qqbot-qr-status');
    const { sessionId } = payload;
    // Encoding keeps the id within its own parameter: "a&b" is sent as "a%26b" and can't start
    // another one.
    const path = `/v1/platform/qqbot/qr_login/status?session_id=${encodeURIComponent(sessionId)}`;
    const answer = record(
      await client.get(path).catch((error) => {
        // Only an unknown session gets its own code and text; other errors reach the caller
        // unchanged.
        if (record(error).errorCode !== 'session_unknown') throw error;
        throw new CodedError('SIGN_IN_UNKNOWN', t('这个二维码已经失效，请重新获取'));
      }),
    );
    const status = { ...answer, state: text(answer.state) };
    if (status.state !== 'confirmed') return status;
    // The promise is kept, not its result, and no await stands between looking and storing. A
    // second poll that comes during the reload therefore waits for the same work instead of
    // starting it again.
    const effect = confirmedSignIns.get(sessionId) ?? useSignIn(client);
    confirmedSignIns.set(sessionId, effect);
    return { ...status, restartedAutomatically: await effect };
  });

  // The gateway goes first here, while the client's token still holds: restarting the service
  // gives it another one.
  async function useSignIn(client: YelvoApiClient): Promise<boolean> {
    if (gateway) log.info(SOURCE, 'QQ Bot 扫码 confirmed，热重载 qqbot adapter');
    const isUp = await reload('qqbot', client, 'QQ Bot confirmed 后 gateway 重载失败');
    await restartService('qqbot', 'QQ Bot confirmed 后 yelvo-api 重启失败');
    return isUp;
  }

  // Posts the account, then restarts the service and reloads the platform in the gateway. An error
  // from the post goes to the caller before anything is restarted; later failures of the two
  // restarts only turn restartedAutomatically to false.
  async function configure(
    platform: string,
    account: Readonly<Record<string, unknown>>,
    afterwards = () => {},
  ): Promise<ConfiguredPlatform> {
    door.ensureAuth();
    const client = door.ensureReady(`${platform}-configure`);
    const answer = record(await client.post(`/v1/platform/${platform}/configure`, account));
    // Only a literal true counts: an answer with configured: "true" or 1 is taken as not
    // configured.
    const outcome = { ...answer, configured: answer.configured === true, dryRun: answer.dryRun === true };
    if (!outcome.configured || outcome.dryRun) return { ...outcome, restartedAutomatically: false };
    // This has to come before the gateway's reload, since a gateway reads the new .env value only
    // when it starts again.
    afterwards();
    log.info(SOURCE, `${platform} 凭据已写入，自动重启 yelvo-api`);
    const isReady = await restartService(platform, `${platform} yelvo-api 重启失败`);
    if (!gateway) log.warn(SOURCE, `quorvane_gateway 未托管，${platform} 无法接收消息`);
    // The service has another token by now.
    const renewed = isReady ? door.ensureReady(`${platform}-reload`) : undefined;
    // The reload is tried even when the service isn't ready, then without a client. With isReady
    // false and isUp true the answer is still false.
    const isUp = await reload(platform, renewed, `${platform} quorvane_gateway 重载失败`);
    return { ...outcome, restartedAutomatically: isReady && isUp };
  }

  // A failed write is logged and not thrown, because the service has already saved the account by
  // then.
  function rememberOwner(userId: string): void {
    if (userId === '') return;
    try {
      upsertEnv(needs.agentHome(), { [OWNER_VARIABLE]: userId });
      log.info(SOURCE, `已写 ${OWNER_VARIABLE} 到 .env（gateway 重启后生效）`, { userId: `${userId.slice(0, 6)}…` });
    } catch (error) {
      log.warn(SOURCE, `写 ${OWNER_VARIABLE} 到 .env 失败`, { error: messageOf(error) });
    }
  }

  // Gives false instead of throwing, so that callers can go on. Without a process to restart, the
  // door's view of the service decides alone.
  async function restartService(reason: string, failure: string): Promise<boolean> {
    try {
      await yelvoApiProc?.restart(reason);
      return door.isServiceReady();
    } catch (error) {
      log.error(SOURCE, failure, { error: messageOf(error) });
      return false;
    }
  }

  /** True when the platform is up. */
  async function reload(platform: string, client: YelvoApiClient | undefined, failure: string): Promise<boolean> {
    try {
      // Without a gateway this is undefined, which counts as not up; so does a result whose via is
      // "none", though that one is logged.
      const reloaded = await gateway?.reloadOrRestartPlatform(platform, client);
      if (reloaded) log.info(SOURCE, `${platform} 重载完成（${described(reloaded)}）`);
      return reloaded !== undefined && reloaded.via !== 'none';
    } catch (error) {
      log.error(SOURCE, failure, { error: messageOf(error) });
      return false;
    }
  }
}

/**
 * Leaves the state out when there is none: "via=none" alone, without a trailing "state=".
 */
const described = ({ state, via }: PlatformReload) => (state ? `via=${via}, state=${state}` : `via=${via}`);
