/*
 * Holds the translation of chat texts to its promises without asking a real model. Some tests take
 * the helpers one by one: which texts need translating, how code, paths and secrets give way to
 * placeholders and return, how long texts are cut and short ones gathered. Others run
 * translateText and translateBatch against a scripted model that records its prompts, so that both
 * the outcome and what the model saw can be checked. The last one bounds the time that the
 * patterns may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findSecretSpans } from '../../../base/log/redaction.ts';
import { workedTime } from '../../../base/testing/workedTime.ts';
import { chunkByParagraph, cutPoint, planTranslateUnits } from './chunks.ts';
import { inTargetLanguage, langOfLocale, needsTranslation, type TranslationLanguage } from './language.ts';
import { hasStrayEnglishWorkbench, workbenchGlossaryLine } from './terms.ts';
import { type TranslationPrompt, translateBatch, translateText } from './translate.ts';
import { protectSecrets, protectVerbatim, restoreVerbatim } from './verbatim.ts';

// The second column names the languages that the text has to be translated into, in the order of
// the list in the test. Vietnamese and Malay texts call for zh and ar only, as they pass for
// English, too, whereas the English sentence does go to vi and ms.
for (const [text, languages] of [
  ['ok', ''],
  ['hello', 'zh ar vi ms'],
  ['The report is ready, please review it.', 'zh ar vi ms'],
  ['报告写好了，请看一下。', 'en ar vi ms'],
  ['请运行 `npm install` 然后打开 src/app/main.ts', 'en ar vi ms'],
  ['`npm install` https://example.com/a /home/ann/report.md', ''],
  ['التقرير جاهز للمراجعة', 'zh en vi ms'],
  ['Báo cáo đã sẵn sàng để xem lại', 'zh ar'],
  ['Laporan sudah siap untuk disemak', 'zh ar'],
  ['Open 设置 to add the key of your model provider', 'zh ar vi ms'],
] as const) {
  test(`"${text}" is to be translated for: ${languages || 'nobody'}`, () => {
    const all: readonly TranslationLanguage[] = ['zh', 'en', 'ar', 'vi', 'ms'];
    assert.equal(all.filter((language) => needsTranslation(text, language)).join(' '), languages);
  });
}

test('an answer counts as Arabic from 30 % Arabic letters on, and locales map to the five languages', () => {
  // Three of these ten letters are Arabic, which is exactly 30 %; in the next line it is two of
  // ten.
  assert.equal(inTargetLanguage('ابتabcdefg', 'ar'), true);
  assert.equal(inTargetLanguage('ابabcdefgh', 'ar'), false);
  assert.deepEqual(['zh-CN', 'en-US', 'ms', 'fr'].map(langOfLocale), ['zh', 'en', 'ms', undefined]);
});

test('code, links, paths and secrets leave the text and come back as they were', () => {
  // The `$&` would turn into the match if the text were restored with a replacement string, and
  // ⟦7⟧ is plain text that merely looks like a placeholder.
  const text = [
    '运行 `npm i $&`，见 https://a.example/b?c=1。文件在 /home/ann/out/report.md 和 C:\\Data\\a.xlsx，',
    '问 ann@example.com，密钥 sk-abcdefgh12345678，原文里有 ⟦7⟧\n```sh\nrm -rf x\n```\n完',
  ].join('');
  const masked = protectSecrets(protectVerbatim(text), findSecretSpans);
  // Numbers follow the order of masking: the verbatim parts get 0 to 6 from left to right, then
  // the secret gets 7, although it stands before ⟦5⟧. The ⟦7⟧ of the text itself has become slot
  // 5, so the two can't be confused.
  assert.equal(masked.text, '运行 ⟦0⟧，见 ⟦1⟧。文件在 ⟦2⟧ 和 ⟦3⟧，问 ⟦4⟧，密钥 sk-⟦7⟧，原文里有 ⟦5⟧\n⟦6⟧\n完');
  assert.equal(restoreVerbatim(masked.text, masked.slots), text);
  // Against two slots these lack one, repeat one, have one too many, and name a number that
  // doesn't exist. The last has the right count without repeats, so only the range check catches
  // it.
  for (const broken of ['⟦0⟧', '⟦0⟧ ⟦1⟧ ⟦1⟧', '⟦0⟧ ⟦1⟧ ⟦2⟧', '⟦0⟧ ⟦2⟧']) {
    assert.equal(restoreVerbatim(broken, ['a', 'b']), undefined, broken);
  }
});

for (const text of [
  '````md\n说明\n```js\nconst 名 = 1;\n```\n````',
  '~~~\n代码\n~~~',
  '``a ` 乙``',
  '/home/安/季度报告.docx',
  './图/',
  'C:\\Program Files\\安\\季度报告.docx',
]) {
  test(`the model never sees ${JSON.stringify(text)}`, () => {
    assert.deepEqual(protectVerbatim(`看：\n${text}\n好了~~~再见`), { text: '看：\n⟦0⟧\n好了~~~再见', slots: [text] });
  });
}

test('a link is translated, but not where it leads; a sentence with slashes is no path', () => {
  assert.equal(
    protectVerbatim('看 [说明](docs/说明.md)，每天上午/下午/晚上').text,
    '看 [说明](⟦0⟧)，每天上午/下午/晚上',
  );
});

test('a long text is cut behind sentences, never within a placeholder or a character, and nothing is lost', () => {
  const long = `${'说明一下这件事。'.repeat(40)}\n\n${'x'.repeat(90)}⟦12⟧${'😀'.repeat(200)}`;
  const chunks = chunkByParagraph(long, 100);
  assert.equal(chunks.join(''), long);
  assert.ok(chunks.every((chunk) => chunk.length <= 100 && !/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/.test(chunk)));
  assert.equal(chunks.filter((chunk) => chunk.includes('⟦12⟧')).length, 1);
  // A cut that falls into a placeholder goes back to its start, as from 4 to 2, unless that would
  // leave nothing in front: then it goes behind it, as from 3 to 5.
  assert.deepEqual([cutPoint('⟦123⟧abc', 3), cutPoint('😀😀', 1), cutPoint('ab⟦1⟧', 4)], [5, 1, 2]);
});

test('short texts share a question until it is full; others go alone', () => {
  const short = (text: string) => ({ text, batch: true });
  // The 301 characters are too many for a shared question, whatever the flag says. The shared unit
  // comes behind those that go alone, although "a" was first.
  const units = planTranslateUnits([short('a'), { text: 'alone' }, short('b'), short('x'.repeat(301)), short('c')]);
  assert.deepEqual(
    units.map((unit) => unit.map(({ text }) => text.slice(0, 5)).join('+')),
    ['alone', 'xxxxx', 'a+b+c'],
  );
  assert.deepEqual(
    planTranslateUnits(Array.from({ length: 45 }, () => short('a'))).map((unit) => unit.length),
    [20, 20, 5],
  );
});

/** Answers with these in turn. */
function model(...answers: readonly (string | Error)[]) {
  const asked: TranslationPrompt[] = [];
  const llm = async (prompt: TranslationPrompt) => {
    // push gives the new length, so the first prompt gets answer 0. One question more than there
    // are answers throws, which the translating functions turn into an empty result.
    const answer = answers[asked.push(prompt) - 1] ?? new Error('asked too often');
    if (answer instanceof Error) throw answer;
    return answer;
  };
  return { asked, llm };
}

