// Counts the tables that somebody has pasted into a text: Markdown, or lines of a spreadsheet.

const SEPARATOR_ROW = /^\s*\|\s*:?-{2,}/;
const MIN_COMMA_FIELDS = 3;

/** Lines of one kind, one after the other, may be a table. */
function kindOf(line: string): string | undefined {
  const row = line.trim();
  if (row.startsWith('|') && row.endsWith('|') && row.split('|').length > 3) return 'markdown';
  if (line.includes('\t')) return `tabs ${line.split('\t').length}`;
  const fields = line.split(',').length;
  return fields >= MIN_COMMA_FIELDS ? `commas ${fields}` : undefined;
}

function isTable(kind: string, rows: readonly string[]): boolean {
  if (kind === 'markdown') return rows.length >= 3 && rows.some((row) => SEPARATOR_ROW.test(row));
  return rows.length >= (kind.startsWith('tabs') ? 2 : 3) && rows.filter((row) => /\d/.test(row)).length >= 2;
}

export function countPastedTables(text: string): number {
  const lines = text.split(/\r?\n/);
  let tables = 0;
  for (let start = 0, end = 0; start < lines.length; start = end) {
    const kind = kindOf(lines[start] ?? '');
    end = start + 1;
    if (kind === undefined) continue;
    while (end < lines.length && kindOf(lines[end] ?? '') === kind) end++;
    if (isTable(kind, lines.slice(start, end))) tables++;
  }
  return tables;
}
