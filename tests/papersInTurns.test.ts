/*
 * Starts one application that all tests here share and asks an employee questions whose answers
 * stand in papers: one built into the knowledge base, one a long attached PDF, the others short
 * attached texts. Each test makes its own chat, sends a message with a line for the attachment if
 * there is one, and checks the last utterance once the conversation is no longer busy.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { fileWith, pdfWith } from '../src/base/documents/testing/documents.ts';
import { attachmentLine } from '../src/bridge/vocabulary/attachments.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { folder, page, stop } = application;
const person = new Person(application);
after(stop);

test('an employee answers from the company’s papers and names them', async () => {
  await person.beSignedIn();
  const paper = join(folder, '开票资料.txt');
  writeFileSync(paper, '公司名称：杭州晨光贸易有限公司\n税号：91110000000000000E\n开户行：中国银行杭州分行\n');
  await page.run(`quorvane.knowledge.importDocs([${JSON.stringify(paper)}])`);
  await page.run('quorvane.knowledge.build({})');
  // Gives false while the list is still empty, so the question goes out only when the first
  // document listed has been built.
  await page.until(`quorvane.knowledge.overview({}).then(({ documents }) => documents[0]?.state === 'built')`);
  const chat = await person.newChat();
  await person.send(chat, '我们的税号和开户行？');
  const reply = (await person.utterancesOf(chat)).at(-1)?.content ?? '';
  // The dot stops at line ends, so the number and the file name must stand on one line, in this
  // order.
  assert.match(reply, /91110000000000000E.*开票资料\.txt/);
  assert.match(reply, /中国银行杭州分行/);
});

test('a document of 300 pages is read by several helpers at once, and the answer cites its pages', async () => {
  // Sheets count from 0, and a payment term stands on every fiftieth: 20, 70 and so on up to 270,
  // six among 300.
  const pages = Array.from({ length: 300 }, (_, at) =>
    Array.from({ length: 30 }, (_, line) =>
      at % 50 === 20 && line === 3
        ? `Payment is due ${at} days after delivery.`
        : `Line ${line} of sheet ${at} describes how the goods are packed.`,
    ),
  );
  const path = fileWith('contract.pdf', pdfWith(pages));
  const chat = await person.openNewChat();
  const file = attachmentLine({ kind: 'file', name: 'contract.pdf', detail: '1 MB', path });
  // Watched from before the message is sent, since the list of helpers may be gone by the time the
  // answer is there.
  const helpersShown = await page.glimpse(`document.querySelector('.subtasks li')`);
  await person.send(chat, `List every payment term: when is payment due?\n${file}`);
  await helpersShown();
  const utterances = await person.utterancesOf(chat);
  const reply = utterances.at(-1)?.content ?? '';
  for (const sheet of [20, 70, 120, 170, 220, 270]) {
    // Pages are cited from 1: sheet 20 must appear as 21, followed by "due 20 days". The \D keeps
    // 210 from passing as 21.
    assert.match(reply, new RegExp(`${sheet + 1}\\D.*due ${sheet} days`));
  }
  assert.equal(utterances.filter(({ meta }) => meta?.timeline?.kind === 'input-oversize').length, 2);
});

for (const kind of ['a file elsewhere', 'a pasted text'] as const) {
  test(`${kind} that a person attached is read without asking them`, async () => {
    const chat = await person.newChat();
    // No step below clicks an approval, so the answer has to come without one even in this mode.
    await page.run(`quorvane.conversationRuntime.setMode('${chat}', 'ask')`);
    const dataBase64 = Buffer.from('The code is 4711.').toString('base64');
    const saving = `quorvane.saveInputAttachment({ dataBase64: '${dataBase64}', name: 'code.txt', mimeType: 'text/plain' })`;
    const path =
      kind === 'a pasted text'
        ? await page.run<string>(`${saving}.then(({ filePath }) => filePath)`)
        : fileWith('code.txt', 'The code is 4711.');
    const file = attachmentLine({ kind: 'file', name: 'code.txt', detail: '1 KB', path });
    await person.send(chat, `What does it say?\n${file}`);
    assert.match((await person.utterancesOf(chat)).at(-1)?.content ?? '', /The code is 4711\./);
  });
}
