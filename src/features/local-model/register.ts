// What pages ask of the local model. Everybody may look; only the main account changes anything. Failures are answers.

import { userFacingError } from '../../base/errors/userFacing.ts';
import { text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { send } from '../../bridge/pushes.ts';
import type { LocalModelAnswer, LocalModelProgress, LocalModelState } from '../../bridge/requests/localModel.ts';
import type { Window } from '../../host/index.ts';
import type { CliAnswer } from './commandLine.ts';
import type { LocalModel } from './localModel.ts';

export interface LocalModelCommandNeeds {
  readonly localModel: LocalModel;
  /** False for members of somebody else's account. */
  readonly mayChange: () => boolean;
}

/**
 * A change passes through `changeModel` when it names a model, then through `change` and
 * `answered`; a look goes to `answered` directly. The right to change is asked at each request,
 * not once at registration.
 */
export function registerLocalModelHandlers({ handle }: Registrar, needs: LocalModelCommandNeeds): void {
  const { localModel, mayChange } = needs;
  const change = async (work: () => Promise<CliAnswer>): Promise<LocalModelAnswer> => {
    if (mayChange()) return answered(work);
    return { ok: false, error: t('只有主账号能升级、回滚、卸载智脑，或下载模型、启停推理服务') };
  };
  const changeModel = async (id: unknown, work: (id: string) => Promise<CliAnswer>): Promise<LocalModelAnswer> => {
    const name = text(id).trim();
    // A blank id ends here, before the right to change is asked and before a command could run
    // with an empty argument.
    return name ? change(() => work(name)) : { ok: false, error: t('缺少模型 ID') };
  };
  // Binds progress to the window that sent the request, so that the push goes there.
  const tell = (window: Window) => (progress: LocalModelProgress) => send(window, 'CEREBELLUM_PROGRESS', progress);

  handle('CEREBELLUM_STATUS', async ({ refresh }) => {
    // Nothing but a literal `true` refreshes, since a refresh waits in line behind running changes
    // and a plain look doesn't.
    const status = await answered<LocalModelState>(() => localModel.look('--status', refresh === true));
    return status.ok ? { ...status, canWrite: mayChange() } : status;
  });
  handle('CEREBELLUM_MODELS', ({ refresh }) => answered(() => localModel.look('--models', refresh === true)));
  // A missing or blank version becomes an empty text, for which `upgrade` leaves the argument out.
  handle('CEREBELLUM_UPGRADE', ({ version }) => change(() => localModel.upgrade(text(version).trim())));
  handle('CEREBELLUM_ROLLBACK', () => change(() => localModel.rollback()));
  handle('CEREBELLUM_UNINSTALL', () => change(() => localModel.uninstall()));
  handle('CEREBELLUM_MODEL_DOWNLOAD', ({ id }, from) =>
    changeModel(id, (name) => localModel.download(name, tell(from))),
  );
  handle('CEREBELLUM_SERVER_START', ({ id }, from) => changeModel(id, (name) => localModel.start(name, tell(from))));
  handle('CEREBELLUM_SERVER_STOP', () => change(() => localModel.stop()));
}

/** The agent's answer has the fields that its contract names. */
async function answered<Done>(work: () => Promise<CliAnswer>): Promise<LocalModelAnswer<Done>> {
  try {
    // Awaited inside the `try`, so that a rejected promise becomes an answer just as a thrown
    // error does.
    const answer = await work();
    // Of a failure only a sentence goes to the page; other fields, such as `code`, are left out.
    return answer.ok ? (answer as { readonly ok: true } & Done) : { ok: false, error: sentenceFor(answer.error) };
  } catch (error) {
    return { ok: false, error: sentenceFor(error) };
  }
}

const sentenceFor = (failure: unknown) => userFacingError(failure, t('智脑操作失败'));
