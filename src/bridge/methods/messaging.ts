// Messaging platforms and the connections behind them: accounts, who answers whom, the brand's own channel.

import { ask, copied, emptyRecord, fields, hear, type MethodGroup, planned, unchanged } from './row.ts';

/**
 * All six rows are planned, so `Method` turns each into never and pages see none of them, though
 * they can be called. The two reads send nothing; the others pass on the page's one argument
 * itself, without a copy.
 */
export const imMethods = {
  imCompanyRouteGet: planned.ask('IM_COMPANY_ROUTE_GET'),
  imCompanyRouteSet: planned.ask('IM_COMPANY_ROUTE_SET', unchanged),
  inboundBindingList: planned.ask('INBOUND_BINDING_LIST'),
  inboundBindingAdd: planned.ask('INBOUND_BINDING_ADD', unchanged),
  inboundBindingUpdate: planned.ask('INBOUND_BINDING_UPDATE', unchanged),
  inboundBindingRemove: planned.ask('INBOUND_BINDING_REMOVE', unchanged),
} satisfies MethodGroup;

/**
 * `listBound` uses `emptyRecord`, which ignores its arguments: `listBound()` sends {}, where a row
 * without a payload would send undefined. `onBindEvent` is an event row, so what happens after
 * `bindStart` can also arrive outside its answer.
 */
export const wechatClawbot = {
  bindStart: planned.ask('WECHAT_CLAWBOT_BIND_START', unchanged),
  bindCancel: planned.ask('WECHAT_CLAWBOT_BIND_CANCEL', unchanged),
  onBindEvent: planned.hear('WECHAT_CLAWBOT_BIND_EVENT'),
  listBound: planned.ask('WECHAT_CLAWBOT_LIST_BOUND', emptyRecord),
  unbind: planned.ask('WECHAT_CLAWBOT_UNBIND', unchanged),
} satisfies MethodGroup;

/**
 * The connection is saved as one record, handed over as it is; reading it back sends nothing.
 */
export const wecomTodo = {
  request: planned.ask('WECOM_TODO_REQUEST', unchanged),
  getConnection: planned.ask('WECOM_TODO_CONNECTION_GET'),
  saveConnection: planned.ask('WECOM_TODO_CONNECTION_SAVE', unchanged),
} satisfies MethodGroup;

/**
 * These rows aren't planned, so their channels need declared requests and pages see the methods.
 * `fields` wraps a bare argument under its name: `setModel('m1')` sends { model: 'm1' }.
 */
export const brandChannel = {
  status: ask('BRAND_CHANNEL_STATUS'),
  connect: ask('BRAND_CHANNEL_CONNECT', fields('refreshKey')),
  test: ask('BRAND_CHANNEL_TEST'),
  models: ask('BRAND_CHANNEL_MODELS'),
  setModel: ask('BRAND_CHANNEL_SET_MODEL', fields('model')),
} satisfies MethodGroup;

/**
 * Rows with `copied` take one record and send a clone, so later edits by the page don't reach it.
 * Rows with `fields` take separate arguments in the order of the names: `auxSet('k', p)` sends {
 * key: 'k', patch: p }. Since `fields` is checked against the declaration, leaving out a needed
 * field doesn't compile. The one planned event stays hidden from pages while its siblings are
 * visible.
 */
export const yelvoApi = {
  platformConfigure: ask('YELVO_API_PLATFORM_CONFIGURE', copied),
  platformUnbind: ask('YELVO_API_PLATFORM_UNBIND', fields('platform')),
  wecomConfigure: ask('YELVO_API_WECOM_CONFIGURE', copied),
  qqbotQrStatus: ask('YELVO_API_QQBOT_QR_STATUS', fields('sessionId')),
  whatsappPairFinish: ask('YELVO_API_WHATSAPP_PAIR_FINISH'),
  settings: ask('YELVO_API_SETTINGS_GET'),
  emailConfigure: ask('YELVO_API_EMAIL_CONFIGURE', copied),
  emailPasswordReveal: ask('YELVO_API_EMAIL_PASSWORD_REVEAL'),
  modelCredentialsSet: ask('YELVO_API_MODEL_CREDENTIALS_SET', copied),
  modelCredentialsDelete: ask('YELVO_API_MODEL_CREDENTIALS_DELETE', fields('provider')),
  modelActiveSet: ask('YELVO_API_MODEL_ACTIVE_SET', copied),
  moaSave: ask('YELVO_API_MOA_SAVE', copied),
  auxList: ask('YELVO_API_AUX_LIST'),
  auxSet: ask('YELVO_API_AUX_SET', fields('key', 'patch')),
  auxReset: ask('YELVO_API_AUX_RESET', fields('key')),
  mcpUpsert: ask('YELVO_API_MCP_UPSERT', copied),
  mcpInstall: ask('YELVO_API_MCP_INSTALL', copied),
  wechatMcpConfigure: ask('YELVO_API_WECHAT_MCP_CONFIGURE', copied),
  sidecarConfigure: ask('YELVO_API_SIDECAR_CONFIGURE', fields('pipPython')),
  dbShare: ask('YELVO_API_DB_SHARE', copied),
  dbResidencySet: ask('YELVO_API_DB_RESIDENCY_SET', copied),
  materialTable: ask('YELVO_API_MATERIAL_TABLE', copied),
  speechTts: ask('YELVO_API_SPEECH_TTS', copied),
  onMaterialTableProgress: hear('YELVO_API_MATERIAL_TABLE_PROGRESS'),
  onPairingPendingChanged: hear('PAIRING_PENDING_CHANGED'),
  onPairingApprovedChanged: planned.hear('PAIRING_APPROVED_CHANGED'),
} satisfies MethodGroup;

/**
 * An event row has no payload: the page passes a callback and gets a function back.
 */
export const yelvoApiMethods = {
  onYelvoApiWarmup: hear('YELVO_API_WARMUP'),
} satisfies MethodGroup;
