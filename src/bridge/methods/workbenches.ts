// Workbenches: development, ads, publishing, bids, co-writing, the learning assistant.

import { ask, copied, copiedOrEmpty, fields, type MethodGroup, planned } from './row.ts';

/**
 * Both requests carry nothing, so the page can't pass a path along.
 */
export const workbenchMethods = {
  rdParseDoc: planned.ask('WORKBENCH_RD_PARSE_DOC'),
  rdPickOutputDir: planned.ask('WORKBENCH_RD_PICK_OUTPUT_DIR'),
} satisfies MethodGroup;

/**
 * Pages see only the favorites: the tutor rows are planned. `clientGrowthFavoriteAdd` sends a
 * cloned record, but removing and using need just the id, sent as { id }.
 */
export const workbenches = {
  clientGrowthFavoriteList: ask('CLIENT_GROWTH_FAVORITE_LIST'),
  clientGrowthFavoriteAdd: ask('CLIENT_GROWTH_FAVORITE_ADD', copied),
  clientGrowthFavoriteRemove: ask('CLIENT_GROWTH_FAVORITE_REMOVE', fields('id')),
  clientGrowthFavoriteUse: ask('CLIENT_GROWTH_FAVORITE_USE', fields('id')),
  velmaroTutorStatus: planned.ask('VELMARO_TUTOR_STATUS'),
  velmaroTutorInstall: planned.ask('VELMARO_TUTOR_INSTALL'),
  velmaroTutorStart: planned.ask('VELMARO_TUTOR_START'),
  velmaroTutorStop: planned.ask('VELMARO_TUTOR_STOP'),
  onVelmaroTutorStatusChanged: planned.hear('VELMARO_TUTOR_STATUS_CHANGED'),
} satisfies MethodGroup;

/**
 * `cancelSlideshow` carries nothing and so can't name a slideshow. Progress is an event, apart
 * from the answer to `slideshow`.
 */
export const globalAdsRun = {
  save: planned.ask('WORKBENCH_GLOBAL_ADS_RUN_SAVE', copied),
  load: planned.ask('WORKBENCH_GLOBAL_ADS_RUN_LOAD'),
  slideshow: planned.ask('WORKBENCH_GLOBAL_ADS_SLIDESHOW', copied),
  onSlideshowProgress: planned.hear('WORKBENCH_GLOBAL_ADS_SLIDESHOW_PROGRESS'),
  cancelSlideshow: planned.ask('WORKBENCH_GLOBAL_ADS_SLIDESHOW_CANCEL'),
} satisfies MethodGroup;

/**
 * `list()` sends {} rather than undefined, because `copiedOrEmpty` replaces a missing or null
 * filter. `start` and `action` use plain `copied`, without that default.
 */
export const publishRuns = {
  list: planned.ask('PUBLISH_RUN_LIST', copiedOrEmpty),
  start: planned.ask('PUBLISH_RUN_START', copied),
  action: planned.ask('PUBLISH_RUN_ACTION', copied),
  onEvent: planned.hear('PUBLISH_RUN_EVENT'),
} satisfies MethodGroup;

/**
 * `load` takes no argument; the other three each send a clone of one record.
 */
export const bidDesk = {
  load: planned.ask('BID_DESK_LOAD'),
  save: planned.ask('BID_DESK_SAVE', copied),
  parseDocument: planned.ask('BID_DESK_PARSE_DOCUMENT', copied),
  exportPackage: planned.ask('BID_DESK_EXPORT_PACKAGE', copied),
} satisfies MethodGroup;

/**
 * `save` sends nothing, so the page can't hand over text with it; `apply` carries a record. Only
 * `preview` falls back to {} when called without an argument.
 */
export const cowrite = {
  open: planned.ask('COWRITE_OPEN', copied),
  get: planned.ask('COWRITE_GET', copied),
  apply: planned.ask('COWRITE_APPLY', copied),
  save: planned.ask('COWRITE_SAVE'),
  preview: planned.ask('COWRITE_PREVIEW', copiedOrEmpty),
  zoom: planned.ask('COWRITE_ZOOM', copied),
  ui: planned.ask('COWRITE_UI', copied),
} satisfies MethodGroup;
