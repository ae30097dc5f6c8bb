// The brand record of a white-label edition, as its `brand.json` gives it. Every field that is missing or of the wrong
// type gets its default; only a record without an id is no brand at all.

import { list, record, text } from '../loose.ts';
import { type BrandNames, DEFAULT_BRAND } from './defaultBrand.ts';

/**
 * Sent as the header name when the file gives none, so `appIdHeader` is never empty.
 */
const DEFAULT_APP_ID_HEADER = 'quorvane-yelvo-app';
/**
 * The literal types matter: `BrandTexts` builds its language keys from this list and
 * `normalizeTexts` filters by it, so a language added here reaches both.
 */
const TEXT_LANGUAGES = ['zh', 'en', 'ar'] as const;
const SHADES = ['brandHover', 'brandSecondary', 'glow', 'subtle', 'gradient'] as const;

/**
 * A language is optional because `normalizeTexts` leaves out empty ones. A reader must expect a
 * key that has, say, only `en`.
 */
export type BrandTexts = Readonly<Record<string, { readonly [language in (typeof TEXT_LANGUAGES)[number]]?: string }>>;
/**
 * Only `brand` is certain to be there. A shade that the file leaves blank has no key at all, so
 * whoever reads one needs a substitute.
 */
export type BrandColours = { readonly brand: string } & { readonly [shade in (typeof SHADES)[number]]?: string };

export interface BrandTheme {
  readonly light: BrandColours;
  readonly dark: BrandColours;
}

export interface BrandChannel {
  /**
   * The brand's own id when the file names no channel id, so it is never empty.
   */
  readonly id: string;
  readonly displayName: string;
  /** One leading "/", no trailing one; empty when the brand has no model channel. */
  readonly apiPrefix: string;
  /**
   * Empty when the file gives none.
   */
  readonly defaultModel: string;
}

export interface BrandFeatures {
  readonly noAds: boolean;
  readonly excludeFeatures: readonly string[];
  readonly noWhatsapp: boolean;
  readonly enterpriseLead: boolean;
}

export interface BrandContact {
  readonly label: string;
}

export interface BrandRecord {
  readonly id: string;
  readonly productName: string;
  readonly names: BrandNames;
  readonly display: Readonly<Record<string, string>>;
  readonly appId: string;
  readonly executableName: string;
  /**
   * Falls back to the brand's id, unlike `executableName` and `appId`, which stay empty.
   */
  readonly dataName: string;
  readonly updateFeedBase: string;
  readonly downloadUrl: string;
  readonly appIdHeader: string;
  readonly brandHeader: string;
  readonly upstreamBrand: string;
  readonly agentSoul: string;
  readonly texts: BrandTexts;
  readonly channel: BrandChannel;
  readonly renameOnly: boolean;
  readonly features: BrandFeatures;
  readonly theme?: BrandTheme;
  readonly contact?: BrandContact;
  /**
   * Present as `true` or not there at all; a `false` in the file leaves no key.
   */
  readonly hideHomeMascot?: true;
}

/**
 * Blanks alone count as missing: with the fallback "acme", both "" and "   " give "acme", while "
 * Acme " gives "Acme".
 */
const trimmed = (value: unknown, otherwise = ''): string => text(value).trim() || otherwise;

/**
 * Builds the record field by field, so nothing unknown in the file gets through. `{ id: 'acme' }`
 * is enough: product name, data name, brand header and channel id all become "acme", and so does
 * each entry of `names`.
 */
export function normalize(raw: unknown): BrandRecord | undefined {
  const file = record(raw);
  const id = trimmed(file.id);
  // Comes before the rest because the id is the fallback for several fields below; an empty one
  // would spread into them.
  if (id === '') return undefined;
  const productName = trimmed(file.productName, id);
  // Theme and contact are worked out ahead of the literal, since their keys may only appear when
  // there is a value.
  const theme = normalizeTheme(file.theme);
  const contact = normalizeContact(file.contact);
  // Flags need a real `true`; "true" or 1 counts as false. Spreading `undefined` or `false` adds
  // nothing, so the optional fields are absent rather than set to `undefined`. `agentSoul` keeps
  // its surrounding blanks here; `ensureBrandSoul` trims it when it writes the file.
  return {
    id,
    productName,
    names: normalizeNames(file.names, productName),
    display: onlyTexts(file.display),
    appId: trimmed(file.appId),
    executableName: trimmed(file.executableName),
    dataName: trimmed(file.dataName, id),
    updateFeedBase: trimmed(file.updateFeedBase),
    downloadUrl: trimmed(file.downloadUrl),
    appIdHeader: trimmed(file.appIdHeader, DEFAULT_APP_ID_HEADER),
    brandHeader: trimmed(file.brandHeader, id),
    upstreamBrand: trimmed(file.upstreamBrand),
    agentSoul: text(file.agentSoul),
    texts: normalizeTexts(file.texts),
    channel: normalizeChannel(file.channel, id),
    renameOnly: file.renameOnly === true,
    features: normalizeFeatures(file.features),
    ...(theme && { theme }),
    ...(contact && { contact }),
    ...(file.hideHomeMascot === true && { hideHomeMascot: true }),
  };
}

