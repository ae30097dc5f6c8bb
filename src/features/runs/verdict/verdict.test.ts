/*
 * Checks the verdict on a run from end to end, then the digests of tool calls and of human
 * decisions. Most run cases go through one helper, which builds a run that passes all three gates;
 * a case then overrides just what it is about, so a failing gate can be traced to that one change.
 * The model is replaced by a function that returns a fixed string, and the clock by a constant.
 * The translation test switches the locale, which is shared by the tests here, and has to put it
 * back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { renderI18nMsg } from '../../../base/texts/messages.ts';
import { registerDictionary, setLocale } from '../../../base/texts/translate.ts';
import type { RequirementChecklist, RequirementItem } from '../../../bridge/requests/taskRequirements.ts';
import type { NodeVerdict } from '../../../bridge/requests/taskRuns.ts';
import type { Utterance } from '../../../bridge/requests/transcripts.ts';
import type { WorkflowDefinition, WorkflowNode } from '../../workflow/document/definition.ts';
import { makeVerdict } from '../acceptance/acceptance.ts';
import type { GovernanceFlag } from '../governance/state.ts';
import { allHumanDecisionLines, humanDecisionLines } from './decisions.ts';
import { toolCallDigest } from './digest.ts';
import type { VerdictInput } from './gate.ts';
import { computeRunVerdict, nodeVerdictMap, runVerdictNoteLines, verdictInWords } from './runVerdict.ts';

const step = (id: string, next: readonly string[], config: WorkflowNode['config'] = {}): WorkflowNode => ({
  ...{ id, name: `步骤${id}`, type: 'llm_call', next: [...next], config },
});
/**
 * A chain in which collect leads to write and write to check. The deliverable of write offers two
 * file types, which the quality cases hold against the list of delivered files.
 */
const workflow: WorkflowDefinition = {
  ...{ id: 'w', name: '周报', version: 1 },
  nodes: [
    step('collect', ['write'], { goal: '收集' }),
    step('write', ['check'], { deliverable: '写成 report.docx（或 .pdf）' }),
    step('check', []),
  ],
};
const item = (id: string, nodeIds: readonly string[], fields: Partial<RequirementItem> = {}): RequirementItem => ({
  ...{ id, kind: 'need', text: `要求 ${id}`, priority: 'must', source: [], nodeIds, ...fields },
});
const checklist = (...items: readonly RequirementItem[]): RequirementChecklist => ({
  ...{ version: 1, taskId: 't', origin: 'short', sourceHash: '', items },
});

/**
 * What a case may change. Whatever it leaves out takes the passing default from judged.
 */
interface Case {
  readonly statuses?: Readonly<Record<string, NodeVerdict['status']>>;
  readonly flags?: readonly (readonly [code: string, text: string])[];
  readonly judge?: string;
  readonly input?: Partial<VerdictInput>;
}

/**
 * Flags are all pinned to the step write, so a case needs to give no more than the code and the
 * text.
 */
const flagOf = ([code, text]: readonly [string, string]): GovernanceFlag => ({ nodeId: 'write', code, text, at: 0 });

/**
 * With an empty case each step has passed and is done, the one demand is covered by collect and
 * write, the file exists and the model agrees.
 */
function judged({ statuses = {}, flags = [], judge = '{"met":true}', input }: Case) {
  const verdicts = workflow.nodes.map(({ id }) => makeVerdict(id, statuses[id] ?? 'passed', 1, 0));
  const gov = {
    verdicts: Object.fromEntries(verdicts.map((verdict) => [verdict.nodeId, verdict])),
    flags: flags.map(flagOf),
    meters: {},
  };
  // The case's input is spread last, so it can replace any field above it, even the workflow or
  // judgeGoal.
  return computeRunVerdict({
    ...{ workflow, gov, legacy: false, dataChecks: {}, humanDecisions: [], now: () => 7 },
    nodeStates: { collect: 'done', write: 'done', check: 'done' },
    checklist: checklist(item('R001', ['collect', 'write'])),
    deliverables: ['out/report.docx'],
    judgeGoal: async () => judge,
    ...input,
  });
}

