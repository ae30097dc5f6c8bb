// The company's data: where they are, who may use them, which models may see them, and who did.

import type { DatabaseType, Residency } from '../vocabulary/companyData.ts';

export interface CompanyDataRequests {
  DATA_ACCESS_AUDIT_QUERY: { asks: DataAccessQuery; gets: DataAccessPage };
  DATA_RESIDENCY_POLICY_GET: { gets: ResidencyPolicy };
  /** A list that isn't given stays as it is. */
  DATA_RESIDENCY_POLICY_SET: { asks: Partial<ResidencyPolicy>; gets: ResidencyPolicy };
  DATA_SOURCE_GRANTS_GET: { gets: DataSourceGrantsState };
  /** Null lifts every restriction. */
  DATA_SOURCE_GRANTS_SET: {
    asks: { readonly subPhone: string; readonly sources: readonly string[] | null };
    gets: { readonly sources: readonly string[] | null };
  };
  DATA_DB_LOOPBACK_GET: { gets: { readonly allowLoopback: boolean } };
  DATA_DB_LOOPBACK_SET: {
    asks: { readonly allow: boolean };
    gets: { readonly allowLoopback: boolean; readonly changed: boolean; readonly restarted: boolean };
  };
  YELVO_API_DB_SHARE: { asks: DbShareChange; gets: { readonly ok: boolean } };
  YELVO_API_DB_RESIDENCY_SET: {
    asks: { readonly residency?: Residency; readonly privateVisionEndpoints?: readonly string[] };
    gets: { readonly ok: boolean };
  };
  COMPANY_DATA_SOURCES: { gets: CompanyDataSources };
  COMPANY_DATABASE_SAVE: { asks: DatabaseEntry; gets: { readonly ok: boolean } };
  COMPANY_DATABASE_REMOVE: { asks: { readonly name: string }; gets: { readonly ok: boolean } };
  /** Why it can't be asked, if so. */
  COMPANY_DATABASE_TEST: {
    asks: { readonly name: string };
    gets: { readonly ok: boolean; readonly message?: string };
  };
  /** Without an address there is none any more. */
  COMPANY_ERP_SAVE: { asks: ErpEntry; gets: { readonly ok: boolean } };
  DATA_MASKING_GET: { gets: DataMasking };
  DATA_MASKING_SET: { asks: { readonly enabled: boolean }; gets: DataMasking };
  MASKING_TERMS_SET: { asks: { readonly terms: readonly string[] }; gets: DataMasking };
}

export interface DataAccessQuery {
  readonly source?: string;
  readonly action?: 'read' | 'write';
  readonly workflowId?: string;
  /** Milliseconds since 1970, as `to`. */
  readonly from?: number;
  readonly to?: number;
  readonly limit?: number;
}

export interface DataAccessPage {
  /** Newest first. */
  readonly records: readonly DataAccessRecord[];
  readonly sources: readonly string[];
}

export interface DataAccessRecord {
  /** Milliseconds since 1970. */
  readonly at: number;
  /** The account's key, or "device". */
  readonly actor: string;
  readonly action: 'read' | 'write';
  readonly source: string;
  readonly via: 'workflow' | 'trigger' | 'agent' | 'side_effect';
  readonly tool?: string;
  readonly ok: boolean;
  readonly error?: string;
  readonly rowCount?: number;
  readonly checksum?: string;
  /** The beginning of what was asked. */
  readonly detail?: string;
  readonly detailHash?: string;
  readonly workflowId?: string;
  readonly workflowName?: string;
  readonly runId?: string;
  readonly nodeId?: string;
  readonly conversationId?: string;
}

export interface ResidencyPolicy {
  /** Only the company's own models may see their data. */
  readonly noEgressSources: readonly string[];
  /** Where those answer; a host stands for its subdomains, too. */
  readonly privateModelHosts: readonly string[];
}

export interface DataSourceGrantsState {
  /** By the sub-account's phone number. Who isn't named may use everything. */
  readonly grants: Readonly<Record<string, readonly string[]>>;
  readonly canEdit: boolean;
}

export interface DbShareChange {
  readonly name: string;
  readonly action: 'share' | 'unshare';
  readonly accounts?: readonly string[];
  readonly departments?: readonly string[];
}

export interface CompanyDatabase {
  readonly name: string;
  readonly type: DatabaseType;
  /** Of SQLite. */
  readonly file?: string;
  readonly host?: string;
  readonly port?: number;
  readonly database?: string;
  readonly user?: string;
  readonly tls?: boolean;
}

/** Without a password the one that is known stays. */
export interface DatabaseEntry extends CompanyDatabase {
  readonly password?: string;
}

export interface ErpEntry {
  readonly provider: string;
  readonly address: string;
  readonly key?: string;
}

export interface CompanyDataSources {
  readonly databases: readonly CompanyDatabase[];
  /** Names of databases that the main account shares with this one. */
  readonly shared: readonly string[];
  readonly erp: { readonly provider: string; readonly address: string; readonly hasKey: boolean };
  readonly residency: Residency;
}

export interface DataMasking {
  readonly enabled: boolean;
  /** The company's own words that models must not see. */
  readonly terms: readonly string[];
}
