// The brand of this process. It is settled once at start by `applyBrandEarly` and never changes afterwards; until then,
// and in the product's own edition, there is no brand record and the identity is the product's own.

import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readBuildManifest } from '../buildManifest.ts';
import { createBrandTextReplacer, isIdentityReplacer } from '../texts/brandWords.ts';
import { setOutputFilter } from '../texts/translate.ts';
import { type BrandDisplay, type BrandNames, DEFAULT_BRAND_ID } from './defaultBrand.ts';
import { setBrandingProductName } from './engineWords.ts';
import {
  BRAND_ARG_PREFIX,
  BRAND_IDENTITY_ARG_PREFIX,
  type BrandIdentity,
  type BrandPublicInfo,
  publicInfoOf,
  resolveBrandIdentity,
} from './identity.ts';
import { type BrandRecord, normalize } from './record.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export interface BrandPlaces {
  readonly isPackaged: boolean;
  readonly resourcesPath: string;
  readonly env: Environment;
  /** Where `brands` lies in a development run. */
  readonly repoRoot: string;
}

export interface BrandStart extends BrandPlaces {
  /** An address from which the application's own windows can load a file. */
  readonly addressOf: (path: string) => string;
}

const FOLDERS_ABOVE = 5;

let places: BrandPlaces = { isPackaged: false, resourcesPath: '', env: {}, repoRoot: '' };
let brandInForce: BrandRecord | undefined;
let identityInForce = resolveBrandIdentity(undefined);
let inBrandWords = (text: string): string => text;

/** Runs before any window opens and before the user data folder is used: its name is the brand's. */
export function applyBrandEarly(start: BrandStart): BrandRecord | undefined {
  places = start;
  brandInForce = resolveBrand(start);
  identityInForce = resolveBrandIdentity(brandInForce, (name) => {
    const path = brandAssetPath(name);
    return path && start.addressOf(path);
  });
  inBrandWords = createBrandTextReplacer(identityInForce.terms);
  setOutputFilter(isIdentityReplacer(inBrandWords) ? undefined : inBrandWords);
  setBrandingProductName(identityInForce.names.shortName);
  return brandInForce;
}

/** The white-label brand that a build or a development run names; nothing means the product's own. */
export function resolveBrand({ isPackaged, resourcesPath, env, repoRoot }: BrandPlaces): BrandRecord | undefined {
  const brand = normalize(isPackaged ? packagedBrand(resourcesPath) : developmentBrand(repoRoot, env));
  return brand?.id === DEFAULT_BRAND_ID ? undefined : brand;
}

function packagedBrand(resourcesPath: string): unknown {
  return resourcesPath === '' ? undefined : readable(() => readBuildManifest(resourcesPath).brand);
}

function developmentBrand(repoRoot: string, env: Environment): unknown {
  const id = env.QUORVANE_BRAND?.trim() ?? '';
  if (!/^[a-z0-9][a-z0-9-]{0,31}$/.test(id)) return undefined;
  return readable(() => JSON.parse(readFileSync(join(repoRoot, 'brands', id, 'brand.json'), 'utf8')));
}

/** A brand file that is missing or damaged leads to the product's own brand. */
function readable(read: () => unknown): unknown {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** The repository in a development run, found from the folder of the main program. */
export function findRepositoryRoot(mainFolder: string): string {
  const above = [mainFolder];
  for (let step = 0; step < FOLDERS_ABOVE; step++) above.push(dirname(above[step] ?? ''));
  const marked = above.find((folder) => existsSync(join(folder, 'brands', DEFAULT_BRAND_ID, 'brand.json')));
  return marked ?? join(mainFolder, '../../../..');
}

/** The file of a brand image; empty when the brand has none of that name. */
export function brandAssetPath(name: string, brandId = brandInForce?.id ?? DEFAULT_BRAND_ID): string {
  const { isPackaged, resourcesPath, repoRoot } = places;
  const folder =
    isPackaged && resourcesPath ? join(resourcesPath, 'brand') : join(repoRoot, 'brands', brandId, 'generated');
  const path = join(folder, name);
  return existsSync(path) ? path : '';
}

export const getBrand = (): BrandRecord | undefined => brandInForce;

/** The brand in force when it binds the product to its own channel and features, not when it only renames. */
export const getRestrictedBrand = (): BrandRecord | undefined => (brandInForce?.renameOnly ? undefined : brandInForce);

export const brandIdentity = (): BrandIdentity => identityInForce;
export const brandNames = (): BrandNames => identityInForce.names;
export const brandDisplay = (): BrandDisplay => identityInForce.display;

/** A text with the brand's words in place of the product's. Texts from `t` have them already. */
export const brandText = (text: string): string => inBrandWords(text);

export const brandPublicInfo = (brand = getRestrictedBrand()): BrandPublicInfo | undefined =>
  brand && publicInfoOf(brand);

/** Page of the edition's installers; empty when it has none. */
export const brandDownloadUrl = (): string => brandInForce?.downloadUrl ?? '';

/** The launch arguments that tell a window its brand. */
export function brandWindowArguments(): string[] {
  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64');
  return [
    `${BRAND_ARG_PREFIX}${encode(brandPublicInfo() ?? null)}`,
    `${BRAND_IDENTITY_ARG_PREFIX}${encode(identityInForce)}`,
  ];
}