/**
 * One failed check on collect, shared by the table and by the tests of wording.
 */
const dataChecks = { collect: { ok: false, problems: ['缺少字段 金额'] } };
/**
 * This pair differs only in whether write reads the result of collect. With collect skipped, the
 * process gate passes for unread and fails for read.
 */
const unread = { ...workflow, nodes: [step('collect', []), step('write', [])] };
const read = { ...workflow, nodes: [step('collect', []), step('write', [], { goal: '用 ${node_collect_result}' })] };
const skipped = { collect: 'skipped' } as const;

// Each row gives the title, the changes, the gate expected to fail (empty for none) and the steps
// to redo in workflow order. The row where the model names write, gone and collect expects
// collect, write: the unknown id is gone and the order is the workflow's. The last row shows that
// Report 2026-12.doc is accepted for report.docx, in spite of the capital, the date and the
// shorter ending.
for (const [what, given, failing, redo] of [
  ['all is well', {}, '', []],
  ['one step of two passed for a demand', { statuses: { collect: 'failed_advisory' } }, '', []],
  ['no step passed for a demand', { statuses: { collect: 'failed', write: 'skipped' } }, 'goal', ['collect', 'write']],
  [
    'nobody answered for a demand’s only step',
    { statuses: { check: 'failed_advisory' }, input: { checklist: checklist(item('R002', ['check'])) } },
    'goal',
    ['check'],
  ],
  [
    'the only open demand was presumed',
    { input: { checklist: checklist(item('R002', ['gone'], { presumed: true })) } },
    '',
    [],
  ],
  [
    'the model disagrees',
    { judge: '{"met":false,"unmet":["没有结论"],"redo":["write","gone","collect"]}' },
    'goal',
    ['collect', 'write'],
  ],
  ['no model answers', { judge: 'HTTP 500' }, '', []],
  ['something was sent that nobody asked for', { flags: [['external_unintended', '发了邮件']] }, 'process', []],
  ['a card was settled without an answer', { flags: [['unattended_release', '按默认继续']] }, '', []],
  ['a skipped step wasn’t needed', { statuses: skipped, input: { workflow: unread } }, '', []],
  ['a skipped step was needed', { statuses: skipped, input: { workflow: read } }, 'process', []],
  ['data don’t add up', { input: { dataChecks } }, 'quality', ['collect']],
  ['a file is missing', { input: { deliverables: ['out/notes.docx'] } }, 'quality', ['write']],
  ['a file has a date in its name', { input: { deliverables: ['Report 2026-12.doc'] } }, '', []],
] as const satisfies readonly (readonly [string, Case, string, readonly string[]])[]) {
  test(`${failing || 'no gate'} fails when ${what}`, async () => {
    const verdict = await judged(given);
    const gates = ['goal', 'process', 'quality'] as const;
    // Joining the names of the failed gates also catches a second gate that fails by accident,
    // since the text would then hold two names.
    assert.equal(gates.filter((gate) => !verdict[gate]?.pass).join(), failing);
    assert.deepEqual(verdict.suggestedRedoNodeIds, redo);
    assert.equal(verdict.overall, failing ? 'unqualified' : 'qualified');
  });
}

test('a run that was never governed isn’t judged, and costs no model call', async () => {
  // Throws as soon as it is called, so the test fails if a legacy run reaches the model.
  const judgeGoal = () => assert.fail('asked');
  assert.equal((await judged({ input: { legacy: true, judgeGoal } })).overall, 'not_applicable');
});

test('the verdict is told in four lines, also in another language', async () => {
  // Bad data fails just the quality gate, so both marks appear in the expected lines.
  const lines = runVerdictNoteLines(await judged({ input: { dataChecks } }));
  assert.deepEqual(
    lines.map((line) => renderI18nMsg(line)),
    [
      '总评：不合格',
      '✓ 目标：1 条必须做到的要求都做到了',
      '✓ 过程：过程没有越权，也没有漏掉要用的步骤',
      '✗ 质量：1 个步骤的数据没有通过核对',
    ],
  );
});

