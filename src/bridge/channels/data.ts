// Company data: who may read which source, where it may go, and moving it to another machine.

export const DATA_CHANNELS = {
  DATA_ACCESS_AUDIT_QUERY: 'data-access-audit:query',
  DATA_RESIDENCY_POLICY_GET: 'data-residency:policy-get',
  DATA_RESIDENCY_POLICY_SET: 'data-residency:policy-set',
  DATA_SOURCE_GRANTS_GET: 'data-source-grants:get',
  DATA_SOURCE_GRANTS_SET: 'data-source-grants:set',
  DATA_DB_LOOPBACK_GET: 'data-db-loopback:get',
  DATA_DB_LOOPBACK_SET: 'data-db-loopback:set',
  DATA_MASKING_GET: 'data-masking:get',
  DATA_MASKING_SET: 'settings:data-masking-set',
  COMPANY_DATA_SOURCES: 'company-data:sources',
  COMPANY_DATABASE_SAVE: 'settings:company-database-save',
  COMPANY_DATABASE_REMOVE: 'settings:company-database-remove',
  COMPANY_DATABASE_TEST: 'company-data:database-test',
  COMPANY_ERP_SAVE: 'settings:company-erp-save',
  DATA_MIGRATION_CATEGORIES: 'data-migration:categories',
  DATA_MIGRATION_EXPORT: 'data-migration:export',
  DATA_MIGRATION_INSPECT: 'data-migration:inspect',
  DATA_MIGRATION_SEND_VERIFY_CODE: 'data-migration:send-verify-code',
  DATA_MIGRATION_IMPORT: 'data-migration:import',
  DATA_MIGRATION_HISTORY: 'data-migration:history',
  DATA_MIGRATION_RESTART: 'data-migration:restart',

  // pushed to pages
  DATA_MIGRATION_PROGRESS: 'data-migration:progress',
} as const;
