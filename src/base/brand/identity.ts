// What windows learn of the brand: the identity, which every window receives at its start, and the public record, which
// tells pages what the edition offers. Neither carries addresses, headers or prompts.

import { type BrandTerms, createBrandTextReplacer, resolveBrandTerms } from '../texts/brandWords.ts';
import { type BrandDisplay, type BrandNames, DEFAULT_BRAND, DEFAULT_BRAND_ID } from './defaultBrand.ts';
import { type BrandFeatures, type BrandRecord, type BrandTexts, type BrandTheme, normalizeTheme } from './record.ts';

export const BRAND_ARG_PREFIX = '--qv-brand=';
export const BRAND_IDENTITY_ARG_PREFIX = '--qv-brand-identity=';

export interface BrandIdentity {
  readonly id: string;
  readonly names: BrandNames;
  readonly display: BrandDisplay;
  readonly terms: Required<BrandTerms>;
  readonly logoUrl?: string;
  readonly logo256Url?: string;
  readonly mascotUrl?: string;
  readonly theme?: BrandTheme;
  readonly contact?: { readonly qrUrl: string; readonly label: string };
  readonly hideHomeMascot?: true;
}

export interface BrandPublicInfo {
  readonly id: string;
  readonly productName: string;
  readonly features: BrandFeatures;
  readonly channel: { readonly id: string; readonly displayName: string; readonly configured: boolean };
  readonly texts: BrandTexts;
}

/** `assetUrl` gives a page address for the name of a brand image, or nothing when the brand has no such image. */
export function resolveBrandIdentity(
  brand: BrandRecord | undefined,
  assetUrl: (name: string) => string = () => '',
): BrandIdentity {
  const names = brand?.names ?? DEFAULT_BRAND.names;
  const terms = resolveBrandTerms(DEFAULT_BRAND.brandTerms, DEFAULT_BRAND.names, names, brand?.upstreamBrand);
  const theme = brand ? brand.theme : normalizeTheme(DEFAULT_BRAND.theme);
  const [logoUrl, logo256Url, mascotUrl] = ['logo.png', 'logo-256.png', 'mascot.webp'].map(assetUrl);
  const qrUrl = brand?.contact && assetUrl('contact-qr.png');
  return {
    id: brand?.id ?? DEFAULT_BRAND_ID,
    names,
    display: { ...defaultDisplayFor(names, terms), ...brand?.display },
    terms,
    ...(logoUrl && { logoUrl }),
    ...(logo256Url && { logo256Url }),
    ...(mascotUrl && { mascotUrl }),
    ...(theme && { theme }),
    ...(brand?.contact && qrUrl && { contact: { qrUrl, label: brand.contact.label } }),
    ...(brand?.hideHomeMascot && { hideHomeMascot: true }),
  };
}

/** The product's display texts with the brand's names in them. Of names that are alike by default the last one counts. */
function defaultDisplayFor(names: BrandNames, terms: BrandTerms): BrandDisplay {
  const renamed = Object.entries(DEFAULT_BRAND.names).flatMap(([slot, usual]) => {
    const name = names[slot as keyof BrandNames];
    return usual && name && name !== usual ? [[usual, name] as const] : [];
  });
  const inBrandWords = createBrandTextReplacer({
    keep: terms.keep,
    replace: { ...terms.replace, ...Object.fromEntries(renamed) },
  });
  const texts = Object.entries(DEFAULT_BRAND.display).map(([key, text]) => [key, inBrandWords(text)]);
  return Object.fromEntries(texts) as BrandDisplay;
}

export function publicInfoOf({ id, productName, features, channel, texts }: BrandRecord): BrandPublicInfo {
  const { apiPrefix, displayName } = channel;
  return { id, productName, features, channel: { id: channel.id, displayName, configured: apiPrefix !== '' }, texts };
}
