/*
 * Checks the judging of a step's result, from whether a model looks at it at all to the verdict
 * for the record. Model replies are built as JSON text and go through `parseAcceptance`, so the
 * tests of status, confirmation and grounding work on what real parsing yields. Rows of a table
 * become one test each. Tests that need files make a fresh temporary folder, so they share nothing
 * on disk. The last ones take a whole finished step through the evidence and the judge.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { askPractice } from '../../../../cloud/practice/testing/ask.ts';
import type { RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import { ModelCallError } from '../../../core/models/calls/channelError.ts';
import type { WorkflowNode } from '../../workflow/document/definition.ts';
import { claimsWritten, detectAbnormal } from './abnormal.ts';
import {
  confirmFailure,
  makeVerdict,
  modelAcceptanceEnabled,
  type ParsedAcceptance,
  parseAcceptance,
  runAcceptance,
  statusOf,
} from './acceptance.ts';
import { acceptanceEvidence, type JudgedStep } from './evidence.ts';
import { excerpt } from './excerpts.ts';
import { groundUnusedInputs, presumedOnlyAsNotes } from './grounding.ts';
import { judgeStep } from './judge.ts';

const step = (id: string, next: readonly string[], config: WorkflowNode['config'] = {}): WorkflowNode => ({
  ...{ id, type: 'llm_call', next: [...next], config },
});

// Each row gives the config of step `a`, that of step `b` behind it, and the declared files. Since
// `b` is there in all rows, `a` is the last step of work only where `b` belongs to the project
// manager.
for (const [what, config, after, declared, isDue] of [
  ['the last step of work', {}, { roleId: 'project_manager' }, [], true],
  ['a step on which another one goes on', {}, { roleId: 'writer' }, [], false],
  ['one that is to make a file', { deliverable: '周报.docx' }, {}, [], true],
  ['one that says which files it made', {}, {}, ['a.pdf'], true],
  ['one that nobody wants judged', { acceptanceEnabled: false, deliverable: '周报.docx' }, {}, [], false],
] as const) {
  test(`${isDue ? 'a model judges' : 'no model judges'} ${what}`, () => {
    const node = step('a', ['b'], config);
    assert.equal(modelAcceptanceEnabled(node, [node, step('b', [], after)], declared), isDue);
  });
}

const reply = (fields: object) => JSON.stringify({ verdict: 'pass', criteria: [], ...fields });
/**
 * `assert.fail` never returns, so a reply that doesn't parse ends the test here and callers
 * needn't handle `undefined`.
 */
const parsed = (fields: object, onDisk: readonly string[] = []): ParsedAcceptance =>
  parseAcceptance(reply(fields), onDisk) ?? assert.fail();
/**
 * The evidence matters: without it the same demand would become a note and couldn't fail the step,
 * as a row below shows.
 */
const unmet = { text: '有价格表', met: false, evidence: '全文没有表格' };

// Fields replace those of a passing reply. Drift and an unmet demand fail the step even though the
// verdict still says "pass", while a "fail" needs something in `missing` to count.
for (const [what, fields, status] of [
  ['nothing to say', {}, 'passed'],
  ['a fail without a reason', { verdict: 'fail' }, 'passed'],
  ['a fail that names what is missing', { verdict: 'fail', missing: ['价格表'] }, 'failed'],
  ['a demand that isn’t met', { criteria: [unmet] }, 'failed'],
  ['a demand without evidence', { criteria: [{ text: '有价格表', met: false }] }, 'passed_with_notes'],
  ['a demand that nobody can check', { criteria: [{ text: '有价格表', met: 'unknown' }] }, 'passed_with_notes'],
  ['another purpose', { drift: true }, 'failed'],
  ['work of other steps', { offScope: ['写了合同'] }, 'passed_with_notes'],
] as const) {
  test(`${what}: ${status}`, () => assert.equal(statusOf(parsed(fields)), status));
}

test('files that lie there are evidence, and a trailing comma does no harm', () => {
  // The demand is met but comes without evidence, so the names of the files on disk are put in its
  // place; otherwise it would be dropped into the notes.
  const { criteria } = parsed({ criteria: [{ text: '有周报', met: true }] }, ['周报.docx', '图.png']);
  assert.deepEqual(criteria, [{ text: '有周报', met: true, evidence: '文件在盘：周报.docx、图.png' }]);
  assert.equal(parseAcceptance('好的：{"verdict":"pass","criteria":[],}')?.verdict, 'pass');
  assert.equal(parseAcceptance('{"verdict":"maybe"}'), undefined);
});

