/*
 * Runs `extractDocument` on small files that are built here, and compares the text, cells and
 * warnings that come back. Helpers make the bytes of workbooks and Word documents, and some tests
 * then change single parts of the zip to get what a writer would not produce. Tables of cases
 * cover the limits and the files that can't be read, where a sentence has to come back instead of
 * an error. No locale is set here, so the patterns match the Chinese wording of the messages and
 * have to change along with it.
 */
import assert from 'node:assert/strict';
import { truncateSync, writeFileSync } from 'node:fs';
import { test } from 'node:test';
import { CFB, utils, write } from '@e965/xlsx';
import AdmZip from 'adm-zip';
import iconv from 'iconv-lite';
import { fileWith, pdfWith, zipWith } from '../testing/documents.ts';
import { extractDocument } from './extract.ts';
import { locateQuote } from './quote.ts';

/**
 * The rows are copied because `aoa_to_sheet` wants arrays that may be changed. The sheet's name,
 * `Orders`, comes back in the place of every cell.
 */
const workbook = (rows: readonly (readonly unknown[])[]): Buffer =>
  write(utils.book_new(utils.aoa_to_sheet(rows.map((row) => [...row])), 'Orders'), {
    type: 'buffer',
    bookType: 'xlsx',
  });
/**
 * A zip with nothing but the main part: no styles, no relationships. Reading has to manage without
 * them.
 */
