// Models: providers, keys, the default, gateways, and media models.

import { ask, askPaid, copied, copiedOrEmpty, fields, hear, type MethodGroup, unchanged } from './row.ts';

export const modelsMethods = {
  modelLastAutoSwitch: ask('MODEL_LAST_AUTO_SWITCH'),
  modelAckAutoSwitch: ask('MODEL_ACK_AUTO_SWITCH'),
  llmOneshot: askPaid('LLM_ONESHOT', unchanged),
  onMediaModelChanged: hear('MEDIA_MODEL_CHANGED'),
  onMediaFalProgress: hear('MEDIA_FAL_PROGRESS'),
  modelsList: ask('MODELS_LIST'),
  codingModelGet: ask('CODING_MODEL_GET'),
  codingModelSet: ask('CODING_MODEL_SET', unchanged),
  modelsCostMultipliers: ask('MODELS_COST_MULTIPLIERS', fields('models', 'baselineModel')),
  modelsFetchRemote: ask('MODELS_FETCH_REMOTE', unchanged),
  modelCatalogGet: ask('MODEL_CATALOG_GET'),
  modelsGetProviderConfig: ask('MODELS_GET_PROVIDER_CONFIG'),
  modelsSaveProviderConfig: ask('MODELS_SAVE_PROVIDER_CONFIG', unchanged),
  modelsSetDefault: ask('MODELS_SET_DEFAULT', unchanged),
  modelsAlignRuntime: ask('MODELS_ALIGN_RUNTIME'),
  moaSessionPrefGet: ask('MOA_SESSION_PREF_GET', unchanged),
  moaSessionPrefSet: ask('MOA_SESSION_PREF_SET', unchanged),
  modelsTestProvider: ask('MODELS_TEST_PROVIDER', unchanged),
  customLlmSave: ask('CUSTOM_LLM_SAVE', unchanged),
  customLlmRemove: ask('CUSTOM_LLM_REMOVE', unchanged),
  revealSecret: ask('SECRET_REVEAL', unchanged),
} satisfies MethodGroup;

export const modelGatewayAuth = {
  list: ask('MODEL_GATEWAY_AUTH_LIST'),
  save: ask('MODEL_GATEWAY_AUTH_SAVE', fields('provider', 'config')),
  login: ask('MODEL_GATEWAY_AUTH_LOGIN', fields('provider')),
  cancel: ask('MODEL_GATEWAY_AUTH_CANCEL', fields('provider')),
  logout: ask('MODEL_GATEWAY_AUTH_LOGOUT', fields('provider')),
  onChanged: hear('MODEL_GATEWAY_AUTH_CHANGED'),
} satisfies MethodGroup;

export const mediaModel = {
  get: ask('MEDIA_MODEL_GET'),
  test: ask('MEDIA_MODEL_TEST', copied),
  save: ask('MEDIA_MODEL_SAVE', copied),
  remove: ask('MEDIA_MODEL_REMOVE', copied),
  autogenGet: ask('MEDIA_AUTOGEN_GET'),
  autogenSet: ask('MEDIA_AUTOGEN_SET', fields('enabled')),
} satisfies MethodGroup;

export const mediaFal = {
  capabilities: ask('MEDIA_FAL_CAPABILITIES', copiedOrEmpty),
  run: askPaid('MEDIA_FAL_RUN', copied),
  cancel: ask('MEDIA_FAL_CANCEL', fields('jobId')),
  usage: ask('MEDIA_FAL_USAGE', fields('limit')),
} satisfies MethodGroup;
