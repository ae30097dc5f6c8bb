/*
 * Feeds hand-built bytes and strings to the readers of plain text, mails, web pages, JSON and
 * exported chats, and compares what they give with literal results or patterns. One mail goes on
 * from parseEml to emailToText, so its printed form is checked on the same data. The last test
 * sends huge repetitive input through three of the parsers and limits their total time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import iconv from 'iconv-lite';
import { workedTime } from '../../testing/workedTime.ts';
import { parseChatExport } from './chatLog.ts';
import { emailToText, parseEml } from './email.ts';
import { flattenJson } from './flatJson.ts';
import { htmlToText } from './html.ts';
import { decodeTextBytes } from './languageDecoding.ts';

// The language is a hint that need not fit: the Shift_JIS bytes must come out as Japanese although
// zh-CN is given. The UTF-16 row begins with a byte order mark, which the result must not keep.
for (const [encoding, language, text] of [
  ['utf-8', 'zh-CN', 'naïve 合同'],
  ['utf16-le', '', '\ufeff合同'],
  ['shift_jis', 'zh-CN', 'これはテストです'],
  ['euc-kr', 'en', '안녕하세요 여러분'],
  ['big5', 'zh-TW', '契約書與附件'],
  ['gb18030', '', '合同与附件'],
  ['windows-1256', 'ar-SA', 'عقد الإيجار'],
  ['windows-1251', 'ru', 'Договор аренды'],
  ['windows-1252', 'en-US', 'café £5'],
  ['windows-1252', 'en-US', 'Königstraße 5'],
] as const) {
  test(`reads ${encoding} without being told`, () => {
    assert.equal(decodeTextBytes(iconv.encode(text, encoding), [language]), text.replace('\ufeff', ''));
  });
}

/**
 * In latin1 each character up to U+00FF becomes one byte, so a string can carry raw bytes, such as
 * the unencoded UTF-8 name in the To line below.
 */
const mail = (...lines: readonly string[]) => Buffer.from(lines.join('\r\n'), 'latin1');

// The boundary has characters that are special in regular expressions. The second character of the
// subject has one byte in the first encoded word and two in the next, so bytes must be joined
// before decoding. The plain part wins over the HTML one, and the nameless attachment isn't
// listed.
test('a mail gives its people, its plain text and the names of what is attached', () => {
  const parsed = parseEml(
    mail(
      'From: =?gb2312?B?1cXI/Q==?= <zhang@example.com>',
      `To: ${Buffer.from('李四').toString('latin1')} <li@example.com>`,
      // One character is cut in two.
      'Subject: =?utf-8?B?5ZCI5Q==?= =?utf-8?B?kIw=?=',
      'Content-Type: multipart/mixed;',
      ' boundary="a+(b"',
      '',
      'For old programs.',
      '--a+(b',
      'Content-Type: multipart/alternative; boundary=inner',
      '',
      '--inner',
      'Content-Type: text/plain; charset=utf-8',
      'Content-Transfer-Encoding: quoted-printable',
      '',
      'Caf=C3=A9 at 9=',
      ' o=clock',
      '--inner',
      'Content-Type: text/html',
      '',
      '<p>Not this</p>',
      '--inner--',
      '--a+(b',
      "Content-Disposition: attachment; filename*0*=UTF-8''%E5%90%88; filename*1*=%E5%90%8C.pdf",
      '',
      'JVBERi0=',
      '--a+(b',
      'Content-Disposition: attachment',
      '',
      'nameless',
      '--a+(b--',
    ),
  );
  const { from, to, subject, body, attachmentNames } = parsed;
  assert.deepEqual(
    { from, to, subject, body, attachmentNames },
    {
      from: '张三 <zhang@example.com>',
      to: '李四 <li@example.com>',
      subject: '合同',
      body: 'Café at 9 o=clock',
      attachmentNames: ['合同.pdf'],
    },
  );
  assert.match(emailToText(parsed), /^发件人: 张三 .*\n收件人: .*\n日期: \n主题: 合同\n附件: 合同.pdf\n\nCafé/);
});

test('a mail that is only HTML gives the text of it', () => {
  const parts = ['Content-Type: multipart/alternative; boundary=x', '', '--x', 'Content-Type: text/html', ''];
  assert.equal(parseEml(mail(...parts, '<div>Hello</div><div>you</div>', '--x--')).body, 'Hello\nyou');
});