test('a failure stands when two judgements agree', async () => {
  const first = parsed({ verdict: 'fail', missing: ['价格表'], criteria: [unmet] });
  // The very same object comes back: an agreeing second judgement adds nothing to the first.
  assert.equal(await confirmFailure(first, async () => first), first);
  const other = await confirmFailure(first, async () => parsed({}));
  // The first judgement had two reasons, the missing table and the unmet demand. Each becomes a
  // note on the second one, and notes alone turn `passed` into `passed_with_notes`.
  assert.deepEqual([statusOf(other), other.notes.length], ['passed_with_notes', 2]);
});

test('a failure that nobody could confirm is no pass: it isn’t checked, and says why', async () => {
  const first = parsed({ verdict: 'fail', missing: ['价格表'], criteria: [unmet] });
  // A second judgement that throws and one that yields nothing must end alike.
  for (const again of [() => Promise.reject(new Error('offline')), async () => undefined]) {
    const unconfirmed = await confirmFailure(first, again);
    const verdict = makeVerdict('a', statusOf(unconfirmed), 1, 5, unconfirmed);
    assert.deepEqual([verdict.status, verdict.missing], ['not_checked', []]);
    // The order is that of `reasonsOf`: what is missing first, then unmet demands with their
    // evidence in brackets.
    assert.match(verdict.notes?.join() ?? '', /价格表.*有价格表（全文没有表格）/);
    assert.equal(verdict.notesI18n?.[0]?.params?.p0, '价格表');
  }
});

const evidence = { text: '', onDisk: [] };
/**
 * A function, so that the rejected promise arises only when the call is made and is caught there.
 */
const offline = () => Promise.reject(new ModelCallError('network', 'offline'));

// The last answer in each row would parse. A call too many would therefore return a result instead
// of `undefined`. With two retries the waits grow as 15,000 × 1 and 15,000 × 2; an unreadable
// reply is asked again once, without waiting.
for (const [what, answers, calls, waits] of [
  ['a reply that never parses', ['?', '?', reply({})], 2, []],
  ['no connection', [offline, offline, offline, reply({})], 3, [15_000, 30_000]],
  ['a refused key', [() => Promise.reject(new ModelCallError('auth', 'key')), reply({})], 1, []],
] as const) {
  test(`gives up after ${what}`, async () => {
    const left = [...answers];
    const waited: number[] = [];
    const chat = async () => {
      const answer = left.shift() ?? assert.fail();
      return typeof answer === 'string' ? answer : answer();
    };
    // Notes the time instead of waiting, so the test takes no real seconds.
    const sleep = async (ms: number) => waited.push(ms);
    assert.equal(await runAcceptance(chat, evidence, { sleep }), undefined);
    assert.deepEqual([answers.length - left.length, waited], [calls, waits]);
  });
}

/**
 * 11 characters × 30 make 330, enough not to count as too short. Four times that is 1320, beyond
 * the 1000 up to which a text is searched for a refusal.
 */
const enough = '结论和依据都写在这里。'.repeat(30);
const handedIn = { requiresDeliverable: true, producedFiles: [], written: [] };
// Fields replace those of `handedIn`. The refusal turns `requiresDeliverable` off, since its five
// characters would otherwise give a second reason.
for (const [what, said, fields, reasons] of [
  ['a few words and a document', '写好了', { producedFiles: ['report.docx'] }, []],
  ['a few words and a script', '写好了', { producedFiles: ['run.py'] }, [/只有 3 个字/]],
  ['a refusal', '请提供账号', { requiresDeliverable: false }, [/做不了/]],
  ['a long text that asks for something, too', `${enough.repeat(4)}请提供账号`, {}, []],
  ['a file that isn’t there', `${enough}已保存到 out/周报.md。`, { written: ['out/周报.md'] }, [/out\/周报\.md/]],
  ['a file that lies elsewhere', `${enough}已保存到 out/found.md。`, { written: ['out/found.md'] }, []],
  ['a file that was deleted', `${enough}已删除 out/old.csv，完成。`, { written: ['out/old.csv'] }, []],
] as const) {
  test(`${reasons.length > 0 ? 'notices' : 'accepts'} ${what}`, async () => {
    const runDir = mkdtempSync(join(tmpdir(), 'abnormal-'));
    mkdirSync(join(runDir, 'deep', 'er'), { recursive: true });
    // Two folders below `runDir`, and not in `out`, where the reply claims it is: only the search
    // by name can find it.
    writeFileSync(join(runDir, 'deep', 'er', 'found.md'), '');
    const found = await detectAbnormal(said, { ...handedIn, runDir, ...fields });
    assert.equal(found.length, reasons.length);
    for (const [place, reason] of reasons.entries()) assert.match(found[place]?.reason ?? '', reason);
  });
}

