// Whether a query only reads. Quotes and comments are read as the database reads them, so that nothing hides in there. A
// safety net for clear refusals: whoever runs the query lets the database itself refuse every change.

export const SQL_DIALECTS = ['sqlite', 'postgresql', 'mysql', 'oracle'] as const;
export type SqlDialect = (typeof SQL_DIALECTS)[number];

/** What is text, a quoted name or a comment; all else is the query itself. What isn't closed goes on to the end. */
const hidden: Readonly<Record<SqlDialect, RegExp>> = {
  sqlite: /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^']|'')*'|"(?:[^"]|"")*"|`[^`]*`|\[[^\]]*\]/g,
  postgresql:
    /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|(?<![\w$])\$((?:[a-z_]\w*)?)\$[\s\S]*?(?:\$\1\$|$)|(?<!\w)e'(?:[^'\\]|\\[\s\S]?|'')*(?:'|$)|'(?:[^']|'')*'|"(?:[^"]|"")*"/gi,
  mysql:
    /--(?=[ \t\r\n]|$)[^\n]*|#[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'(?:[^'\\]|\\[\s\S]?|'')*(?:'|$)|"(?:[^"\\]|\\[\s\S]?|"")*(?:"|$)|`[^`]*`/g,
  oracle:
    /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|(?<!\w)n?q'(?:\[[\s\S]*?(?:\]'|$)|\{[\s\S]*?(?:\}'|$)|<[\s\S]*?(?:>'|$)|\([\s\S]*?(?:\)'|$)|([^\s[{<(])[\s\S]*?(?:\1'|$))|'(?:[^']|'')*'|"[^"]*"/giu,
};
/** MySQL and MariaDB run what stands in these; PostgreSQL lets comments hold others. */
const TRICKY_COMMENT = /^\/\*(?:M?!|[\s\S]*\/\*)/;

/** Comments may stand before the first word, a line each. */
const READS = /^\s*(?:--[^\n]*(?:\n\s*|$))*(?:select|with|show|describe|explain)\b/i;
/** Before a bracket some of them are functions, such as REPLACE(name, 'a', 'b'). */
const WRITES = /\b(?:insert|update|delete|merge|drop|alter|create|truncate|replace|grant|revoke|into)\b(?!\s*\()/i;
const SECOND_STATEMENT = /;\s*[^\s;]/;
/** What acts where no transaction holds it, or runs a text. In PostgreSQL also names written in codes. */
const acts: Readonly<Partial<Record<SqlDialect, RegExp>>> = {
  postgresql:
    /\bu&"|\b(?:dblink|lo_export|lo_import|query_to_xml|set_config)|\bpg_(?:backup|cancel|create|drop|file_|log|promote|reload|replication_(?:origin|slot_)|rotate|start|stat_reset|stop|switch|terminate|wal_replay)/i,
  oracle: /\b(?:dbms_(?!lob|random)|utl_(?!raw|i18n)|owa_|htp\b|httpuritype)/i,
};
/** No query needs them, and databases disagree on whether they are blanks. */
const CONTROL_CHARACTER = /[^\P{Cc}\t\n\r]/u;

export function isReadOnlySql(query: string, dialect: SqlDialect): boolean {
  let isTricky = CONTROL_CHARACTER.test(query) || acts[dialect]?.test(query) === true;
  const visible = query.replace(hidden[dialect], (piece) => {
    isTricky ||= TRICKY_COMMENT.test(piece);
    return ' _ ';
  });
  // A comment is no second statement.
  const withoutEnd = visible.replace(/;[\s_;]*$/, '');
  return READS.test(query) && !isTricky && !WRITES.test(withoutEnd) && !SECOND_STATEMENT.test(withoutEnd);
}