const word = (body: string) => zipWith({ 'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>` });
const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;

test('a PDF gives its pages, and finds where a passage stands', async () => {
  const path = fileWith(
    'a.pdf',
    pdfWith([['Payment is due within 30 days.', 'The landlord pays for repairs.'], ['2']]),
  );
  const document = await extractDocument(path);
  assert.equal(
    document.text,
    '[第 1 页]\nPayment is due within 30 days.\nThe landlord pays for repairs.\n\n[第 2 页]\n2',
  );
  // Page 2 holds one character, fewer than the 12 below which a page counts as scanned. Both pages
  // together hold 52 without spaces, more than the 40 below which the whole PDF would get a
  // warning.
  assert.deepEqual([document.scannedPages, document.totalPages, document.warning], [[2], 2, undefined]);
  const exact = locateQuote(document, 'the LANDLORD  pays');
  // Case and doubled spaces don't matter for an exact match. The box starts at 50 of a page 600
  // wide, as a share of the width.
  assert.deepEqual([exact.match, exact.page, exact.bbox?.[0]], ['exact', 1, 50 / 600]);
  assert.equal(locateQuote(document, 'so the landlord pays for it').match, 'fuzzy');
  assert.equal(locateQuote(document, 'tenant').match, 'none');
  // The first page alone has 51 characters, so the warning is about the cut and not about a scan.
  const cut = await extractDocument(path, 'a.pdf', { maxPdfPages: 1 });
  assert.deepEqual([cut.pages.length, cut.truncated, cut.warning], [1, true, '文档共 2 页，只抽取了前 1 页']);
});

test('a workbook gives each cell with its place, formulas without a result too', async () => {
  const zip = new AdmZip(workbook([['Item', 'Total'], [], ['Chair', 7]]));
  // Takes away the stored result and leaves a formula alone in the cell.
  const sheet = zip.readAsText('xl/worksheets/sheet1.xml').replace('<v>7</v>', '<f>A1*2</f>');
  zip.updateFile('xl/worksheets/sheet1.xml', Buffer.from(sheet));
  const document = await extractDocument(fileWith('a.xlsx', zip.toBuffer()));
  // In `B3==A1*2` the first sign separates the place from the value and the second begins the
  // formula.
  assert.equal(document.text, '## Orders\nOrders!A1=Item\tOrders!B1=Total\nOrders!A3=Chair\tOrders!B3==A1*2');
  // The empty row stays in the list. Without it the chair would move up to A2, and quotes would
  // point to the wrong cell.
  assert.deepEqual(document.sheets[0]?.rows[1], []);
  assert.deepEqual(locateQuote(document, 'chair').cell, 'Orders!A3');
});

test('long numbers and dates of a workbook can be read in one way only', async () => {
  const zip = new AdmZip(workbook([[202603310001, new Date(2026, 0, 5), new Date(2026, 0, 5, 8, 30)]]));
  const styles = zip.readAsText('xl/styles.xml');
  // 14 and 22 are built-in formats of workbooks, for a date and for a date with its time. The new
  // list has three styles: 0 is plain, 1 the date, 2 the date with time.
  const [date, time] = ['14', '22'].map((format) => `<xf numFmtId="${format}" applyNumberFormat="1"/>`);
  zip.updateFile(
    'xl/styles.xml',
    Buffer.from(
      styles.replace(/<cellXfs.*<\/cellXfs>/s, `<cellXfs count="3"><xf numFmtId="0"/>${date}${time}</cellXfs>`),
    ),
  );
  // Both dates were written with style 1, so the second one is moved to style 2 by hand.
  const sheet = zip.readAsText('xl/worksheets/sheet1.xml').replace(/(r="C1"[^>]*) s="1"/, '$1 s="2"');
  zip.updateFile('xl/worksheets/sheet1.xml', Buffer.from(sheet));
  const { sheets } = await extractDocument(fileWith('a.xlsx', zip.toBuffer()));
  // The long number has to keep all its twelve digits instead of being shortened to a power of
  // ten, and the dates come with the year first.
  assert.deepEqual(sheets[0]?.rows, [['202603310001', '2026-01-05', '2026-01-05 8:30']]);
});

const filled = (rows: number) => Array.from({ length: rows }, (_, index) => [index]);
const table = (rows: number) => filled(rows).join('\n');
// Each case is read with a limit of 3 rows. Empty rows in between count: the values in rows 1 and
// 7 make a sheet of seven rows, which is cut. The line break at the end of a CSV starts no further
// row, so three lines with one are still whole.
for (const [what, name, content, isWhole] of [
  ['as many rows as are read', 'a.xlsx', workbook(filled(3)), true],
  ['a row more', 'a.xlsx', workbook(filled(4)), false],
  ['a value far below', 'a.xlsx', workbook([[1], [], [], [], [], [], [2]]), false],
  ['as many lines', 'a.csv', `${table(3)}\n`, true],
  ['a line more', 'a.csv', table(4), false],
  ['a line behind an empty one', 'a.csv', `${table(3)}\n\n5`, false],
] as const) {
  test(`a table with ${what} is ${isWhole ? 'whole' : 'told to be cut'}: ${name}`, async () => {
    const { truncated } = await extractDocument(fileWith(name, content), name, { maxSheetRows: 3 });
    // A whole table has no `truncated` at all, not `false`.
    assert.equal(truncated, isWhole ? undefined : true);
  });
}

test('a Word document gives what is to be read, once', async () => {
  // The same text box twice, as Word writes it for newer and for older readers. It may come out
  // just once.
  const box = '<mc:Choice><w:t>Box</w:t></mc:Choice><mc:Fallback><w:t>Box</w:t></mc:Fallback>';
  // Text that was moved away or deleted, and the code of a field: none of it is seen in the
  // document, so none may show up.
  const hidden = '<w:moveFrom><w:t>away</w:t></w:moveFrom><w:delText>gone</w:delText><w:instrText>PAGE</w:instrText>';
  // `&amp;lt;` has to be decoded once, to `&lt;`. Decoding a second time would make it `<`, which
  // the document doesn't say.
  const body = `${paragraph('A &amp;lt; &quot;B&quot;')}<w:p><w:tab/><w:t>x</w:t><w:br/><w:t>y</w:t>${hidden}${box}</w:p>`;
  const { text, warning } = await extractDocument(fileWith('a.docx', word(body)));
  assert.equal(text, 'A &lt; "B"\n\tx\nyBox');
  assert.match(warning ?? '', /只能锚到文件级/);
});

test('cells of a Word table keep their columns, empty ones too', async () => {
  const row = (...cells: readonly string[]) =>
    `<w:tr>${cells.map((cell) => `<w:tc>${paragraph(cell)}</w:tc>`).join('')}</w:tr>`;
  const body = `${paragraph('Order')}<w:tbl>${row('Item', 'Count', 'Price')}${row('Chair', '', '120')}</w:tbl>${paragraph('End')}`;
  // Word on the web calls the part so.
  const bytes = zipWith({ 'word/document2.xml': `<w:document>${body}</w:document>` });
  // The empty cell leaves two tabs in a row, so that 120 stays in the third column, below its
  // price.
  assert.equal((await extractDocument(fileWith('a.docx', bytes))).text, 'Order\nItem\tCount\tPrice\nChair\t\t120\nEnd');
});

test('headings and points of a Word document keep their marks, whatever the styles are called', async () => {
  const styled = (text: string, properties: string) => `<w:p><w:pPr>${properties}</w:pPr><w:t>${text}</w:t></w:p>`;
  // The style's id is just "2"; that it is a heading of level 1 is told by its name in styles.xml.
  // The paragraph is numbered as well, and the heading's mark has to win over the point's.
  const heading = '<w:pStyle w:val="2"/><w:numPr><w:numId w:val="3"/></w:numPr>';
  // The style a paragraph had before a tracked change. It must not turn the paragraph into a
  // heading now.
  const former = '<w:pPrChange><w:pPr><w:pStyle w:val="2"/></w:pPr></w:pPrChange>';
  const body = [
    ...[styled('准备', heading), styled('', heading), styled('订场地', '<w:numPr><w:numId w:val="3"/></w:numPr>')],
    ...[styled('说明', former), `<w:tbl><w:tr><w:tc>${paragraph('a')}${styled('b', heading)}</w:tc></w:tr></w:tbl>`],
  ];
  const bytes = zipWith({
    'word/document.xml': `<w:document>${body.join('')}</w:document>`,
    'word/styles.xml': '<w:styles><w:style w:styleId="2"><w:name w:val="heading 1"/></w:style></w:styles>',
  });
  // The heading without text leaves an empty line, without a mark. Inside a cell marks are dropped
  // and paragraphs are joined by a space, so that a row stays on one line: `a b`.
  assert.equal((await extractDocument(fileWith('a.docx', bytes))).text, '# 准备\n\n- 订场地\n说明\na b');
});

test('slides give rows, tables and notes in the order in which they are shown', async () => {
  // Without `x` and `y` the shape has no place of its own, as when it takes it from the layout.
  const shape = (text: string, x?: number, y?: number) =>
    `<p:sp>${x === undefined ? '' : `<a:off x="${x}" y="${y}"/>`}<p:txBody><a:p><a:t>${text}</a:t></a:p></p:txBody></p:sp>`;
  const link = (id: string, target: string, type = 'slide') =>
    `<Relationship Id="${id}" Type="x/${type}" Target="${target}"/>`;
  const cells = ['Name', 'a|b'].map((text) => `<a:tc><a:t>${text}</a:t></a:tc>`).join('');
  // The list of slides names r2 first, so slide2.xml is page 1: neither the files' names nor the
  // order of the relationships decides. One target is relative and the other starts at the root of
  // the zip; both have to be found.
  const bytes = zipWith({
    'ppt/presentation.xml': '<p:sldIdLst><p:sldId id="1" r:id="r2"/><p:sldId id="2" r:id="r1"/></p:sldIdLst>',
    'ppt/_rels/presentation.xml.rels': link('r1', 'slides/slide1.xml') + link('r2', '/ppt/slides/slide2.xml'),
    'ppt/slides/slide1.xml': `<a:tbl><a:tr>${cells}</a:tr><a:tr>${cells}</a:tr></a:tbl>`,
    'ppt/slides/slide2.xml': [
      ...[shape('80', 4e6, 3e6), shape('Cost', 1e6, 3e6), shape('Revenue', 1e6, 2e6), shape('120', 4e6, 2.1e6)],
      ...[shape('Results'), shape('in 2026')],
    ].join(''),
    'ppt/slides/_rels/slide2.xml.rels': link('r1', '../notesSlides/notesSlide1.xml', 'notesSlide'),
    'ppt/notesSlides/notesSlide1.xml': shape('Smile'),
  });
  const { text } = await extractDocument(fileWith('a.pptx', bytes));
  // Shapes without a place come first, in the order of the file. The others form rows by height,
  // where 2,000,000 and 2,100,000 count as the same row, and go from left to right within it. A
  // bar inside a cell is escaped, or it would begin another column.
  assert.equal(
    text,
    `[第 1 页]
Results
in 2026
| Revenue | 120 |
| --- | --- |
| Cost | 80 |

备注: Smile

[第 2 页]
| Name | a\\|b |
| --- | --- |
| Name | a\\|b |`,
  );
});

test('a mail that Outlook saved gives the same as any other', async () => {
  const container = CFB.utils.cfb_new();
  // The part's name ends with the property's number and its type, and 001F means text in UTF-16.
  // Attachments have a folder of their own.
  const add = (property: string, text: string, folder = '') =>
    CFB.utils.cfb_add(container, `/${folder}__substg1.0_${property}001F`, Buffer.from(text, 'utf16le'));
  add('0037', '报价');
  add('0C1A', 'Ann');
  add('5D01', 'ann@example.com');
  add('1000', 'See below');
  add('3707', '报价单.xlsx', '__attach_version1.0_#00000000/');
  // 32 bytes of head and one entry of 16: the property at 32, its value at 40. The time counts
  // steps of 100 nanoseconds since 1601, so milliseconds are multiplied by 10,000.
  const properties = Buffer.alloc(48);
  properties.writeUInt32LE(0x00390040, 32);
  properties.writeBigUInt64LE(BigInt(Date.UTC(2026, 0, 5, 8, 30) - Date.UTC(1601)) * 10_000n, 40);
  CFB.utils.cfb_add(container, '/__properties_version1.0', properties);
  const { email, text } = await extractDocument(
    fileWith('a.msg', Buffer.from(CFB.write(container, { type: 'buffer' }) as Buffer)),
  );
  assert.deepEqual(email?.attachmentNames, ['报价单.xlsx']);
  assert.match(
    text,
    /^发件人: Ann <ann@example.com>\n[\s\S]*日期: Mon, 05 Jan 2026 08:30:00 GMT\n主题: 报价\n[\s\S]*See below$/,
  );
});

const oldOffice = Buffer.from('d0cf11e0a1b11ae1', 'hex');
/**
 * The beginning of an old container, and further on the name of the part that holds an encrypted
 * document. `isEncryptedOffice` looks for just these two.
 */
const encrypted = Buffer.concat([oldOffice, Buffer.alloc(600), Buffer.from('EncryptedPackage', 'utf16le')]);
const hugeSlide = zipWith({
  'ppt/presentation.xml': '<p:sldId r:id="r1"/>',
  'ppt/_rels/presentation.xml.rels': '<Relationship Id="r1" Type="x/slide" Target="slides/slide1.xml"/>',
  'ppt/slides/slide1.xml': ' '.repeat(33 * 2 ** 20),
});
/**
 * Looks random but is the same in each run, starting with 0, 8, 30, so a failure can be repeated.
 */
const noise = Buffer.from(Array.from({ length: 5000 }, (_, index) => (index * index * 7 + index) % 251));
// An empty file of an unknown kind is told that its kind isn't supported, not that it is empty.
// The old slides need at least one byte, since an empty .ppt gets the sentence about empty files.
// 33 MB of spaces pack into a tiny zip, so the size of the file alone gives no warning of them.
for (const [what, name, content, sentence] of [
  ['an empty file', 'a.pdf', '', /空文件/],
  ['a file of another kind', 'a.zip', '', /暂不支持/],
  ['old slides', 'a.ppt', 'x', /旧版 .ppt/],
  ['an old Word document', 'a.doc', oldOffice, /旧版 .doc/],
  ['a Word document with a password', 'a.docx', encrypted, /密码/],
  ['a workbook with a password', 'a.xlsx', encrypted, /密码/],
  ['a renamed text', 'a.docx', 'Hello', /扩展名可能被改过/],
  ['a document without a text', 'a.docx', word(''), /没有正文/],
  ['a document that unpacks to much more', 'a.docx', word(' '.repeat(33 * 2 ** 20)), /超过 32MB/],
  ['a slide that unpacks to much more', 'a.pptx', hugeSlide, /只抽取了前 0 页/],
  ['a scan', 'a.pdf', pdfWith([[], []]), /很可能是扫描件/],
  ['half a PDF', 'a.pdf', pdfWith([['x']]).slice(0, 99), /可能损坏/],
  ...['a.txt', 'a.xlsx', 'a.eml', 'a.pptx'].map((name) => ['noise', name, noise, /可能损坏/] as const),
] as const) {
  test(`${what} gives no text but a sentence: ${name}`, async () => {
    const { text, warning } = await extractDocument(fileWith(name, content));
    // A scan still gets the lines that name its pages, so these are taken out before the text is
    // compared with nothing.
    assert.equal(text.replace(/\[第 \d 页\]|\s/g, ''), '');
    assert.match(warning ?? '', sentence);
  });
}

for (const [what, size, sentence] of [
  ['is larger than it says', 10, /可能损坏/],
  ['would fill the memory', 2 ** 30, /超过 400MB/],
] as const) {
  test(`a part of a workbook that ${what} is not unpacked`, async () => {
    const bytes = workbook([['x'.repeat(1000)]]);
    // Looks in the zip's directory, behind its first entry mark, because the name also stands
    // before the part itself. In an entry the name begins at byte 46 and the unpacked size at byte
    // 24, hence the 22 bytes back below.
    const place = bytes.indexOf('xl/worksheets/sheet1.xml', bytes.indexOf('PK\x01\x02'));
    bytes.writeUInt32LE(size, place - 22);
    assert.match((await extractDocument(fileWith('a.xlsx', bytes))).warning ?? '', sentence);
  });
}

for (const [name, sentence] of [
  ['a.pdf', /超过 50MB/],
  ['a.log', /已截取前部分内容/],
] as const) {
  test(`a file that is too large says what was read: ${name}`, async () => {
    const path = fileWith(name, 'Begin');
    // Makes the file longer with zeros, up to 51 MB. The PDF is refused by its size before it is
    // read, while the limit of 50 MB doesn't hold for plain text, which is read in part.
    truncateSync(path, 51 * 2 ** 20);
    const { truncated, text, warning } = await extractDocument(path);
    assert.ok(truncated && text.length <= 4_000_000);
    assert.match(warning ?? '', sentence);
  });
}

test('a small workbook that repeats a long text is cut, and says so', async () => {
  const sheet = utils.aoa_to_sheet(Array.from({ length: 50 }, () => Array(50).fill('x'.repeat(10_000))));
  // `bookSST` stores the repeated text once and lets 2,500 cells point to it. The file stays
  // small, though its cells would give 25,000,000 characters.
  const bytes: Buffer = write(utils.book_new(sheet), { type: 'buffer', bookType: 'xlsx', bookSST: true });
  const { text, warning } = await extractDocument(fileWith('a.xlsx', bytes));
  assert.ok(text.length > 1_000_000 && text.length < 21_000_000);
  assert.match(warning ?? '', /只抽取了前一部分/);
});

test('old encodings, chats and broken JSON are read for what they are', async () => {
  const path = fileWith('a.txt', Buffer.from('bacfcdac', 'hex'));
  assert.equal((await extractDocument(path)).text, '合同');
  // The same file is written anew, now as a chat. The line before the first message belongs to
  // nobody and is left out.
  writeFileSync(path, 'Export\n[9:00] Ann: Hi\n[9:01] Bob: Hello');
  assert.equal((await extractDocument(path)).text, '[9:00] Ann: Hi\n[9:01] Bob: Hello');
  const table = await extractDocument(fileWith('a.csv', iconv.encode('名前,テスト', 'shift_jis')));
  assert.deepEqual(table.sheets[0]?.rows, [['名前', 'テスト']]);
  const page = iconv.encode('<meta charset="windows-1251"><p>Договор</p>', 'windows-1251');
  assert.equal((await extractDocument(fileWith('a.html', page))).text, 'Договор');
  // The page says UTF-8, but its bytes are not. The bytes have to win over what the page says
  // about itself.
  const wrong = iconv.encode('<meta charset="utf-8"><p>合同</p>', 'gb18030');
  assert.equal((await extractDocument(fileWith('a.html', wrong))).text, '合同');
  const broken = await extractDocument(fileWith('a.json', '{"a": '));
  // Broken JSON keeps its text as it is. Just the start of the warning is compared.
  assert.deepEqual([broken.text, broken.warning?.slice(0, 13)], ['{"a": ', '这个 JSON 格式不合法']);
});
