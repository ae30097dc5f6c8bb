// Workbenches: development, ads, publishing, co-writing, the learning assistant.

export const WORKBENCH_CHANNELS = {
  WORKBENCH_RD_PARSE_DOC: 'workbench:rd-parse-doc',
  WORKBENCH_RD_PICK_OUTPUT_DIR: 'workbench:rd-pick-output-dir',
  WORKBENCH_GLOBAL_ADS_RUN_SAVE: 'workbench:global-ads-run-save',
  WORKBENCH_GLOBAL_ADS_RUN_LOAD: 'workbench:global-ads-run-load',
  WORKBENCH_GLOBAL_ADS_SLIDESHOW: 'workbench:global-ads-slideshow',
  WORKBENCH_GLOBAL_ADS_SLIDESHOW_CANCEL: 'workbench:global-ads-slideshow-cancel',
  PUBLISH_RUN_LIST: 'publish-run:list',
  PUBLISH_RUN_START: 'publish-run:start',
  PUBLISH_RUN_ACTION: 'publish-run:action',
  COWRITE_OPEN: 'cowrite:open',
  COWRITE_GET: 'cowrite:get',
  COWRITE_APPLY: 'cowrite:apply',
  COWRITE_SAVE: 'cowrite:save',
  COWRITE_PREVIEW: 'cowrite:preview',
  COWRITE_ZOOM: 'cowrite:zoom',
  COWRITE_UI: 'cowrite:ui',
  CLIENT_GROWTH_FAVORITE_LIST: 'client-growth:favorite-list',
  CLIENT_GROWTH_FAVORITE_ADD: 'client-growth:favorite-add',
  CLIENT_GROWTH_FAVORITE_REMOVE: 'client-growth:favorite-remove',
  CLIENT_GROWTH_FAVORITE_USE: 'client-growth:favorite-use',
  VELMARO_TUTOR_STATUS: 'velmaro-tutor:status',
  VELMARO_TUTOR_INSTALL: 'velmaro-tutor:install',
  VELMARO_TUTOR_START: 'velmaro-tutor:start',
  VELMARO_TUTOR_STOP: 'velmaro-tutor:stop',

  // pushed to pages
  WORKBENCH_GLOBAL_ADS_SLIDESHOW_PROGRESS: 'workbench:global-ads-slideshow-progress',
  PUBLISH_RUN_EVENT: 'publish-run:event',
  VELMARO_TUTOR_STATUS_CHANGED: 'velmaro-tutor:status-changed',
} as const;
