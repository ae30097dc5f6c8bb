// Models: providers, keys, the default, gateways, and media models.

import { ask, copied, copiedOrEmpty, fields, hear, type MethodGroup, paid, planned, unchanged } from './row.ts';

/**
 * `paid` copies the row and adds `paid: true`, so `llmOneshot` is still an ordinary request with
 * the same channel and payload. Rows with `unchanged` take one argument and pass on that very
 * value. `modelsCostMultipliers` instead takes two arguments and sends them as { models,
 * baselineModel }.
 */
export const modelsMethods = {
  modelLastAutoSwitch: ask('MODEL_LAST_AUTO_SWITCH'),
  modelAckAutoSwitch: ask('MODEL_ACK_AUTO_SWITCH'),
  llmOneshot: paid(ask('LLM_ONESHOT', unchanged)),
  onMediaModelChanged: hear('MEDIA_MODEL_CHANGED'),
  onMediaFalProgress: planned.hear('MEDIA_FAL_PROGRESS'),
  modelsList: ask('MODELS_LIST'),
  codingModelGet: ask('CODING_MODEL_GET'),
  codingModelSet: ask('CODING_MODEL_SET', unchanged),
  modelsCostMultipliers: ask('MODELS_COST_MULTIPLIERS', fields('models', 'baselineModel')),
  modelsFetchRemote: ask('MODELS_FETCH_REMOTE', unchanged),
  modelsRepairNotice: ask('MODELS_REPAIR_NOTICE'),
  modelCatalogGet: ask('MODEL_CATALOG_GET'),
  modelsGetProviderConfig: ask('MODELS_GET_PROVIDER_CONFIG'),
  modelsSaveProviderConfig: ask('MODELS_SAVE_PROVIDER_CONFIG', unchanged),
  modelsSetDefault: ask('MODELS_SET_DEFAULT', unchanged),
  modelsAlignRuntime: ask('MODELS_ALIGN_RUNTIME'),
  moaSessionPrefGet: ask('MOA_SESSION_PREF_GET', unchanged),
  moaSessionPrefSet: ask('MOA_SESSION_PREF_SET', unchanged),
  moaState: ask('MOA_STATE'),
  moaRemove: ask('MOA_REMOVE', fields('name')),
  moaSetDefault: ask('MOA_SET_DEFAULT', fields('name')),
  modelsTestProvider: ask('MODELS_TEST_PROVIDER', unchanged),
  customLlmSave: ask('CUSTOM_LLM_SAVE', unchanged),
  customLlmRemove: ask('CUSTOM_LLM_REMOVE', unchanged),
  revealSecret: ask('SECRET_REVEAL', unchanged),
} satisfies MethodGroup;

/**
 * Each request but `list` names its provider first: `save('p', c)` sends { provider: 'p', config:
 * c }, while `login('p')` sends { provider: 'p' }.
 */
export const modelGatewayAuth = {
  list: ask('MODEL_GATEWAY_AUTH_LIST'),
  save: ask('MODEL_GATEWAY_AUTH_SAVE', fields('provider', 'config')),
  login: ask('MODEL_GATEWAY_AUTH_LOGIN', fields('provider')),
  cancel: ask('MODEL_GATEWAY_AUTH_CANCEL', fields('provider')),
  logout: ask('MODEL_GATEWAY_AUTH_LOGOUT', fields('provider')),
  onChanged: hear('MODEL_GATEWAY_AUTH_CHANGED'),
} satisfies MethodGroup;

/**
 * With nothing but planned rows, the whole group drops out of the pages' types, not just its
 * methods. `autogenSet(false)` sends { enabled: false }.
 */
export const mediaModel = {
  get: planned.ask('MEDIA_MODEL_GET'),
  test: planned.ask('MEDIA_MODEL_TEST', copied),
  save: planned.ask('MEDIA_MODEL_SAVE', copied),
  remove: planned.ask('MEDIA_MODEL_REMOVE', copied),
  autogenGet: planned.ask('MEDIA_AUTOGEN_GET'),
  autogenSet: planned.ask('MEDIA_AUTOGEN_SET', fields('enabled')),
} satisfies MethodGroup;

/**
 * `paid` keeps the type of the row it gets, so `run` is marked as both paid and planned.
 * `capabilities` may be called without an argument: undefined or null becomes {} before cloning.
 * `cancel` needs the `jobId` to say which job is meant.
 */
export const mediaFal = {
  capabilities: planned.ask('MEDIA_FAL_CAPABILITIES', copiedOrEmpty),
  run: paid(planned.ask('MEDIA_FAL_RUN', copied)),
  cancel: planned.ask('MEDIA_FAL_CANCEL', fields('jobId')),
  usage: planned.ask('MEDIA_FAL_USAGE', fields('limit')),
} satisfies MethodGroup;
