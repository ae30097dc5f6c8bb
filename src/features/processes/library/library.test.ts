/*
 * Checks the library from the first request to the shared process: what a definition lacks, how
 * requests are grouped and matched, how processes are found, what a contribution gives away, and
 * how a workflow turns back into a process. Most cases start from the purchase fixture and spread
 * it into changed copies, so no test depends on another having run. The last two tests share one
 * run record. Expected values are written out in full, so a change of a threshold, a message or an
 * order shows up here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowDefinition } from '../../workflow/document/definition.ts';
import { defaultSelection } from '../definition/instanceSteps.ts';
import { instantiateProcess } from '../definition/instantiate.ts';
import { validateProcessDefinition } from '../definition/validate.ts';
import { purchase } from '../testing/purchase.ts';
import { checkAuthoringSpec } from './authoring.ts';
import { sanitizeForL2, scrubText } from './contribution.ts';
import { workflowToProcessDefinition } from './promotion.ts';
import { clusterRequirements, coverageStats, matchGapToMap, requirementFeatures } from './requirements.ts';
import { isConfidentMatch, processTokens, queryCoverageOf, retrieveProcesses } from './retrieval.ts';

// The codes must come in the order of the checks: definition, steps, gold cases. The fixture is
// regional and keeps its jurisdiction, so taking away regulationRefs gives the regulation issue
// alone. 0.5 seats fail because the number must be whole.
test('says what a process lacks before a review', () => {
  const case1 = { expectedNumbers: [1] };
  const { provenance: _, regulationRefs: __, ...draft } = purchase;
  const [first, ...others] = draft.steps;
  assert.ok(first);
  const { modelTier: ___, ...untiered } = first;
  const steps = [{ ...untiered, involvesData: true }, ...others];
  // The empty case has nothing to compare with, so two of the three count, as the message asserted
  // below says.
  const issues = checkAuthoringSpec({ ...draft, steps, minSeats: 0.5 }, [case1, case1, {}]);
  assert.deepEqual(
    issues.map(({ code }) => code),
    [...['provenance', 'regulation', 'min_seats', 'contract', 'model_tier', 'gold_cases']],
  );
  assert.equal(issues.at(-1)?.message, '至少要 3 个金标准用例（现在 2 个）');
  assert.deepEqual(checkAuthoringSpec(purchase, [case1, case1, case1]), []);
});

test('alike requests are counted together', () => {
  // The second text consists of stop words and is skipped. The first, third and fifth share the
  // pairs of 月度销售报表, so they form one cluster with the first text as its label and 4, the latest
  // index, as lastAt.
  const said = ['做月度销售报表', '帮我 一下', '要月度销售报表', '翻译合同', '月度销售报表 please'];
  const clusters = clusterRequirements(said.map((text, at) => ({ text, at })));
  assert.deepEqual(
    clusters.map(({ label, count, lastAt }) => [label, count, lastAt]),
    [
      ['做月度销售报表', 3, 4],
      ['翻译合同', 1, 3],
    ],
  );
  const map = [
    { department: '销售', scenario: '月度销售报表', intents: ['销售月报'], processId: 'sales' },
    { department: '法务', scenario: '合同审查', intents: [] },
  ];
  // The sample gives three pairs, all among the seven of the first entry, so the similarity is
  // 3/7, well above the minimum of 0.15. 招聘 shares no pair with either entry and matches nothing.
  assert.equal(matchGapToMap({ samples: ['销售报表'] }, map), map[0]);
  assert.equal(matchGapToMap({ samples: ['招聘'] }, map), undefined);
  assert.deepEqual(coverageStats(map, new Set(['sales'])).byDepartment.法务, { total: 1, covered: 0 });
  // Only e-mail is left: please is a stop word, a single Chinese character makes no pair, and ab
  // is shorter than three characters.
  assert.deepEqual([...requirementFeatures('Please 报 e-mail ab')], ['e-mail']);
});

test('finds the process that somebody means', () => {
  const other = { ...purchase, id: 'travel', title: '差旅报销', intents: ['报销差旅费'], description: '' };
  const found = retrieveProcesses([other, purchase], '走采购审批');
  assert.deepEqual(
    found.map(({ def, matchedIntent }) => [def.id, matchedIntent]),
    [['purchase_approval', '帮我走一下采购审批']],
  );
  assert.equal(isConfidentMatch(found), true);
  // The same process in three tiers, given in reverse, shows that the tier decides the order
  // between equal matches.
  const twins = (['L3', 'L2', 'L1'] as const).map((tier) => ({ ...purchase, tier }));
  assert.deepEqual(
    retrieveProcesses(twins, '采购审批').map(({ def }) => def.tier),
    ['L1', 'L2', 'L3'],
  );
  // A limit of 0 still returns one process.
  assert.equal(retrieveProcesses(twins, '采购审批', 0).length, 1);
  assert.deepEqual(retrieveProcesses(twins, 'ü ?'), []);
  // A query of nothing but filler and a number counts as fully covered, even by an empty set of
  // tokens.
  assert.equal(queryCoverageOf('帮我 2026 please', processTokens('')), 1);
  assert.equal(queryCoverageOf('采购火箭', processTokens(purchase.title)), 0.5);
});

test('a contribution tells nothing of the company', () => {
  const acme = 'Acme 贸易';
  const secret = `${acme} 13800138000`;
  const [quotes, ...steps] = purchase.steps;
  // The secret is put both into fields that are scrubbed and into ones that must not be taken over
  // at all, such as triggers, review and notes. The cast lets in what the type wouldn't accept.
  const ours = {
    ...purchase,
    id: 'purchase_ent12',
    description: secret,
    intents: [secret],
    params: [
      { key: 'acme_item', label: secret, type: 'enum', options: [secret], defaultValue: secret, description: secret },
    ],
    slots: purchase.slots.map((slot) => ({
      ...slot,
      capability: secret,
      keywords: [secret],
      preferredRoleIds: [secret],
    })),
    review: { reviewer: secret, role: secret, reviewedAt: '2026-01-01' },
    triggers: [secret],
    steps: [
      {
        ...quotes,
        goal: `${secret} \${acme_item} \${node_step2026_result} [[rule:vat.rate]]`,
        acceptance: [{ kind: 'range', field: 'sum', max: 750_000 }],
        dataSource: { kind: 'connector', ref: secret },
      },
      ...steps.map((step) => ({
        ...{ ...step, citation: secret, toolInput: { q: secret }, dataSource: { kind: 'upload', note: secret } },
        outputSchema: { fields: [{ name: 'rows[].y2026', description: secret }] },
        settings: {
          deliverable: secret,
          timeoutPolicy: { escalateTo: '张三' },
          sideEffect: { businessKey: secret, target: secret, autoApprove: true },
        },
      })),
    ],
    notes: secret,
  } as unknown as typeof purchase;
  // The empty name must be ignored, as an empty alternative in the pattern would match between all
  // characters. Acme is a part of the full name, so the longer one has to be tried first, or 贸易
  // would stay behind.
  const options = { enterpriseNames: ['', 'Acme', acme], sourceHash: 'ab12', consentAt: '2026' };
  const shared = sanitizeForL2(ours, options);
  // 750 is gone because a rule with a number of 1000 or more is dropped whole.
  assert.doesNotMatch(JSON.stringify(shared), /acme|贸易|1380|张三|autoApprove|750/i);
  assert.deepEqual([shared.id, shared.version, shared.tier], ['purchase-contrib', '0.1.0', 'L2']);
  assert.deepEqual(shared.steps[0]?.dataSource, { kind: 'upload' });
  // The variable is renamed just like the key of its parameter, so the two still find each other.
  // Digits within references stay, while the phone number in the plain text is masked.
  assert.equal(shared.steps[0]?.goal, '本企业 *** ${company_item} ${node_step2026_result} [[rule:vat.rate]]');
  // A field name is treated as a reference, not as text; otherwise 2026 would be replaced as a
  // number.
  assert.equal(shared.steps[1]?.outputSchema?.fields?.[0]?.name, 'rows[].y2026');
  assert.equal(shared.provenance?.citation, '来源 ab12，授权于 2026');
  assert.deepEqual(validateProcessDefinition(shared), []);
  // The id is cut to 56 characters, which leaves room for the 8 of the suffix.
  assert.equal(sanitizeForL2({ ...ours, id: 'a'.repeat(64) }, options).id.length, 64);
});

// The cases cover a name written without its blank or with a hyphen, digits of another script, and
// GE, which must not be found within managers. The name '-' has no parts left after splitting and
// is ignored.
for (const [text, scrubbed] of [
  ['Acme贸易的账号 ١٢٣٤٥٦，另有 1,200 元', '本企业的账号 〔数字〕，另有 〔数字〕 元'],
  ['acme-trading 的 li@acme.com', '本企业 的 ***@***'],
  ['GE managers', '本企业 managers'],
] as const) {
  test(`leaves no trace of a company in "${text}"`, () => {
    assert.equal(scrubText(text, ['Acme', 'Acme 贸易', 'Acme Trading', 'GE', '-']), scrubbed);
  });
}

/**
 * Only role b has a name here; for other roles the id serves as the name.
 */
