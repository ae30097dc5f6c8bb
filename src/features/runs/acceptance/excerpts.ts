// Pieces of long results that a judge can read: something of every section, the first rows of every sheet.

import { clipMiddle, headOf } from '../../../base/texts/clip.ts';
import { ACCEPTANCE_TABLE_ROWS } from '../governance/limits.ts';

/** Room for what says how much was left out. */
const MARK_CHARS = 12;
const SMALLEST_SHARE = 40;
const SHEETS = 5;
const CELL_CHARS = 80;

/** Of a long text each section keeps its beginning; without sections, or with very many, the middle goes. */
export function excerpt(text: string, max: number): string {
  if (text.length <= max) return text;
  const sections = text.split(/^(?=[ \t]*#{1,6}[ \t]+\S)/m);
  const share = Math.floor(max / sections.length) - MARK_CHARS;
  if (sections.length < 2 || share < SMALLEST_SHARE) return clipMiddle(text, max);
  return sections
    .map((section) => {
      const kept = headOf(section, share);
      return kept === section ? section.trimEnd() : `${kept}…[此处省略 ${section.length - kept.length} 字]…`;
    })
    .join('\n');
}

/** Empty for what is no workbook. */
export async function tablePreview(path: string): Promise<string> {
  try {
    const { openSpreadsheetFile, readWorksheetData } = await import('../../../base/documents/worksheet.ts');
    const { SheetNames, Sheets } = await openSpreadsheetFile(path);
    const sheets = SheetNames.slice(0, SHEETS).map((name) => {
      const limits = { maxRows: ACCEPTANCE_TABLE_ROWS };
      const { rows, inspection } = readWorksheetData(Sheets[name] ?? {}, { raw: false, defval: '' }, limits);
      const lines = rows.map((row) =>
        row.map((cell) => headOf(String(cell).replaceAll(/\s+/g, ' '), CELL_CHARS)).join(' | '),
      );
      return [`[${name}] ${inspection.dataRows.length}`, ...lines].join('\n');
    });
    return sheets.join('\n');
  } catch {
    // A damaged workbook is shown by its name and size alone.
    return '';
  }
}

export function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const kilobytes = bytes / 1024;
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)} KB` : `${(kilobytes / 1024).toFixed(1)} MB`;
}

/** Material between marks, which it can't leave; nothing where there is none. */
export const section = (name: string, content: string): string =>
  content.trim() === '' ? '' : `<${name}>\n${content.replaceAll(`</${name}>`, `＜/${name}>`)}\n</${name}>`;
