// Puts a brand's words in place of the product's in any text. Kept words stay whole, even where they contain a replaced
// one: the longest word at a place wins.

import { literally } from '../literally.ts';

export interface BrandTerms {
  readonly replace: Readonly<Record<string, string>>;
  readonly keep?: readonly string[];
}

export interface BrandTermSpecification {
  /** Words and the name that takes their place; a plain list stands for the product name. */
  readonly replace?: readonly string[] | Readonly<Record<string, string>>;
  readonly keep?: readonly string[];
  /** Kept only when the brand has an upstream brand. */
  readonly keepUpstream?: readonly string[];
}

type Names = Readonly<Record<string, string>>;

const identity = (text: string): string => text;

export function resolveBrandTerms(
  specification: BrandTermSpecification,
  defaultNames: Names,
  names: Names,
  upstreamBrand = '',
): Required<BrandTerms> {
  const { replace = {}, keep = [], keepUpstream = [] } = specification;
  const slots = isWordList(replace) ? replace.map((word) => [word, 'productName'] as const) : Object.entries(replace);
  const replacements = slots
    .map(([word, slot]) => ({ word, name: names[slot], usual: defaultNames[slot] ?? word }))
    .flatMap(({ word, name, usual }) => (name && name !== usual ? [[word, name] as const] : []));
  return {
    replace: Object.fromEntries(replacements),
    keep: upstreamBrand ? [...keep, ...keepUpstream] : [...keep],
  };
}

const isWordList = (replace: readonly string[] | Names): replace is readonly string[] => Array.isArray(replace);

export function createBrandTextReplacer({ replace, keep = [] }: BrandTerms): (text: string) => string {
  if (Object.keys(replace).length === 0) return identity;
  const replacements = new Map(Object.entries(replace).filter(([word, name]) => word && name));
  const words = [...new Set([...replacements.keys(), ...keep])].filter((word) => word !== '');
  if (words.length === 0) return identity;
  const kept = new Set(keep);
  const longestFirst = words.toSorted((one, other) => other.length - one.length).map(literally);
  const pattern = new RegExp(longestFirst.join('|'), 'g');
  return (text) => text?.replace(pattern, (word) => (kept.has(word) ? word : (replacements.get(word) ?? word)));
}

export const isIdentityReplacer = (replacer: (text: string) => string): boolean => replacer === identity;
