// The agent runtime: engines, the messaging gateway, downloads, repair and local extensions.

import { ask, copied, fields, hear, type MethodGroup, planned, tell, unchanged } from './row.ts';

export const runtimeMethods = {
  getVendorHealth: planned.ask('VENDOR_HEALTH_GET'),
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
  getRuntimeStatus: planned.ask('RUNTIME_STATUS'),
  downloadNodeRuntime: planned.ask('RUNTIME_NODE_DOWNLOAD', unchanged),
  downloadRuzuridaRuntime: planned.ask('RUNTIME_RUZURIDA_DOWNLOAD', unchanged),
  checkRuzuridaUpdate: planned.ask('RUNTIME_RUZURIDA_CHECK_UPDATE'),
  onRuntimeDownloadProgress: planned.hear('RUNTIME_DOWNLOAD_PROGRESS'),
  engineList: ask('ENGINE_LIST'),
  engineGetActive: ask('ENGINE_GET_ACTIVE'),
  engineSetActive: ask('ENGINE_SET_ACTIVE', unchanged),
  engineHealth: ask('ENGINE_HEALTH', unchanged),
  engineGetUIComponents: ask('ENGINE_GET_UI_COMPONENTS', unchanged),
  quorvaneGatewayRestart: planned.ask('QUORVANE_GATEWAY_RESTART'),
} satisfies MethodGroup;

export const engineRepair = {
  run: planned.ask('ENGINE_REPAIR_RUN', copied),
  state: planned.ask('ENGINE_REPAIR_STATE'),
  cancel: planned.ask('ENGINE_REPAIR_CANCEL'),
  restart: planned.ask('ENGINE_REPAIR_RESTART'),
  openDownload: planned.ask('ENGINE_REPAIR_OPEN_DOWNLOAD'),
  devFault: planned.ask('ENGINE_REPAIR_DEV_FAULT', fields('mode')),
  onStatus: planned.hear('ENGINE_REPAIR_STATUS'),
} satisfies MethodGroup;

export const resource = {
  enumerateAll: planned.ask('RESOURCE_ENUMERATE_ALL'),
  enumerate: planned.ask('RESOURCE_ENUMERATE', fields('kind')),
  resolve: planned.ask('RESOURCE_RESOLVE', fields('kind', 'id')),
  acquire: planned.ask('RESOURCE_ACQUIRE', fields('kind', 'id')),
  onAcquireProgress: planned.hear('RESOURCE_ACQUIRE_PROGRESS'),
} satisfies MethodGroup;

export const pyExt = {
  list: planned.ask('PY_EXT_LIST'),
  install: planned.ask('PY_EXT_INSTALL', fields('id', 'source')),
  remove: planned.ask('PY_EXT_REMOVE', fields('id')),
  onInstallProgress: planned.hear('PY_EXT_INSTALL_PROGRESS'),
} satisfies MethodGroup;

export const cerebellum = {
  status: planned.ask('CEREBELLUM_STATUS', fields('refresh')),
  upgrade: planned.ask('CEREBELLUM_UPGRADE', fields('version')),
  rollback: planned.ask('CEREBELLUM_ROLLBACK'),
  uninstall: planned.ask('CEREBELLUM_UNINSTALL'),
  models: planned.ask('CEREBELLUM_MODELS', fields('refresh')),
  modelDownload: planned.ask('CEREBELLUM_MODEL_DOWNLOAD', fields('id')),
  serverStart: planned.ask('CEREBELLUM_SERVER_START', fields('id')),
  serverStop: planned.ask('CEREBELLUM_SERVER_STOP'),
  onProgress: planned.hear('CEREBELLUM_PROGRESS'),
} satisfies MethodGroup;