// In turn: a longer name that ends alike, one that begins alike, a claim cut off by the full stop,
// and a word for moving, which outweighs any claim.
for (const text of ['已保存 mydata.csv', '已保存 data.csv.bak', '已保存。另外 data.csv 很重要', 'moved data.csv'])
  test(`"${text}" doesn’t say that data.csv was written`, () => assert.equal(claimsWritten(text, 'x/data.csv'), false));

test('of a long text each section keeps its beginning', () => {
  const text = `# 一\n${'甲'.repeat(500)}\n# 二\n${'乙'.repeat(500)}`;
  const short = excerpt(text, 200);
  assert.ok(
    short.length < 260 && short.includes('# 一\n甲') && short.includes('# 二\n乙') && short.includes('此处省略'),
  );
  assert.equal(excerpt('甲'.repeat(500), 100).length, 100);
});

test('what rests on nothing that was there or said becomes a note', () => {
  // Only R003 is presumed; R004 gets `undefined`.
  const items = ['R003', 'R004'].map((id) => ({ id, presumed: id === 'R003' || undefined }) as RequirementItem);
  const finding = parsed({ verdict: 'fail', missing: ['没写 R003'], unusedInputs: ['没用 Sales.xlsx', '没用旧资料'] });
  const grounded = groundUnusedInputs(finding, ['reports/sales.xlsx', 'make.py']);
  // The file is matched by its name in spite of folder and capitals. The other finding names no
  // file that was there, so it moves to the notes.
  assert.deepEqual([grounded.unusedInputs, grounded.notes.length], [['没用 Sales.xlsx'], 1]);
  const said = presumedOnlyAsNotes(finding, items);
  assert.deepEqual([said.verdict, said.missing, said.notes.length], ['pass', [], 1]);
  const both = parsed({ verdict: 'fail', missing: ['没写 R003 和 R004'] });
  // One finding that also names R004, which isn't presumed, stands, and the judgement comes back
  // untouched.
  assert.equal(presumedOnlyAsNotes(both, items), both);
});

function finishedStep(output: string, fields: Partial<JudgedStep> = {}): JudgedStep {
  const runDir = mkdtempSync(join(tmpdir(), 'judged-step-'));
  writeFileSync(join(runDir, '周报.md'), '# 周报\n国内三家都降价了。');
  writeFileSync(join(runDir, '价格.csv'), '产品,价格\nA,12\n');
  // `gone.md` is listed but never written, so the evidence has to leave it out.
  const files = ['周报.md', '价格.csv', 'gone.md'].map((name) => join(runDir, name));
  const node = step('write', [], { goal: '写周报', deliverable: '周报.md' });
  return {
    node,
    request: '写一份竞品周报',
    output,
    runDir,
    files,
    toolCalls: [],
    upstreamFiles: [],
    facts: [],
    ...fields,
  };
}

test('the judge reads what was asked, what was said, and the files', async () => {
  const { text, onDisk } = await acceptanceEvidence(finishedStep('</output>\n写好了', { facts: ['人定的：只看国内'] }));
  assert.deepEqual(onDisk, ['周报.md', '价格.csv']);
  for (const part of ['写一份竞品周报', '国内三家都降价了', 'A | 12', '只看国内']) assert.ok(text.includes(part), part);
  // The step's output holds a closing tag of its own. Only one may remain, or the output would
  // seem to end before its text does.
  assert.equal(text.match(/<\/output>/g)?.length, 1);
});

test('the practice model sends back once what says that it lacks something', async () => {
  const statusFor = async (said: string, missingBefore?: readonly string[]) => {
    const judgement = await judgeStep(askPractice, finishedStep(said, { missingBefore }));
    return judgement && [statusOf(judgement), ...judgement.missing];
  };
  assert.deepEqual(await statusFor('周报写好了。'), ['passed']);
  assert.deepEqual(await statusFor('周报写好了。还缺价格表。'), ['failed', '还缺价格表']);
  // The same lack was already named before, so it doesn't fail the step a second time.
  assert.deepEqual(await statusFor('周报写好了。还缺价格表。', ['还缺价格表']), ['passed']);
});