test('a verdict is told in the language of whoever reads it', async () => {
  const verdict = await judged({ input: { dataChecks } });
  // The dictionary comes after the verdict was made, which proves that the words are rendered anew
  // from the stored messages. The problem itself, 缺少字段 金额, stays as written.
  registerDictionary('en-US', {
    '{n} 个步骤的数据没有通过核对': 'Wrong data: {n}',
    '「{p0}」的数据没有通过核对：': '{p0}: ',
  });
  setLocale('en-US');
  try {
    const { quality } = verdictInWords(verdict);
    assert.deepEqual([quality?.summary, quality?.details[0]?.text], ['Wrong data: 1', '步骤collect: 缺少字段 金额']);
  } finally {
    // The locale is global to the module, and the tests below expect Chinese lines; without the
    // finally, a failed assertion would leave English set for them.
    setLocale('zh-CN');
  }
});

test('a step without a judgement is told by what became of it', () => {
  const verdicts = { write: makeVerdict('write', 'passed', 1, 1) };
  // Of the three steps, write keeps its own verdict, collect gets a placeholder because it is
  // done, and check, still running, has no entry.
  const map = nodeVerdictMap(workflow, { verdicts }, { collect: 'done', write: 'done', check: 'running' });
  assert.deepEqual(
    Object.values(map).map(({ nodeId, status }) => `${nodeId} ${status}`),
    ['collect not_checked', 'write passed'],
  );
});

// Each row pairs the expected line with a call. A command of several lines is told by its first
// non-blank one, a path by its file name, and a line break inside an error becomes a space.
for (const [line, call] of [
  ['- terminal npm test ✗ exit 2', { toolInput: { command: '\n npm test\nls' }, output: { exit_code: 2, ok: false } }],
  ['- terminal npm test → exit 0', { toolInput: { command: 'npm test' }, output: { exit_code: 0 } }],
  ['- terminal (running)', { status: 'running' }],
  [
    '- terminal a.md ✗ no such file',
    { toolInput: { path: 'x\\y\\a.md' }, isError: true, output: { error: 'no such\nfile' } },
  ],
  ['- terminal', { status: 'success', output: 'text' }],
] as const) {
  test(`a tool call in a line: ${line}`, () =>
    assert.deepEqual(toolCallDigest([{ toolName: 'terminal', ...call }]), [line]));
}

test('of many tool calls the first and the last are told', () => {
  // Of 45 calls the first 20 and the last 20 stay. The line between them counts the 5 left out,
  // tool20 to tool24, which makes 41 lines with tool25 right after the gap.
  const lines = toolCallDigest(Array.from({ length: 45 }, (_, place) => ({ name: `tool${place}` })));
  assert.deepEqual([lines.length, lines[19], lines[20], lines[21]], [41, '- tool19', '- … 5 …', '- tool25']);
});

test('a step learns what people decided before it, the newest ten', () => {
  // The defaults describe a remark by the user. All timestamps are 0, so the place in the list
  // tells which is newer.
  const said = (nodeId: string, content: string, fields: Partial<Utterance> = {}): Utterance => ({
    ...{
      id: content,
      speakerId: 'user',
      speakerName: '我',
      kind: 'interjection',
      timestamp: 0,
      nodeId,
      content,
      ...fields,
    },
  });
  const decisions = Array.from({ length: 12 }, (_, place) => said('collect', `第 ${place} 个`));
  // None of these may reach write: the first belongs to a later step, the second is blank, and the
  // third was said by somebody other than the user.
  const others = [said('check', '之后'), said('collect', ' '), said('collect', '员工的话', { speakerId: 'writer' })];
  const lines = humanDecisionLines([...decisions, ...others], workflow, 'write');
  // Twelve decisions less the two oldest, numbers 0 and 1, leave ten that begin with number 2.
  assert.deepEqual([lines.length, lines[0]], [10, '人在「步骤collect」这一步定的：第 2 个']);
  // The variant for the whole run isn't bound to what came before a step, so the remark made at
  // check is there, and last.
  assert.match(allHumanDecisionLines([...decisions, ...others], workflow).at(-1) ?? '', /之后/);
});
