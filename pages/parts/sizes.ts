// Sizes of files, as people read them.

import { getLocale } from '../../src/base/texts/translate.ts';

/**
 * Scales by thousands and lets the locale write number and unit; kilobytes are rounded up, so a
 * single byte already shows as 1.
 */
export function sizeOf(bytes: number): string {
  const [value, unit] =
    bytes < 1e6
      ? [Math.ceil(bytes / 1e3), 'kilobyte']
      : bytes < 1e9
        ? [bytes / 1e6, 'megabyte']
        : [bytes / 1e9, 'gigabyte'];
  return value.toLocaleString(getLocale(), { style: 'unit', unit, unitDisplay: 'short', maximumFractionDigits: 1 });
}
