// What pages ask to take tasks elsewhere and to bring them here.

import { homedir } from 'node:os';
import { join } from 'node:path';
import { pickFiles } from '../../../base/dialogs/dialogParent.ts';
import { saveBufferViaDialog } from '../../../base/dialogs/saveFile.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { userFacingError } from '../../../base/errors/userFacing.ts';
import { list, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import type { TaskFileContents, TaskFileInspection } from '../../../bridge/requests/taskTransfer.ts';
import type { ConnectorSecretStore } from '../../../core/accounts/secretStore.ts';
import type { Window } from '../../../host/index.ts';
import type { ConnectorsService } from '../../connectors/connectorsService.ts';
import { connectorSecretFields } from '../../connectors/definition/secretFields.ts';
import { exportWithSecrets } from '../../connectors/transfer.ts';
import { knownRole, type RoleLookup } from '../../conversations/roles/resolveRole.ts';
import type { SkillLibrary } from '../../skills/library/installed.ts';
import { nodeSkillIds } from '../../workflow/document/picked.ts';
import { missingTask } from '../store/taskStore.ts';
import { connectorImportPreviews, packagedConnector } from './connectors.ts';
import { type ImportNeeds, importTasks } from './importTasks.ts';
import { exportFileBaseName, findLocalPaths, installedSkillNames } from './names.ts';
import { buildSuperTaskPackage } from './pack.ts';
import type { SuperTaskPackage } from './package.ts';
import {
  decodeSuperTaskFile,
  encodeSuperTaskFile,
  inspectSuperTaskFile,
  QVTASK_EXTENSION,
  readQvtaskFile,
} from './sealedFile.ts';
import { isPasswordTrouble, SuperTaskTransferError } from './transferError.ts';
import { validateSuperTaskPackage } from './validate.ts';

export interface TaskTransferNeeds extends ImportNeeds {
  /**
   * Narrower than the whole service: just the methods that exporting, inspecting and importing
   * need.
   */
  readonly connectors: Pick<ConnectorsService, 'assertSafeLaunch' | 'get' | 'list' | 'save'>;
  readonly connectorSecrets: Pick<ConnectorSecretStore, 'delete' | 'get' | 'set'>;
  readonly roleLoader: RoleLookup['roleLoader'];
  readonly skillLibrary: Pick<SkillLibrary, 'listInstalledSkills'>;
  readonly appVersion: string;
  /** Seals files without a password. */
  readonly appKey: () => string;
  /** By default the system's. */
  readonly dialog?: typeof pickFiles;
}

const MAX_MESSAGE = 200;

/**
 * Importing takes two requests. Inspecting returns the contents with a digest of the file, and the
 * import has to send that digest back. Nothing is remembered in between, so the import needs the
 * path and the password again.
 */
export function registerWorkspaceTaskTransferHandlers({ handle }: Registrar, needs: TaskTransferNeeds): void {
  handle('WORKSPACE_TASK_EXPORT', (asked, from) => exportTasks(needs, asked, from));
  handle('WORKSPACE_TASK_IMPORT_INSPECT', (asked, from) => inspect(needs, asked, from));
  handle('WORKSPACE_TASK_IMPORT', async (asked) => {
    const { superTasks, digest } = await open(needs, text(asked.filePath), text(asked.password));
    // What people agreed to is what they saw on inspecting. If the file has changed since then,
    // even by one byte, the digests differ and no task is made.
    if (digest !== asked.digest) {
      throw new SuperTaskTransferError('tampered', t('这个文件刚刚被改动过，请重新选择后再导入'));
    }
    // Made from the very bytes that the digest was taken of, so a change of the file after the
    // comparison has no effect.
    return importTasks(needs, superTasks, {
      departmentId: text(asked.departmentId),
      connectorIds: textsIn(asked.connectorIds),
      overwriteConnectorIds: textsIn(asked.overwriteConnectorIds),
    });
  });
}

/**
 * `[1, 'a', null]` becomes `['a']`: what pages send isn't taken at its declared type.
 */
const textsIn = (values: unknown) => list(values).filter((value) => typeof value === 'string');

async function exportTasks(
  needs: TaskTransferNeeds,
  { taskIds, password, withConnectors }: Sent<'WORKSPACE_TASK_EXPORT'>,
  win: Window,
) {
  const { appKey, appVersion, connectors, connectorSecrets, dialog, roleLoader, tasks } = needs;
  // A task that is asked for twice goes along once; its id can stand for only one key in the
  // package.
  const chosen = [...new Set(textsIn(taskIds))].map((id) => {
    const { task } = tasks.findTaskLocation(id) ?? missingTask();
    return { task, connectorIds: task.connectorIds };
  });
  // Shared by both builds below, so that they agree on the time and on the tasks.
  const input = {
    tasks: chosen,
    now: Date.now(),
    appVersion,
    connectorInfo: (id: string) => {
      // For a connector that is gone this gives undefined, and the package then shows its id as
      // its name.
      const def = connectors.get(id)?.def;
      return def && { name: def.name, secretFields: connectorSecretFields(def) };
    },
    roleName: (id: string) => knownRole({ roleLoader }, id)?.name,
  };
  // Built without secrets first, to learn which connectors the tasks refer to. Only for those are
  // secrets read, and only when they are asked for.
  const alone = buildSuperTaskPackage(input);
  const ids = alone.refs.connectors.map(({ id }) => id);
  // Nothing but a plain `true` takes secrets along; any other value that a page sends counts as
  // no.
  const superTasks =
    withConnectors === true && ids.length > 0
      ? buildSuperTaskPackage({
          ...input,
          connectorBundles: exportWithSecrets(connectors, connectorSecrets, ids).map(packagedConnector),
        })
      : alone;
  // What nobody could import is told now, not to whoever gets the file.
  validateSuperTaskPackage(superTasks);
  const file = await encodeSuperTaskFile(superTasks, { password, appKey: appKey() });
  const path = await saveBufferViaDialog(`${exportFileBaseName(superTasks)}.${QVTASK_EXTENSION}`, file, {
    title: t('导出超级任务'),
    defaultDir: join(homedir(), 'Downloads'),
    win,
    ...(dialog && { dialog }),
  });
  // No path means that the dialog was closed, which is an answer and not an error.
  return path ? { ok: true, path } : { ok: false, canceled: true as const };
}

/** Whatever is wrong with the file is told with it, so that people can type another password. */
async function inspect(
  needs: TaskTransferNeeds,
  { filePath: given, password }: Sent<'WORKSPACE_TASK_IMPORT_INSPECT'>,
  parent: Window,
): Promise<TaskFileInspection> {
  // Null and undefined both mean that no password was typed. Anything else that isn't text is
  // thrown, as it is a wrong request and no trouble with the file.
  if (password !== undefined && password !== null && typeof password !== 'string') {
    throw new SuperTaskTransferError('invalid', t('参数无效'));
  }
  // Empty on the first request, which opens the dialog. When people then type a password, the page
  // can send the path along, and the dialog stays closed.
  let filePath = text(given);
  // Declared outside the `try`, so that the answer to a failure can still say whether the file
  // wants a password.
  let needsPassword = false;
  if (!filePath) {
    try {
      filePath = (await askForFile(needs, parent)) ?? '';
    } catch (error) {
      // Cut to 200 characters, because the text is put into another message.
      const p0 = userFacingError(error, t('操作失败，请稍后重试')).slice(0, MAX_MESSAGE);
      return { filePath, needsPassword, error: t('打不开文件选择窗口：{p0}', { p0 }) };
    }
    if (!filePath) return { filePath, needsPassword, canceled: true };
  }
  try {
    needsPassword = inspectSuperTaskFile(await readQvtaskFile(filePath)).needsPassword;
    // A missing password is no error: this answer lets the page ask for one.
    if (needsPassword && !password) return { filePath, needsPassword };
    // Reads the file again, so that the digest belongs to the bytes that were decoded and not to
    // those looked at above.
    const { superTasks, digest } = await open(needs, filePath, text(password));
    return {
      filePath,
      needsPassword,
      ...(superTasks.connectors && {
        connectors: connectorImportPreviews(superTasks, (id) => needs.connectors.get(id) !== undefined),
      }),
      contents: { digest, ...(await contentsOf(needs, superTasks)) },
    };
  } catch (error) {
    // Only trouble with the file is told in the answer; any other error goes on to the caller.
    if (!(error instanceof SuperTaskTransferError)) throw error;
    return {
      filePath,
      needsPassword,
      error: error.message,
      ...(isPasswordTrouble(error) && { passwordError: true as const }),
    };
  }
}

async function askForFile({ dialog = pickFiles }: TaskTransferNeeds, parent: Window): Promise<string | undefined> {
  const filters = [{ name: t('Quorvane 超级任务'), extensions: [QVTASK_EXTENSION] }];
  // An empty choice leaves `path` undefined, which the caller takes as canceled.
  const [path] = await dialog({ kind: 'open', title: t('导入超级任务'), filters, parent });
  return path;
}

async function open({ appKey }: TaskTransferNeeds, filePath: string, password: string) {
  const bytes = await readQvtaskFile(filePath);
  const superTasks = await decodeSuperTaskFile(bytes, { password, appKey: appKey() });
  // Taken of the sealed file as it was read, not of the tasks in it.
  return { superTasks, digest: sha256Hex(bytes) };
}

async function contentsOf(
  { connectors, roleLoader, skillLibrary }: TaskTransferNeeds,
  { chain, connectors: packaged = [], refs, tasks }: SuperTaskPackage,
): Promise<Omit<TaskFileContents, 'digest'>> {
  const steps = tasks.flatMap(({ workflowDef }) => workflowDef.nodes);
  const skills = [...new Set(steps.flatMap(({ config }) => nodeSkillIds(config)))];
  // The library isn't asked when no step names a skill. If it can't answer, `installed` is
  // undefined and all skills count as present, so that nothing is called missing on a guess.
  // Otherwise `office/PDF-Tools` is looked up as `pdf-tools`.
  const installed = skills.length > 0 ? await installedSkillNames(skillLibrary) : undefined;
  // A skill may be named with its category.
  const isInstalled = (id: string) => installed?.has((id.split('/').at(-1) ?? '').toLowerCase()) ?? true;
  // A connector that the file brings along isn't missing, even if it isn't installed here yet.
  const isBrought = (id: string) => packaged.some(({ def }) => def.id === id);
  // Start and end aren't counted as steps: a workflow of start, two steps and end shows 2. Missing
  // roles and connectors are told by the names in the package, since their ids may mean nothing
  // here. The workflows are searched for paths as one list, so the limit on paths holds for all of
  // them together.
  return {
    ...(chain && { chainTitle: chain.title }),
    tasks: tasks.map(({ name, workflowDef }) => ({
      name,
      steps: workflowDef.nodes.filter(({ type }) => type !== 'start' && type !== 'end').length,
      triggers: workflowDef.triggers?.length ?? 0,
    })),
    missingRoles: refs.roles.filter(({ id }) => !knownRole({ roleLoader }, id)).map(({ name }) => name),
    missingSkills: skills.filter((id) => !isInstalled(id)),
    missingConnectors: refs.connectors
      .filter(({ id }) => !isBrought(id) && !connectors.get(id))
      .map(({ name }) => name),
    localPaths: findLocalPaths(tasks.map(({ workflowDef }) => workflowDef)),
  };
}
