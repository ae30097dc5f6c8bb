// WhatsApp joins by a code that somebody scans with a phone. Its adapter in the gateway starts only when it is switched on.

import { messageOf } from '../../base/errors/messageOf.ts';
import { t } from '../../base/texts/translate.ts';
import { workQueue } from '../../base/workQueue.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import type { PlatformOutcome } from '../../bridge/requests/platforms.ts';
import type { PlatformGateway } from './platformGateway.ts';
import type { PlatformCommandNeeds } from './platforms.ts';

const SOURCE = 'yelvo-api';
const CANCEL_MS = 10_000;

export class WhatsappPairing {
  readonly #needs: PlatformCommandNeeds;
  /** Pairings come one after the other, in the order in which they were asked for. */
  readonly waPairSerial = workQueue();
  /** Ids of the pairings that wait for a phone. Whoever opens one adds it. */
  readonly livePairSessions = new Set<string>();

  constructor(needs: PlatformCommandNeeds) {
    this.#needs = needs;
  }

  finish(): Promise<PlatformOutcome> {
    return this.waPairSerial(async () => {
      const { door, log, quorvaneGatewayProc: gateway } = this.#needs;
      door.ensureAuth();
      await this.#cancelLivePairSessions('finalize');
      if (!gateway) {
        log.warn(SOURCE, 'whatsapp finalize: gateway 未托管,无法启用 WhatsApp');
        return { ok: false, restarted: false, message: t('网关未托管,请手动重启后再试') };
      }
      const { restarted, running } = await this.applyWhatsappEnabled(gateway, true);
      log.info(SOURCE, 'whatsapp 配对完成', { restarted, running });
      const isConnected = running && restarted && (await gateway.waitForPlatformConnection('whatsapp')).via !== 'none';
      if (isConnected) return { ok: true, restarted, message: t('WhatsApp 已启用,网关已重启') };
      const message = restarted
        ? t('WhatsApp 配对已保存，但消息平台尚未连接，请检查连接状态后重试')
        : t('WhatsApp 已启用,但网关重启失败,请手动重启');
      return { ok: false, restarted, message };
    });
  }

  async applyWhatsappEnabled(gateway: PlatformGateway, enabled: boolean, { clearSession = false } = {}) {
    gateway.ensureEnvVar('WHATSAPP_ENABLED', String(enabled));
    let restarted = true;
    try {
      await gateway.restart();
    } catch (error) {
      restarted = false;
      const failure = enabled ? 'whatsapp 启用 重启 gateway 失败' : 'whatsapp 解绑 重启 gateway 失败';
      this.#needs.log.error(SOURCE, failure, { error: messageOf(error) });
    }
    // Before that, the adapter would have written the session back.
    if (clearSession) gateway.clearWhatsappSession();
    return { restarted, running: ['starting', 'ready'].includes(gateway.getStatus()) };
  }

  async #cancelLivePairSessions(reason: string): Promise<void> {
    const { door, log } = this.#needs;
    for (const id of [...this.livePairSessions]) {
      try {
        const client = door.ensureReady('whatsapp-pair-cancel');
        await client.post(`/v1/platform/whatsapp/pair/${encodeURIComponent(id)}/cancel`, {}, CANCEL_MS);
      } catch (error) {
        log.warn(SOURCE, `whatsapp ${reason}: 收配对桥失败`, { error: messageOf(error) });
      }
      this.livePairSessions.delete(id);
    }
  }
}

export function registerWhatsapp({ handle }: Registrar, needs: PlatformCommandNeeds): void {
  const pairing = new WhatsappPairing(needs);
  handle('YELVO_API_WHATSAPP_PAIR_FINISH', () => pairing.finish());
}
