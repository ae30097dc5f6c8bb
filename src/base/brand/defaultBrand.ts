// The product's own brand, built in. Its file has the form of a white-label one, with two additions: which words of our
// texts are brand words, and the name slots and display texts that every brand has.

import quorvane from '../../../brands/quorvane/brand.json' with { type: 'json' };

export const DEFAULT_BRAND_ID = 'quorvane';
export const DEFAULT_BRAND = quorvane;

export type NameSlot = keyof typeof quorvane.names;
export type BrandNames = Readonly<Record<NameSlot, string>>;
export type BrandDisplay = Readonly<Record<keyof typeof quorvane.display, string> & Record<string, string>>;
