// Picks the form of a translation that fits a count. Forms stand side by side, separated by "|"; a "|" that people
// shall see is written {'|'}.

export type TextValues = Readonly<Record<string, string | number | null | undefined>>;

/** A "|" with the blanks around it, unless it stands in {'|'}. */
const BETWEEN_FORMS = /\s*\|(?!(?<=\{'\|)'\})\s*/;

export function pickPluralForm(translation: string, locale: string, values: TextValues = {}): string {
  if (!translation.includes('|')) return translation;
  const forms = translation.split(BETWEEN_FORMS);
  const count = [values.count, values.n].find((value) => typeof value === 'number') ?? -1;
  const rule = locale === 'ar' ? arabicPluralRule : defaultPluralRule;
  return forms[rule(count, forms.length)] ?? forms[0] ?? '';
}

/** Arabic tells none, one, two, a few (3 to 10), many (11 to 99) and the rest apart. */
export function arabicPluralRule(count: number, forms: number): number {
  return Math.max(0, Math.min(arabicForm(Math.abs(count)), forms - 1));
}

function arabicForm(n: number): number {
  if (n === 0 || n === 1 || n === 2) return n;
  const rest = n % 100;
  if (rest >= 3 && rest <= 10) return 3;
  return rest >= 11 && rest <= 99 ? 4 : 5;
}

/** Two forms: one, other. Three forms: none, one, more. */
function defaultPluralRule(count: number, forms: number): number {
  const isOne = Math.abs(count) === 1;
  if (forms <= 2) return isOne ? 0 : 1;
  return count === 0 ? 0 : isOne ? 1 : 2;
}

/** The count behind a text's only placeholder, for callers that name none. */
export function implicitPluralCount(key: string, values?: TextValues): number | undefined {
  if (!values || typeof values.n === 'number' || typeof values.count === 'number') return undefined;
  const placeholders = key.match(/\{\w+\}/g) ?? [];
  const name = placeholders[0]?.slice(1, -1) ?? '';
  const isOnly = placeholders.every((placeholder) => placeholder === placeholders[0]);
  if (!isOnly || !Object.hasOwn(values, name)) return undefined;
  const value = values[name];
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined;
  return typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : undefined;
}
