// Workbenches: development, ads, publishing, bids, co-writing, the learning assistant.

import { ask, copied, copiedOrEmpty, fields, hear, type MethodGroup } from './row.ts';

export const workbenchMethods = {
  rdParseDoc: ask('WORKBENCH_RD_PARSE_DOC'),
  rdPickOutputDir: ask('WORKBENCH_RD_PICK_OUTPUT_DIR'),
} satisfies MethodGroup;

export const workbenches = {
  clientGrowthFavoriteAdd: ask('CLIENT_GROWTH_FAVORITE_ADD', copied),
  clientGrowthFavoriteRemove: ask('CLIENT_GROWTH_FAVORITE_REMOVE', fields('id')),
  clientGrowthFavoriteUse: ask('CLIENT_GROWTH_FAVORITE_USE', fields('id')),
  velmaroTutorStatus: ask('VELMARO_TUTOR_STATUS'),
  velmaroTutorInstall: ask('VELMARO_TUTOR_INSTALL'),
  velmaroTutorStart: ask('VELMARO_TUTOR_START'),
  velmaroTutorStop: ask('VELMARO_TUTOR_STOP'),
  onVelmaroTutorStatusChanged: hear('VELMARO_TUTOR_STATUS_CHANGED'),
} satisfies MethodGroup;

export const globalAdsRun = {
  save: ask('WORKBENCH_GLOBAL_ADS_RUN_SAVE', copied),
  load: ask('WORKBENCH_GLOBAL_ADS_RUN_LOAD'),
  slideshow: ask('WORKBENCH_GLOBAL_ADS_SLIDESHOW', copied),
  onSlideshowProgress: hear('WORKBENCH_GLOBAL_ADS_SLIDESHOW_PROGRESS'),
  cancelSlideshow: ask('WORKBENCH_GLOBAL_ADS_SLIDESHOW_CANCEL'),
} satisfies MethodGroup;

export const publishRuns = {
  list: ask('PUBLISH_RUN_LIST', copiedOrEmpty),
  start: ask('PUBLISH_RUN_START', copied),
  action: ask('PUBLISH_RUN_ACTION', copied),
  onEvent: hear('PUBLISH_RUN_EVENT'),
} satisfies MethodGroup;

export const bidDesk = {
  load: ask('BID_DESK_LOAD'),
  save: ask('BID_DESK_SAVE', copied),
  parseDocument: ask('BID_DESK_PARSE_DOCUMENT', copied),
  exportPackage: ask('BID_DESK_EXPORT_PACKAGE', copied),
} satisfies MethodGroup;

export const cowrite = {
  open: ask('COWRITE_OPEN', copied),
  get: ask('COWRITE_GET', copied),
  apply: ask('COWRITE_APPLY', copied),
  save: ask('COWRITE_SAVE'),
  preview: ask('COWRITE_PREVIEW', copiedOrEmpty),
  zoom: ask('COWRITE_ZOOM', copied),
  ui: ask('COWRITE_UI', copied),
} satisfies MethodGroup;
