// What the account service client does differently for a white-label brand. In the product's own edition: nothing.

import { getBrand, getRestrictedBrand } from './current.ts';

const ACCOUNT_KEYS_PATH = '/api/tokens';

/** Headers that name the brand in requests to the vendor's services. */
export function brandRequestHeaders(): Record<string, string> {
  const brand = getBrand();
  return brand ? { 'X-Quorvane-Brand': brand.brandHeader } : {};
}

/** Which billing paths the brand may ask for: its own channel's and those of account keys. Absent means all. */
export function brandTokenWebPathAllowed(): ((path: string) => boolean) | undefined {
  const brand = getRestrictedBrand();
  if (!brand) return undefined;
  const allowed = [ACCOUNT_KEYS_PATH, brand.channel.apiPrefix].filter((path) => path !== '');
  return (path) => {
    const asked = URL.parse(path, 'http://billing')?.pathname ?? ''; // resolves "..", drops the query
    return allowed.some((one) => asked === one || asked.startsWith(`${one}/`));
  };
}

/** The brand under which the enterprise contact form is offered. */
export function brandEnterpriseLead(): string | undefined {
  const brand = getBrand();
  return brand?.features.enterpriseLead ? brand.id : undefined;
}
