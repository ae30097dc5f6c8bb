/*
 * Checks the reading of sheets on two levels. Sheets built in memory go straight to
 * readWorksheetData; files are written to temporary folders, opened by openSpreadsheetFile through
 * its worker thread, and mostly read by the same function afterwards. Refusals are tested along
 * the way: ranges that are too wide, broken archives, files that are too large and paths that are
 * no files. The cleaning of sheet names comes last and needs no workbook.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { utils, type WorkSheet, write } from '@e965/xlsx';
import AdmZip from 'adm-zip';
import { openSpreadsheetFile, readWorksheetData, safeSheetName } from './worksheet.ts';

const fileOf = (name: string, content: Uint8Array | string) => {
  const path = join(mkdtempSync(join(tmpdir(), 'sheet-')), name);
  writeFileSync(path, content);
  return path;
};
/**
 * B7 has a type but no value, so row 7 doesn't count as data. Only '!ref' makes reading start at
 * A; the values alone would start it at C.
 */
const sparse: WorkSheet = { '!ref': 'A1:C9', C5: { t: 'n', v: 5 }, C9: { t: 's', v: 'nine' }, B7: { t: 'z' } };

test('only rows with data are read, from the first declared column on', () => {
  const { rows, rowNumbers, complete } = readWorksheetData(sparse);
  assert.deepEqual(rows, [
    [null, null, 5],
    [null, null, 'nine'],
  ]);
  assert.deepEqual(rowNumbers, [5, 9]);
  assert.ok(complete);
});

test('rows can keep their places', () => {
  // With places kept, maxRows limits positions, not rows with data: min(9, 6) gives six rows. C9
  // lies beyond them, so the result isn't complete.
  const { rows, rowNumbers, complete } = readWorksheetData(
    sparse,
    { defval: '' },
    { preserveRowNumbers: true, maxRows: 6 },
  );
  assert.deepEqual(rows, [[], [], [], [], ['', '', 5], []]);
  assert.deepEqual(rowNumbers, [1, 2, 3, 4, 5, 6]);
  assert.ok(!complete);
});

test('a sheet whose only two cells lie far apart fails instead of filling the memory', () => {
  // Packed, this is 2 rows of 16,384 columns, 32,768 cells and well below the limit of 2,000,000.
  // With places kept it would be 1,048,576 rows, over 17 billion cells, and the check comes before
  // the rows are made.
  const sheet: WorkSheet = { A1: { t: 'n', v: 1 }, XFD1048576: { t: 'n', v: 2 } };
  assert.equal(readWorksheetData(sheet).rows.length, 2);
  assert.throws(() => readWorksheetData(sheet, {}, { preserveRowNumbers: true }), /未截断数据/);
  assert.throws(() => readWorksheetData(sheet, {}, { maxRows: 0 }));
});

for (const [bookType, dense] of [
  ['xlsx', false],
  ['xlsx', true],
  ['xls', false],
] as const) {
  test(`${dense ? 'dense' : 'sparse'} ${bookType} workbooks give dates of their own day`, async () => {
    // Both dates are midnight in local time, so a shift by the time zone would show. The file's
    // name has no extension to tell its kind.
    const book = utils.book_new(
      utils.aoa_to_sheet([
        ['day', 'sum'],
        [new Date(2026, 0, 31), 12.5],
      ]),
      'Sums',
    );
    const path = fileOf('book', write(book, { type: 'buffer', bookType }));
    // Dense sheets keep their cells in '!data', the others under addresses such as A1; both must
    // read alike.
    const { SheetNames, Sheets } = await openSpreadsheetFile(path, { cellDates: true, dense });
    assert.deepEqual(SheetNames, ['Sums']);
    const [, second] = readWorksheetData(Sheets.Sums as WorkSheet).rows;
    assert.deepEqual(second, [new Date(2026, 0, 31), 12.5]);
  });
}

