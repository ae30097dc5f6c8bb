// The market: packages that the vendor publishes and people install one by one.

export const PACKAGE_KINDS = ['role', 'skill', 'solution'] as const;
export type PackageKind = (typeof PACKAGE_KINDS)[number];

export interface PackageRequests {
  /** Names and descriptions are in the current language. */
  PACKAGE_HUB_CATALOG: {
    asks: { readonly kind: PackageKind; readonly force?: boolean };
    gets: { readonly kind: PackageKind; readonly items: readonly MarketItem[] };
  };
  PACKAGE_HUB_LIST_INSTALLED: { asks: PackageKind; gets: readonly PackageMeta[] };
  PACKAGE_HUB_DOWNLOAD: { asks: { readonly kind: PackageKind; readonly id: string }; gets: PackageMeta };
  PACKAGE_HUB_REMOVE: { asks: { readonly kind: PackageKind; readonly id: string }; gets: { readonly ok: true } };
  /** Installs those that are missing or old. */
  PACKAGE_HUB_ENSURE: {
    asks: { readonly kind: PackageKind; readonly ids: readonly string[] };
    gets: EnsuredPackages;
  };
}

export interface PackagePushes {
  PACKAGE_HUB_PROGRESS: PackageHubProgress;
}

export type CatalogItemStatus = 'not-installed' | 'update-available' | 'installed';

export interface MarketItem {
  readonly id: string;
  readonly name: string;
  readonly category: string;
  readonly version: string;
  readonly path: string;
  readonly description: string;
  readonly status: CatalogItemStatus;
  /** Everybody has it already, without installing it. */
  readonly bundled?: true;
}

export interface PackageMeta {
  readonly id: string;
  readonly version: string;
  /** Milliseconds since 1970. */
  readonly installedAt: number;
  /** Of its folder. */
  readonly path: string;
  /** Of a skill, in the catalog. */
  readonly catalogPath?: string;
}

export interface EnsuredPackages {
  readonly ok: boolean;
  readonly installed: readonly string[];
  readonly missing: readonly string[];
}

export interface PackageHubProgress {
  readonly kind: PackageKind;
  readonly id: string;
  readonly phase: 'fetching' | 'installing' | 'done' | 'error';
  /** What went wrong. */
  readonly message?: string;
}
