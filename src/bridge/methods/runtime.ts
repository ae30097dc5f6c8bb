// The agent runtime: engines, the messaging gateway, downloads, repair and local extensions.

import { ask, copied, fields, hear, type MethodGroup, planned, tell, unchanged } from './row.ts';

/**
 * None of the three requests carries anything, so `cancel` and `retryNow` can't name a particular
 * attempt. Changes of state arrive through `onState`.
 */
export const runtimeBoot = {
  state: ask('RUNTIME_BOOT_STATE'),
  retryNow: ask('RUNTIME_BOOT_RETRY_NOW'),
  cancel: ask('RUNTIME_BOOT_CANCEL'),
  onState: hear('RUNTIME_BOOT_STATE_CHANGED'),
} satisfies MethodGroup;

/**
 * `tell` changes the kind of the two announcement rows to message, so pages get void instead of a
 * promise and can't learn from the call whether it worked. The rows on QUORVANE_GATEWAY channels
 * are planned and hidden from pages; the other QUORVANE rows are visible. Download progress comes
 * as an event, apart from the promises of the download requests.
 */
export const runtimeMethods = {
  getVendorHealth: ask('VENDOR_HEALTH_GET'),
  getQuorvaneGatewayStatus: planned.ask('QUORVANE_GATEWAY_GET_STATUS'),
  getQuorvaneGatewayPlatformStates: planned.ask('QUORVANE_GATEWAY_GET_PLATFORM_STATES'),
  onQuorvaneGatewayPlatformsChanged: planned.hear('QUORVANE_GATEWAY_PLATFORMS_CHANGED'),
  quorvaneCollabRun: ask('QUORVANE_COLLAB_RUN', unchanged),
  quorvaneCollabValidate: ask('QUORVANE_COLLAB_VALIDATE', unchanged),
  quorvaneDelegate: ask('QUORVANE_DELEGATE', unchanged),
  onQuorvaneGatewayStatusChanged: planned.hear('QUORVANE_GATEWAY_STATUS_CHANGED'),
  onAnnouncement: hear('ANNOUNCEMENT'),
  dismissAnnouncement: tell(ask('ANNOUNCEMENT_DISMISS', unchanged)),
  requestAnnouncement: tell(ask('ANNOUNCEMENT_REQUEST')),
  getRuntimeStatus: ask('RUNTIME_STATUS'),
  downloadNodeRuntime: ask('RUNTIME_NODE_DOWNLOAD', unchanged),
  downloadRuzuridaRuntime: ask('RUNTIME_RUZURIDA_DOWNLOAD', unchanged),
  checkRuzuridaUpdate: ask('RUNTIME_RUZURIDA_CHECK_UPDATE'),
  onRuntimeDownloadProgress: hear('RUNTIME_DOWNLOAD_PROGRESS'),
  engineList: ask('ENGINE_LIST'),
  engineGetActive: ask('ENGINE_GET_ACTIVE'),
  engineSetActive: ask('ENGINE_SET_ACTIVE', unchanged),
  engineHealth: ask('ENGINE_HEALTH', unchanged),
  engineGetUIComponents: ask('ENGINE_GET_UI_COMPONENTS', unchanged),
  quorvaneGatewayRestart: planned.ask('QUORVANE_GATEWAY_RESTART'),
} satisfies MethodGroup;

/**
 * `run` sends a clone of its one record. `state`, `cancel` and `restart` carry nothing, so they
 * can't say which run they mean. `devFault('m')` sends { mode: 'm' }.
 */
export const engineRepair = {
  run: ask('ENGINE_REPAIR_RUN', copied),
  state: ask('ENGINE_REPAIR_STATE'),
  cancel: ask('ENGINE_REPAIR_CANCEL'),
  restart: ask('ENGINE_REPAIR_RESTART'),
  openDownload: ask('ENGINE_REPAIR_OPEN_DOWNLOAD'),
  devFault: ask('ENGINE_REPAIR_DEV_FAULT', fields('mode')),
  onStatus: hear('ENGINE_REPAIR_STATUS'),
} satisfies MethodGroup;

/**
 * A resource is named by kind and id together, in that order: `acquire('k', 'r1')` sends { kind:
 * 'k', id: 'r1' }. `enumerate` needs a kind, `enumerateAll` sends nothing.
 */
export const resource = {
  enumerateAll: ask('RESOURCE_ENUMERATE_ALL'),
  enumerate: ask('RESOURCE_ENUMERATE', fields('kind')),
  resolve: ask('RESOURCE_RESOLVE', fields('kind', 'id')),
  acquire: ask('RESOURCE_ACQUIRE', fields('kind', 'id')),
  onAcquireProgress: hear('RESOURCE_ACQUIRE_PROGRESS'),
} satisfies MethodGroup;

/**
 * `install('x', s)` sends { id: 'x', source: s }; progress is a separate event, not part of the
 * answer's promise.
 */
export const pyExt = {
  list: ask('PY_EXT_LIST'),
  install: ask('PY_EXT_INSTALL', fields('id', 'source')),
  remove: ask('PY_EXT_REMOVE', fields('id')),
  onInstallProgress: hear('PY_EXT_INSTALL_PROGRESS'),
} satisfies MethodGroup;

/**
 * `status` and `models` take their switch as a bare value: `status(true)` sends { refresh: true }.
 * `serverStart` names an id but `serverStop` carries none, so it can't choose between servers.
 */
export const cerebellum = {
  status: ask('CEREBELLUM_STATUS', fields('refresh')),
  upgrade: ask('CEREBELLUM_UPGRADE', fields('version')),
  rollback: ask('CEREBELLUM_ROLLBACK'),
  uninstall: ask('CEREBELLUM_UNINSTALL'),
  models: ask('CEREBELLUM_MODELS', fields('refresh')),
  modelDownload: ask('CEREBELLUM_MODEL_DOWNLOAD', fields('id')),
  serverStart: ask('CEREBELLUM_SERVER_START', fields('id')),
  serverStop: ask('CEREBELLUM_SERVER_STOP'),
  onProgress: hear('CEREBELLUM_PROGRESS'),
} satisfies MethodGroup;