// The masked source is 现在看一下 ⟦0⟧。, ten characters, so the limit of length is 400, and 200 times
// "now " makes 800.
for (const [what, answer, translated] of [
  ['a good answer', 'Look at ⟦0⟧ now.', 'Look at `a.md` now.'],
  ['a good answer behind thoughts and in a fence', '<think>看看</think>\n```\nLook at ⟦0⟧.\n```', 'Look at `a.md`.'],
  ['a lost placeholder', 'Look at it now.', undefined],
  ['a doubled placeholder', 'Look at ⟦0⟧ and ⟦0⟧ now.', undefined],
  ['the text itself', '现在看一下 ⟦0⟧。', undefined],
  ['another language', '请现在看 ⟦0⟧ 吧。', undefined],
  ['an endless answer', `Look at ⟦0⟧ ${'now '.repeat(200)}`, undefined],
] as const) {
  test(`what becomes of ${what}`, async () => {
    const refused: string[] = [];
    const { llm } = model(answer);
    const options = { onRefused: (text: string) => refused.push(text) };
    assert.equal(await translateText('现在看一下 `a.md`。', 'en', llm, options), translated);
    assert.equal(refused.length, translated ? 0 : 1);
  });
}

test('the model sees no secret, and the translation has it again', async () => {
  const { llm, asked } = model('The key is sk-⟦0⟧.');
  const text = '密钥是 sk-abcdefgh12345678。';
  assert.equal(
    await translateText(text, 'en', llm, { secretSpans: findSecretSpans }),
    'The key is sk-abcdefgh12345678.',
  );
  assert.equal(asked[0]?.prompt, '密钥是 sk-⟦0⟧。');
});

