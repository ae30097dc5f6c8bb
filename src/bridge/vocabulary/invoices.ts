// The invoice desk: the fields of an invoice line. Columns of a sheet are matched to them in this order.

import { optional, required } from './columns.ts';

export const IV_FIELDS = [
  required('buyerName'),
  optional('buyerTaxNo'),
  required('itemName'),
  required('amount'),
  optional('qty'),
  optional('price'),
  optional('taxRate'),
  optional('taxIncluded'),
  optional('spec'),
  optional('unit'),
  optional('kind'),
  optional('orderNo'),
  optional('remark'),
  optional('buyerAddress'),
  optional('buyerPhone'),
  optional('buyerBank'),
  optional('buyerBankAccount'),
  optional('email'),
  optional('mobile'),
] as const;