/**
 * Fills each slot that the default brand has, with the product name where the file gives no text.
 */
function normalizeNames(raw: unknown, productName: string): BrandNames {
  const names = record(raw);
  // The slots come from the default brand and not from the file: a slot added there is filled here
  // without a change, and an unknown one in the file is dropped. That is also what makes the cast
  // below hold.
  const slots = Object.keys(DEFAULT_BRAND.names);
  return Object.fromEntries(slots.map((slot) => [slot, trimmed(names[slot], productName)])) as BrandNames;
}

/** Written as the brand wants them shown, surrounding blanks included. */
function onlyTexts(raw: unknown): Record<string, string> {
  // Entries that aren't strings are dropped, not converted, and an empty string is kept.
  const entries = Object.entries(record(raw));
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
}

/**
 * Keeps known languages with a text, then keys with at least one language left. `{ hi: { en: 'Hi',
 * fr: 'Salut' }, bye: { en: '' } }` becomes `{ hi: { en: 'Hi' } }`. Texts aren't trimmed here,
 * since their blanks may belong to the wording.
 */
export function normalizeTexts(raw: unknown): BrandTexts {
  const entries = Object.entries(record(raw)).map(([key, value]) => {
    const given = record(value);
    const languages = TEXT_LANGUAGES.filter((language) => text(given[language]) !== '');
    return [key, Object.fromEntries(languages.map((language) => [language, text(given[language])]))] as const;
  });
  // Without this, a key whose languages were all empty would remain as an empty object and look
  // like a text that the brand gives.
  return Object.fromEntries(entries.filter(([, texts]) => Object.keys(texts).length > 0));
}

function normalizeChannel(raw: unknown, brandId: string): BrandChannel {
  const channel = record(raw);
  // Strips the slashes at both ends and keeps the inner ones: "//v1/acme/" becomes "v1/acme", and
  // one "/" is put back in front below. A lone "/" leaves "", which `&&` passes on without adding
  // a slash.
  const prefix = trimmed(channel.apiPrefix).replace(/^\/+|\/+$/g, '');
  return {
    id: trimmed(channel.id, brandId),
    displayName: trimmed(channel.displayName),
    apiPrefix: prefix && `/${prefix}`,
    defaultModel: trimmed(channel.defaultModel),
  };
}

/**
 * The switches need a real `true`. Excluded features are trimmed, and entries with nothing left
 * are dropped.
 */
function normalizeFeatures(raw: unknown): BrandFeatures {
  const features = record(raw);
  return {
    noAds: features.noAds === true,
    excludeFeatures: list(features.excludeFeatures)
      .map((feature) => trimmed(feature))
      .filter((feature) => feature !== ''),
    noWhatsapp: features.noWhatsapp === true,
    enterpriseLead: features.enterpriseLead === true,
  };
}

/** A theme counts only with a brand colour for light and for dark. */
export function normalizeTheme(raw: unknown): BrandTheme | undefined {
  const theme = record(raw);
  const [light, dark] = [normalizeColours(theme.light), normalizeColours(theme.dark)];
  // Each side is an object or `undefined`, so one missing side makes the whole theme `undefined`
  // and `normalize` leaves the key out.
  return light && dark && { light, dark };
}

function normalizeColours(raw: unknown): BrandColours | undefined {
  const colours = record(raw);
  const brand = trimmed(colours.brand);
  // Blank shades are filtered out, so they can't pass for a colour. The list doesn't hold `brand`,
  // so spreading the shades can't overwrite it.
  const shades = SHADES.map((shade) => [shade, trimmed(colours[shade])] as const).filter(([, colour]) => colour !== '');
  return brand === '' ? undefined : { brand, ...Object.fromEntries(shades) };
}

/**
 * A contact without a label is no contact, whatever else the file says of it.
 */
function normalizeContact(raw: unknown): BrandContact | undefined {
  const label = trimmed(record(raw).label);
  return label === '' ? undefined : { label };
}
