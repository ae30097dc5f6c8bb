import type { CatalogCategory } from './catalog.ts';

/** Of connectors that the vendor publishes: they come without one. */
export const REGISTRY_ICON: Readonly<Record<CatalogCategory, string>> = {
  files: 'ri-folder-3-line',
  code: 'ri-git-repository-line',
  database: 'ri-database-2-line',
  web: 'ri-global-line',
  browser: 'ri-window-line',
  search: 'ri-search-2-line',
  docs: 'ri-book-2-line',
  chat: 'ri-message-3-line',
  mail: 'ri-mail-line',
  cloud: 'ri-cloud-line',
  devops: 'ri-ship-line',
  business: 'ri-line-chart-line',
  utility: 'ri-flow-chart',
};
