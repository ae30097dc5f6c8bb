// Messaging: bound accounts, who answers whom, and the brand's own channel.

export const IM_CHANNELS = {
  WECHAT_CLAWBOT_BIND_START: 'wechat-clawbot:bind-start',
  WECHAT_CLAWBOT_BIND_CANCEL: 'wechat-clawbot:bind-cancel',
  WECHAT_CLAWBOT_LIST_BOUND: 'wechat-clawbot:list-bound',
  WECHAT_CLAWBOT_UNBIND: 'wechat-clawbot:unbind',
  IM_COMPANY_ROUTE_GET: 'im-company-route:get',
  IM_COMPANY_ROUTE_SET: 'im-company-route:set',
  INBOUND_BINDING_LIST: 'inbound-binding:list',
  INBOUND_BINDING_ADD: 'inbound-binding:add',
  INBOUND_BINDING_UPDATE: 'inbound-binding:update',
  INBOUND_BINDING_REMOVE: 'inbound-binding:remove',
  BRAND_CHANNEL_STATUS: 'brand-channel:status',
  BRAND_CHANNEL_CONNECT: 'brand-channel:connect',
  BRAND_CHANNEL_TEST: 'brand-channel:test',
  BRAND_CHANNEL_MODELS: 'brand-channel:models',
  BRAND_CHANNEL_SET_MODEL: 'brand-channel:set-model',
  WECOM_TODO_REQUEST: 'wecom-todo:request',
  WECOM_TODO_CONNECTION_GET: 'wecom-todo:connection-get',
  WECOM_TODO_CONNECTION_SAVE: 'wecom-todo:connection-save',

  // pushed to pages
  WECHAT_CLAWBOT_BIND_EVENT: 'wechat-clawbot:bind-event',
} as const;
