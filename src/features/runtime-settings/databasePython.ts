// The Python with which the runtime installs drivers of databases. One that can't do that isn't saved.

import { userFacingError } from '../../base/errors/userFacing.ts';
import { record, text } from '../../base/loose.ts';
import { i18nKey, t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { validatePayload } from '../../bridge/payloadChecks.ts';
import { type Credentials, readCredentials, writeCredentials } from '../../core/runtime/credentialsFile.ts';
import type { CommandDoorNeeds } from './commandDoor.ts';
import type { CommandNeeds } from './register.ts';

const SECTION = 'runtime';
const VARIABLE = 'QUORVANE_PIP_PYTHON';
const CHECK_TIMEOUT_MS = 30_000;

const refusals: Readonly<Record<string, string>> = {
  no_pip: i18nKey('该路径下没有可用的 pip'),
  probe_failed: i18nKey('无法执行该 Python 程序'),
};

/** Empty when none is chosen. */
export const pipPythonIn = (scope: CommandDoorNeeds['scope']): string =>
  readCredentials(scope, SECTION)[VARIABLE] ?? '';

export function registerDatabasePython({ handle }: Registrar, { door, log, scope }: CommandNeeds): void {
  handle('YELVO_API_SIDECAR_CONFIGURE', async (payload) => {
    validatePayload(payload, 'YELVO_API_SIDECAR_CONFIGURE', { pipPython: 'string' });
    door.ensureAuth();
    const path = payload.pipPython.trim();
    const refusal = path && (await refusalOf(path));
    if (refusal) return { ok: false, restarted: false, message: refusal };
    const { [VARIABLE]: _, ...others } = readCredentials(scope, SECTION);
    const section: Credentials = path ? { ...others, [VARIABLE]: path } : others;
    writeCredentials(scope, SECTION, section);
    const patch = path ? { set: { [VARIABLE]: path } } : { remove: [VARIABLE] };
    door.tellAgentHome(patch, 'sidecar .env 写入失败（platform-credentials 已写）');
    log.audit('yelvo-api', '配置 sidecar python', { set: path !== '' });
    const restarted = await door.restartRuntime('sidecar', 'sidecar 配置后重启 yelvo-api 失败（下次重启生效）');
    if (path === '') return { ok: true, restarted, message: t('sidecar Python 配置已清除') };
    const message = restarted
      ? t('sidecar Python 已保存并生效（运行时已重启）')
      : t('sidecar Python 已保存，下次服务重启后生效');
    return { ok: true, restarted, message };
  });

  /** Why it can't be used. Nothing while nobody can tell: the service says so when it installs. */
  async function refusalOf(path: string): Promise<string | undefined> {
    if (!door.isServiceReady()) {
      log.warn('yelvo-api', 'sidecar 在线校验跳过（yelvo-api 未就绪），按老路径持久化');
      return undefined;
    }
    try {
      const client = door.ensureReady('sidecar-configure');
      const { error, message, ok } = record(await client.post('/v1/db/sidecar', { path }, CHECK_TIMEOUT_MS));
      if (ok !== false) return undefined;
      const known = refusals[text(error)];
      return known ? t(known) : userFacingError(message, t('Python 路径校验失败'));
    } catch (error) {
      return userFacingError(error, t('Python 路径校验失败，请检查后重试'));
    }
  }
}