test('tables of text keep their zeros and their Chinese, whatever the encoding', async () => {
  // These bytes are 中文,007 and a line feed in GBK. Read as a number, the second field would come
  // out as 7.
  const gbk = Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x2c, 0x30, 0x30, 0x37, 0x0a]);
  const { SheetNames, Sheets } = await openSpreadsheetFile(fileOf('table.csv', gbk));
  assert.deepEqual(readWorksheetData(Sheets[SheetNames[0] ?? ''] as WorkSheet).rows, [['中文', '007']]);
});

test('errors and formulas without a stored value are no empty cells', async () => {
  // Only the XML of the sheet is replaced below, so the rest of the package stays a valid
  // workbook.
  const zip = new AdmZip(
    write(utils.book_new(utils.aoa_to_sheet([[1]]), 'Sums'), { type: 'buffer', bookType: 'xlsx' }),
  );
  const cells = '<c r="A1"><v>5</v></c><c r="B1"><f>SUM(A1)</f></c><c r="C1" t="e"><v>#REF!</v></c>';
  // A2 has a formula without a value and B2 has neither, so only B2 counts as empty. The second
  // row is filled up to column C, the last one with data.
  const rows = `<row r="1">${cells}</row><row r="2"><c r="A2"><f>B1*2</f></c><c r="B2"/></row>`;
  zip.updateFile('xl/worksheets/sheet1.xml', Buffer.from(`<worksheet><sheetData>${rows}</sheetData></worksheet>`));
  const { Sheets } = await openSpreadsheetFile(fileOf('sums.xlsx', zip.toBuffer()));
  assert.deepEqual(readWorksheetData(Sheets.Sums as WorkSheet).rows, [
    [5, '=SUM(A1)', '#REF!'],
    ['=B1*2', null, null],
  ]);
});

// TABLE is also how a DIF file begins, and <id> looks like markup. In the second table the quoted
// semicolon and comma must not split the field. The sep= line names the separator and gives no
// row.
for (const [text, rows] of [
  [
    'TABLE,Name\n1,A\n',
    [
      ['TABLE', 'Name'],
      ['1', 'A'],
    ],
  ],
  [
    '<id>;"a;b,c"\n007;x\n',
    [
      ['<id>', 'a;b,c'],
      ['007', 'x'],
    ],
  ],
  ['sep=|\na|b\n', [['a', 'b']]],
] as const) {
  test(`a table is a table, whatever it begins with: ${JSON.stringify(text)}`, async () => {
    const { SheetNames, Sheets } = await openSpreadsheetFile(fileOf('table.csv', text));
    assert.deepEqual(readWorksheetData(Sheets[SheetNames[0] ?? ''] as WorkSheet).rows, rows);
  });
}

test('what is no workbook fails instead of hanging', async () => {
  // The bytes begin like a ZIP entry and break off. Any error will do, but it has to come back
  // from the worker's thread.
  await assert.rejects(openSpreadsheetFile(fileOf('broken.xlsx', Buffer.from('PK\x03\x04\0\0\0'))));
});

test('a workbook that is too large is refused unread', async () => {
  const path = fileOf('large.xlsx', '');
  // This sets the size without writing content. The check before opening asks only for the size,
  // so 129 MB fail before a worker starts.
  truncateSync(path, 129 * 1024 * 1024);
  await assert.rejects(openSpreadsheetFile(path), /128 MB/);
  await assert.rejects(openSpreadsheetFile(join(path, '..')), /普通文件/);
});

// Forbidden characters become spaces, which are then merged and trimmed. 40 characters are cut to
// 31, and where nothing remains the fallback is used.
for (const [wished, name] of [
  ['2026/01 [draft]', '2026 01 draft'],
  ["'quoted'", 'quoted'],
  ['长'.repeat(40), '长'.repeat(31)],
  ['???', 'Sheet1'],
] as const) {
  test(`a sheet wished as ${wished} is called ${name}`, () => {
    assert.equal(safeSheetName(wished, 'Sheet1'), name);
  });
}