test('a failure, also one that comes as an answer, is no refusal: the text may be asked for again', async () => {
  const told: string[] = [];
  const options = {
    onRefused: () => told.push('refused'),
    onModelError: (error: unknown) => told.push((error as Error).message),
  };
  for (const answer of [new Error('offline'), 'Error: 402', '大模型账户余额不足或配额受限，请充值']) {
    assert.equal(await translateText('现在看一下。', 'en', model(answer).llm, options), undefined);
  }
  // Just the thrown error is reported. The two that come as answers call neither callback, though
  // all three give undefined.
  assert.deepEqual(told, ['offline']);
});

for (const [text, language, translation] of [
  ['异常：连接失败', 'en', 'Error: the connection failed'],
  ['Lỗi: không kết nối được', 'zh', '错误：无法连接'],
  ['خطأ: فشل الاتصال', 'en', 'Error: the connection failed'],
] as const) {
  test(`"${text}" speaks of an error, so its translation may, too`, async () => {
    assert.equal(await translateText(text, language, model(translation).llm), translation);
  });
}

test('of several texts one bad answer leaves only its own place empty', async () => {
  const texts = ['写报告', 'done', '检查一下 `a.md`', '发送邮件'];
  const { llm, asked } = model('["Write the report","Check it","Send the mail"]');
  // The two gaps differ: "done" is English already and was never sent, whereas "Check it" has lost
  // its ⟦0⟧.
  assert.deepEqual(await translateBatch(texts, 'en', llm), ['Write the report', undefined, undefined, 'Send the mail']);
  assert.equal(asked[0]?.prompt, '["写报告","检查一下 ⟦0⟧","发送邮件"]');
});

test('an answer of the wrong length is asked for text by text; a failure is not', async () => {
  const { llm } = model('["Write"]', 'Write the report', 'Send the mail');
  assert.deepEqual(await translateBatch(['写报告', '发送邮件'], 'en', llm), ['Write the report', 'Send the mail']);
  const failing = model('Error: 402');
  assert.deepEqual(await translateBatch(['写报告', '发送邮件'], 'en', failing.llm), [undefined, undefined]);
  // The results alone would not show it: further questions would fail as well and leave the same
  // gaps.
  assert.equal(failing.asked.length, 1);
});

test('the word for a workbench is the same everywhere, but names stay', () => {
  assert.equal(workbenchGlossaryLine(['zh', 'en']), '');
  assert.match(workbenchGlossaryLine(['ms']), /as "meja kerja" \(ms\);/);
  for (const [text, isStray] of [
    ['Buka Workbench sekarang', true],
    ['Buka workbench.json', false],
    ['Buka workbench.', true],
    ['Buka src/workbench', false],
    ['Buka MySQL Workbench', false],
  ] as const) {
    assert.equal(hasStrayEnglishWorkbench('ms', text, 'Open MySQL Workbench'), isStray, text);
  }
  assert.equal(hasStrayEnglishWorkbench('en', 'Open the workbench'), false);
});

test('a long text of near misses takes no time', () => {
  const start = workedTime();
  for (const piece of ['a.', 'a/', '`a\n', '``a`', '](<a', 'http:', 'a@b.', '/a', './文', '⟦1', 'a-b+c', 'C:\\a b']) {
    // repeat cuts a fractional count down, so each text has about 200,000 characters. A pattern
    // that ran to the end from each of them would need billions of steps.
    const text = piece.repeat(200_000 / piece.length);
    restoreVerbatim(protectVerbatim(text).text, []);
    hasStrayEnglishWorkbench('ms', text, text);
  }
  assert.ok(workedTime() - start < 5000);
});