const run = { runId: 'wfrun_1', completedAt: 0, roleNames: { b: '采购' } };

test('a workflow that worked becomes a process that makes it again', () => {
  const options = { workflowId: 'task-1', now: 0 };
  const selection = { ...defaultSelection(purchase), params: { item: '纸' } };
  const workflow = instantiateProcess(purchase, selection, { buyer: 'b', accountant: 'a', writer: 'w' }, options);
  const promoted = workflowToProcessDefinition(workflow, run);
  assert.ok('def' in promoted);
  const { def } = promoted;
  assert.deepEqual([def.id, def.tier, def.slots[0]?.capability], ['task-1', 'L3', '采购']);
  // The slots of the promoted process are named after role ids, so each role now fills the slot of
  // its own name. The item isn't given again: it comes back as the default value of the parameter.
  const again = instantiateProcess(def, defaultSelection(def), { b: 'b', a: 'a', w: 'w' }, options);
  const shape = ({ nodes }: WorkflowDefinition) =>
    nodes.map(({ id, next, config }) => [id, next, config?.roleId, config?.input]);
  assert.deepEqual(shape(again), shape(workflow));
  assert.deepEqual(again.inputs?.[0]?.defaultValue, '纸');
});

test('steps get ids that a process allows, and a branch has no place in one', () => {
  // The summary is taken out, so 2 follows 1 directly and its reference moves from the summary to
  // the step before it. Then both get allowed ids by position. The branch does no harm, as nothing
  // leads to it from the start.
  const workflow: WorkflowDefinition = {
    ...{ id: '工作流', name: '周报', version: 1 },
    nodes: [
      { id: 's', type: 'start', next: ['1'] },
      { id: '1', type: 'llm_call', next: ['sum'], config: { goal: '找' } },
      { id: 'sum', type: 'llm_call', next: ['2'], config: { goal: '总结', isSystemPmo: true } },
      { id: '2', type: 'llm_call', next: ['e'], config: { goal: '写 ${node_sum_result}' } },
      { id: 'lost', type: 'branch', next: ['e'] },
      { id: 'e', type: 'end', next: [] },
    ],
  };
  const promoted = workflowToProcessDefinition(workflow, run);
  assert.ok('def' in promoted);
  assert.deepEqual(
    promoted.def.steps.map(({ id, after, goal }) => [id, after, goal]),
    [
      ['step_1', [], '找'],
      ['step_2', ['step_1'], '写 ${node_step_1_result}'],
    ],
  );
  // Now the branch lies on the path from the start, so the whole promotion fails.
  const nodes = workflow.nodes.map((node) => (node.id === '1' ? { ...node, type: 'branch' as const } : node));
  assert.ok('error' in workflowToProcessDefinition({ ...workflow, nodes }, run));
});
