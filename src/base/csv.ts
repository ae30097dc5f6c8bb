// Tables for spreadsheet programs. What people or agents wrote never becomes a formula, and the mark at the beginning keeps
// letters beyond ASCII readable there.

const BYTE_ORDER_MARK = '\ufeff';
const STARTS_FORMULA = /^[=+\-@\t\r]/;
const PLAIN_NUMBER = /^[+-]?\d+(?:\.\d+)?$/;

export const csvText = (rows: readonly (readonly (string | number)[])[]): string =>
  BYTE_ORDER_MARK + rows.map((row) => `${row.map(cell).join()}\r\n`).join('');

function cell(value: string | number): string {
  const given = String(value);
  const harmless = STARTS_FORMULA.test(given) && !PLAIN_NUMBER.test(given) ? `'${given}` : given;
  return /[",\r\n]/.test(harmless) ? `"${harmless.replaceAll('"', '""')}"` : harmless;
}
