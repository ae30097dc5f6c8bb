// Puts values into SQL so that they stay values: whatever they say, the query asks what its author wrote.

import { CodedError } from './codedError.ts';
import { t } from './texts/translate.ts';

/** A name that may stand in a query without quotes. */
export const isSqlName = (text: string): boolean => /^[A-Za-z_]\w*$/.test(text);

/**
 * A number as it is, anything else in quotes. Nothing when no quotes are safe in every database: some take a backslash as
 * the end of their protection.
 */
export function sqlLiteral(value: unknown): string | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : undefined;
  const inQuotes = withinQuotes(String(value));
  return inQuotes === undefined ? undefined : `'${inQuotes}'`;
}

const withinQuotes = (text: string) => (/[\\\0]/.test(text) ? undefined : text.replaceAll("'", "''"));

const isNumber = (text: string) => /^-?\d+(\.\d+)?$/.test(text);
const bare = (text: string) => (isNumber(text) || text.split('.').every(isSqlName) ? text : undefined);

/** Comments, quoted names, then what matters: quoted texts and placeholders. */
const pieces = /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|"[^"]*"|`[^`]*`|'(?:[^']|'')*'|\$\{\w+\}/g;
const placeholder = /\$\{(\w+)\}/g;
/**
 * Databases disagree about where quotes end behind a backslash, `#`, `$tag$`, comments in comments, and apostrophes in
 * `--comments` or `[names]`.
 */
const unclearQuotes = /[\\#]|\$\w*\$|\/\*(?:(?!\*\/)[\s\S])*\/\*|--(?!\s)[^\n]*'|\[[^\]']*'/;

/**
 * Fills each `${name}` of a query: in single quotes with any text, elsewhere only with a number or a plain name, dots
 * included. `lookUp` gives nothing for an unknown name, whose placeholder then stays. Throws for any other value.
 */
export function fillSql(query: string, lookUp: (name: string) => string | undefined): string {
  const isUnclear = unclearQuotes.test(query);
  return query.replace(pieces, (piece) => {
    const fit = piece.startsWith("'") && !isUnclear ? withinQuotes : bare;
    return piece.replace(placeholder, (written, name: string) => {
      const value = lookUp(name);
      if (value === undefined) return written;
      const filled = fit(value);
      if (filled !== undefined) return filled;
      throw new CodedError(
        'UNSAFE_SQL_VALUE',
        t('变量“{name}”的内容会改变查询语句，没有执行。文字要放在单引号里，并且不含反斜杠；其他位置只能是数字或名称', {
          name,
        }),
      );
    });
  });
}
