// The runtime service: platforms, mail, connectors and credentials that it holds. Requests that write credentials or
// show a secret take the domain "settings", which solutions are kept from.

export const YELVO_API_CHANNELS = {
  YELVO_API_MCP_UPSERT: 'yelvo-api:mcp-upsert',
  YELVO_API_MCP_INSTALL: 'yelvo-api:mcp-install',
  YELVO_API_WECHAT_MCP_CONFIGURE: 'yelvo-api:wechat-mcp-configure',
  YELVO_API_SIDECAR_CONFIGURE: 'yelvo-api:sidecar-configure',
  YELVO_API_DB_SHARE: 'yelvo-api:db-share',
  YELVO_API_DB_RESIDENCY_SET: 'yelvo-api:db-residency-set',
  YELVO_API_MATERIAL_TABLE: 'yelvo-api:material-table',
  YELVO_API_SPEECH_TTS: 'yelvo-api:speech-tts',
  YELVO_API_QQBOT_QR_STATUS: 'yelvo-api:qqbot-qr-status',
  YELVO_API_WHATSAPP_PAIR_FINISH: 'yelvo-api:whatsapp-pair-finish',
  YELVO_API_PLATFORM_UNBIND: 'yelvo-api:platform-unbind',
  YELVO_API_PLATFORM_CONFIGURE: 'settings:yelvo-api-platform-configure',
  YELVO_API_WECOM_CONFIGURE: 'settings:yelvo-api-wecom-configure',
  YELVO_API_SETTINGS_GET: 'settings:yelvo-api-settings-get',
  YELVO_API_EMAIL_CONFIGURE: 'settings:yelvo-api-email-configure',
  YELVO_API_EMAIL_PASSWORD_REVEAL: 'settings:yelvo-api-email-password-reveal',
  YELVO_API_MODEL_CREDENTIALS_SET: 'settings:yelvo-api-model-credentials-set',
  YELVO_API_MODEL_CREDENTIALS_DELETE: 'settings:yelvo-api-model-credentials-delete',
  YELVO_API_MODEL_ACTIVE_SET: 'settings:yelvo-api-model-active-set',
  YELVO_API_MOA_SAVE: 'settings:yelvo-api-moa-save',
  YELVO_API_AUX_LIST: 'yelvo-api:aux-list',
  YELVO_API_AUX_SET: 'yelvo-api:aux-set',
  YELVO_API_AUX_RESET: 'yelvo-api:aux-reset',

  // pushed to pages
  YELVO_API_WARMUP: 'yelvo-api:warmup',
  YELVO_API_MATERIAL_TABLE_PROGRESS: 'yelvo-api:material-table-progress',
  PAIRING_PENDING_CHANGED: 'pairing:pending-changed',
  PAIRING_APPROVED_CHANGED: 'pairing:approved-changed',
} as const;
