// Whether a query only reads. Quotes and comments are read as the database reads them, so that nothing hides in there. A
// safety net for clear refusals: whoever runs the query lets the database itself refuse every change.

export const SQL_DIALECTS = ['sqlite', 'postgresql', 'mysql'] as const;
export type SqlDialect = (typeof SQL_DIALECTS)[number];

/** What is text, a quoted name or a comment; all else is the query itself. */
const hidden: Readonly<Record<SqlDialect, RegExp>> = {
  sqlite: /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^']|'')*'|"(?:[^"]|"")*"|`[^`]*`|\[[^\]]*\]/g,
  postgresql:
    /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|(?<![\w$])\$((?:[a-z_]\w*)?)\$[\s\S]*?\$\1\$|(?<!\w)e'(?:[^'\\]|\\[\s\S]|'')*'|'(?:[^']|'')*'|"(?:[^"]|"")*"/gi,
  mysql: /--(?=\s|$)[^\n]*|#[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^'\\]|\\[\s\S]|'')*'|"(?:[^"\\]|\\[\s\S]|"")*"|`[^`]*`/g,
};
/** MySQL and MariaDB run what stands in these; PostgreSQL lets comments hold others. */
const TRICKY_COMMENT = /^\/\*(?:M?!|[\s\S]*\/\*)/;

/** Comments may stand before the first word, a line each. */
const READS = /^\s*(?:--[^\n]*(?:\n\s*|$))*(?:select|with|show|describe|explain)\b/i;
/** Before a bracket some of them are functions, such as REPLACE(name, 'a', 'b'). */
const WRITES = /\b(?:insert|update|delete|merge|drop|alter|create|truncate|replace|grant|revoke|into)\b(?!\s*\()/i;
const SECOND_STATEMENT = /;\s*[^\s;]/;

export function isReadOnlySql(query: string, dialect: SqlDialect): boolean {
  let isTricky = false;
  const visible = query.replace(hidden[dialect], (piece) => {
    isTricky ||= TRICKY_COMMENT.test(piece);
    return ' _ ';
  });
  // A comment is no second statement.
  const withoutEnd = visible.replace(/;[\s_;]*$/, '');
  return READS.test(query) && !isTricky && !WRITES.test(withoutEnd) && !SECOND_STATEMENT.test(withoutEnd);
}