test('a mail gives all that it says, and nothing of its pictures', () => {
  const part = (type: string, ...lines: readonly string[]) => ['--x', `Content-Type: ${type}`, ...lines];
  // The first line brings a line break of its own; with the joining one it makes the blank line
  // that ends the headers.
  const { body, attachmentNames } = parseEml(
    mail(
      'Content-Type: multipart/mixed; boundary=x\r\n',
      ...part('text/html', '', '<p>The offer</p>'),
      ...part(
        'image/png; name="logo.png"',
        'Content-Disposition: inline',
        'Content-Transfer-Encoding: base64',
        '',
        'iVBO',
      ),
      ...part('text/plain', '', 'Checked for viruses by --x'),
      ...part('message/rfc822', '', 'Subject: =?utf-8?B?5ZCI5ZCM?=', '', 'Sign it'),
      '--x--',
    ),
  );
  // A boundary in the middle of a line separates nothing, and the enclosed mail is printed with
  // its own header lines.
  assert.match(body, /^The offer\n\nChecked for viruses by --x\s+发件人: [\s\S]*主题: 合同\n\nSign it$/);
  assert.deepEqual(attachmentNames, ['logo.png']);
});

test('a text with a damaged character stays Chinese', () => {
  // 0xff begins no character in GB18030. One such byte must not make the decoder choose another
  // encoding for the whole text.
  const bytes = Buffer.concat([iconv.encode('合同与附件\n', 'gb18030'), Buffer.from([0xff, 0x0a])]);
  assert.match(decodeTextBytes(bytes, ['zh-CN']), /^合同与附件/);
});

// 1114112 is one more than the last code point, 0x10FFFF, so that reference stays as written.
for (const [what, html, text] of [
  ['blocks and breaks are lines', '<h1>A</h1><p>b<br/>c</p>', 'A\nb\nc'],
  ['lists and tables keep their shape', '<ul><li>x</li></ul><tr><td>1</td><td>2</td></tr>', '- x\n\t1\t2'],
  ['scripts and comments are gone', 'a<!-- <p> --><script>if (1<2) {}</script ><style>b{}</style>c', 'ac'],
  ['references are read once', '&amp;lt; &#65;&#x42; &nbsp;&copy; &#1114112;', '&lt; AB &copy; &#1114112;'],
  ['what is no tag stays', '1 < 2 and <', '1 < 2 and <'],
] as const) {
  test(`of web pages ${what}`, () => assert.equal(htmlToText(html), text));
}

test('JSON says of each value where it stands', () => {
  const lines = [...flattenJson({ a: [], b: {}, c: [{ d: 1.5 }, null] })];
  assert.deepEqual(lines, ['a: （空列表）', 'b: （空）', 'c[1].d: 1.5', 'c[2]: （空）']);
});

test('exported chats keep their speakers and further lines', () => {
  // Only the first colon ends the speaker's name, so "Hi: there" stays whole. A line without a
  // speaker continues the message above it, or is dropped when there is none.
  const chat = parseChatExport('before\n[2026-01-02 10:00] Ann: Hi: there\r\nmore\n\n[10:01]Bob:\n[x] nobody');
  assert.deepEqual(chat, [
    { at: '2026-01-02 10:00', speaker: 'Ann', message: 'Hi: there\nmore' },
    { at: '10:01', speaker: 'Bob', message: '[x] nobody' },
  ]);
});

test('texts made to keep a reader busy take no longer than others', () => {
  // A parser that searched to the end again from each of 500,000 openings would take about 125
  // billion steps; one pass stays far below the limit.
  const many = (text: string) => text.repeat(500_000);
  const startedAt = workedTime();
  for (const text of ['<', '<!--', '<script>', ' ', '&#']) htmlToText(many(text));
  for (const text of ['[', '[x] ', ' ']) parseChatExport(many(text));
  for (const text of ['=?', '; a="', '\n ', '--a\n']) {
    parseEml(`Subject: ${many(text)}`);
    parseEml(`Content-Type: multipart/mixed; boundary=a${many(text)}\n\n${many(text)}`);
  }
  assert.ok(workedTime() - startedAt < 20_000);
});
