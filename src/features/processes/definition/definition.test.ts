/*
 * Follows a process from its definition to the workflow made of it: choosing steps, normalizing
 * what was entered, translating, adapting by a model, instantiating and validating. Most tests
 * start from the shared `purchase` and its default selection, and small graphs built with `step`
 * and `withSteps` cover the order of steps. Workflows are also put through `autofixWorkflow` and
 * `compileCheckWorkflow`, so that an instance has to satisfy the workflow side as well. One test
 * changes the locale, which all tests here share, and has to set it back.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { registerDictionary, setLocale } from '../../../base/texts/translate.ts';
import { compileCheckWorkflow } from '../../workflow/document/compileCheck.ts';
import { autofixWorkflow } from '../../workflow/document/repairs.ts';
import { applyRunParams, paramsNeededAfter } from '../../workflow/inputs/parameters.ts';
import { purchase, rules } from '../testing/purchase.ts';
import { adaptSelection } from './adapt.ts';
import type { ProcessDefinition, ProcessStep } from './definition.ts';
import { defaultSelection, effectiveSteps, hasCycle } from './instanceSteps.ts';
import { instantiateProcess } from './instantiate.ts';
import { localizeProcessDefinition } from './localize.ts';
import { humanMissingParams, MISSING_PARAM, normalizeProcessParams, processInstanceCacheKey } from './parameters.ts';
import { validateProcessDefinition } from './validate.ts';

const step = (id: string, after: string[], more: Partial<ProcessStep> = {}): ProcessStep => ({
  ...{ id, after, kind: 'llm_call', slot: 'writer' },
  ...more,
});
/**
 * Empties the catalog, so that only the steps given here take part.
 */
const withSteps = (...steps: ProcessStep[]): ProcessDefinition => ({ ...purchase, steps, catalog: [] });
const day = Date.parse('2026-03-01');
const roles = { buyer: 'b', accountant: 'a', writer: 'w' };
/**
 * Writes a graph as one text: "D<A" means that D waits for A, and "A<" that A waits for nothing.
 */
const orderOf = (steps: readonly ProcessStep[]) => steps.map(({ id, after }) => `${id}<${after.join()}`).join(' ');

test('steps that were switched off are bridged, and nobody waits twice', () => {
  const optional = { optional: true };
  const chain = withSteps(step('A', []), step('B', ['A'], optional), step('C', ['B'], optional), step('D', ['C']));
  // B and C are optional and off by default, so D takes over what they waited for, step by step
  // back to A.
  assert.equal(orderOf(effectiveSteps(chain, defaultSelection(chain))), 'A< D<A');
  const detour = withSteps(step('A', []), step('B', ['A']), step('C', ['A', 'B', 'elsewhere']));
  // C already waits for A through B, so its direct link to A goes. An id that is unknown stays for
  // the validation to find.
  assert.equal(orderOf(effectiveSteps(detour, defaultSelection(detour))), 'A< B<A C<B,elsewhere');
  const added = { ...defaultSelection(purchase), added: [{ catalogStepId: 'legal', after: [] }] };
  // The same catalog step is added twice and must appear once. Five of the six regular steps are
  // on by default, so it comes sixth, and its empty `after` is replaced by what the catalog says.
  const legal = effectiveSteps(purchase, { ...added, added: [...added.added, ...added.added] }).slice(5);
  assert.equal(orderOf(legal), 'legal<quotes');
  assert.equal(hasCycle([step('A', ['B']), step('B', ['A'])]), true);
  assert.equal(hasCycle([step('A', ['nowhere'])]), false);
});

test('what was entered becomes values of the right kind', () => {
  // The number is read from its text, and a blank text becomes an empty one. Null, the empty
  // `urgency` and the unknown key `other` disappear.
  const entered = { amount: '1e3', item: '  ', month: null, urgency: '', other: 1 };
  assert.deepEqual(Object.entries(normalizeProcessParams(purchase, entered)), [
    ['amount', 1000],
    ['item', ''],
  ]);
  // Whatever doesn't make a number is dropped rather than turned into NaN, 0 or 1.
  for (const amount of ['many', ' ', true]) assert.deepEqual(normalizeProcessParams(purchase, { amount }), {});
});

test('the same choices have the same key, in whatever order they were made', () => {
  const key = (enabledOptional: string[], after: string[], seatCap: number) =>
    processInstanceCacheKey(
      purchase,
      { params: {}, enabledOptional, added: [{ catalogStepId: 'legal', after }] },
      7,
      seatCap,
    );
  // Both lists are sorted for the key, and 3.7 seats count as 3.
  assert.equal(key(['a', 'b'], ['x', 'y'], 3), key(['b', 'a'], ['y', 'x'], 3.7));
  // Pins the exact layout of the key: any change to it gives the same choices another key.
  assert.equal(key(['a'], ['x'], 3), '["purchase_approval@1.0.0",{},["a"],["legal<x"],7,3,"bind2"]');
});

test('what people enter only while the workflow runs still gets into its steps', () => {
  // `month` is left out on purpose; it is entered further down, while the workflow runs.
  const selection = { ...defaultSelection(purchase), params: { item: '椅子', amount: 100 } };
  const workflow = instantiateProcess(purchase, selection, roles, { workflowId: 'wf', now: day, rules });
  // Looks the step up anew on each call, because `applyRunParams` changes the workflow in place.
  const goalOf = (id: string) => workflow.nodes.find((node) => node.id === id)?.config?.goal;
  assert.match(goalOf('tax') ?? '', /核对 100 的税额，属于本次账期/);
  assert.deepEqual(compileCheckWorkflow(autofixWorkflow(workflow).workflow, { seatCap: 3 }).errors, []);
  // `item` and `amount` have values already, so `month` is the only one still to ask for after
  // `quotes`.
  assert.deepEqual(
    paramsNeededAfter(workflow, 'quotes', {}).map(({ key }) => key),
    ['month'],
  );
  // Returns the ids of the steps whose texts changed.
  assert.deepEqual(applyRunParams(workflow, { month: '2026-02' }), ['tax']);
  assert.match(goalOf('tax') ?? '', /核对 100 的税额，属于2026-02账期/);
});

test('words stand for what is missing', () => {
  // The underscore makes the cases readable and is replaced by the real marker before the call.
  const say = (text: string) => humanMissingParams(text.replaceAll('_', MISSING_PARAM));
  assert.equal(say('属于 _ 账期'), '属于本次账期');
  registerDictionary('en-US', { 本次: 'this run' });
  setLocale('en-US');
  // English words need the blanks around them, whereas beside Chinese characters they are dropped.
  assert.equal(say('_ report of _.'), 'this run report of this run .');
  assert.equal(say('属于 _'), '属于this run');
  // The locale holds for the whole process. Left on English, it would break later tests that
  // expect 本次.
  setLocale('zh-CN');
});

test('a translation changes only what it says', () => {
  // Compares identity: without a translation the same object comes back, not a copy.
  assert.equal(localizeProcessDefinition(purchase, 'ms'), purchase);
  const smuggled = { title: 'Pay', kind: 'tool_call', toolName: 'pay' };
  // `kind` and `toolName` stand in the translation but must not reach the step; of the three only
  // the title does.
  const { steps: safe } = localizeProcessDefinition(
    { ...purchase, translations: { vi: { steps: { quotes: smuggled } } } },
    'vi',
  );
  assert.deepEqual(safe[0], { ...purchase.steps[0], title: 'Pay' });
  const { title, intents, steps } = localizeProcessDefinition(purchase, 'en-GB');
  // British English is served by the English translation, and a goal that it lacks stays as the
  // process has it.
  assert.deepEqual(
    [title, intents.length, steps[0]?.title, steps[0]?.goal],
    ['Purchase approval', 4, 'Collect quotes', purchase.steps[0]?.goal],
  );
});

test('a model adapts the choices only within the process', () => {
  // The operations run in order. The month is first set to "2026-02", and the impossible day after
  // it is refused without clearing that value.
  const adapted = adaptSelection(purchase, defaultSelection(purchase), [
    { op: 'toggle_optional', stepId: 'compare', on: true },
    { op: 'toggle_optional', stepId: 'approve', on: false },
    { op: 'add_from_catalog', catalogStepId: 'legal' },
    { op: 'add_from_catalog', catalogStepId: 'legal' },
    { op: 'add_from_catalog', catalogStepId: 'invented' },
    { op: 'set_param', key: 'month', value: '2026-02' },
    { op: 'set_param', key: 'month', value: '2026-02-30' },
    { op: 'set_param', key: 'urgency', value: '马上' },
    { op: 'set_param', key: '__proto__', value: 'x' },
    'nonsense',
  ]);
  assert.deepEqual(adapted, {
    params: { month: '2026-02' },
    enabledOptional: ['compare'],
    added: [{ catalogStepId: 'legal', after: [] }],
  });
});

test('a workflow holds the values, the rules in force and the results that there are', () => {
  // The amount is entered as text; as a default of the workflow below it is the number 800.
  const selection = { ...defaultSelection(purchase), params: { item: '打印机', amount: '800' } };
  const options = { workflowId: 'wf', now: day, rules, regions: ['SA'] };
  const workflow = instantiateProcess(purchase, selection, roles, options);
  const configOf = (id: string) => workflow.nodes.find((node) => node.id === id)?.config;
  assert.equal(
    configOf('tax')?.goal,
    '按税率 15 %（增值税税率，ZATCA VAT Law 第十二条，v10） 核对 800 的税额，属于本次账期',
  );
  // The comparison was left out.
  assert.equal(configOf('advice')?.goal, '根据 ${node_quotes_result} 和 ${node_tax_result} 写审批说明');
  // The post `writer` is resolved to the role given for it in `roles`.
  assert.equal(configOf('advice')?.roleId, 'w');
  // A tool gets values when it is called.
  assert.deepEqual(configOf('order')?.input, { item: '${item}', amount: '${amount}' });
  // Every parameter becomes an input, also those without a value, so that they can still be asked
  // for.
  assert.deepEqual(
    workflow.inputs?.map(({ key, defaultValue }) => [key, defaultValue]),
    [
      ['item', '打印机'],
      ['amount', 800],
      ['month', undefined],
      ['urgency', undefined],
    ],
  );
  assert.deepEqual(workflow.authority, { processId: 'purchase_approval', processVersion: '1.0.0', tier: 'L2' });
  assert.deepEqual(compileCheckWorkflow(autofixWorkflow(workflow).workflow, { seatCap: 3 }).errors, []);
});

test('whoever reads a step that was left out reads the last result before it, not a wait', () => {
  // D reads C, which is switched off. The step before C only waits and yields no result, so the
  // reference has to go back to A.
  const wait = step('wait', ['A'], { kind: 'wait_until' });
  const reader = step('D', ['C'], { goal: 'Use ${node_C_result}' });
  const process = withSteps(step('A', []), wait, step('C', ['wait'], { optional: true }), reader);
  const workflow = instantiateProcess(process, defaultSelection(process), roles, { workflowId: 'wf', now: day });
  assert.equal(workflow.nodes.find(({ id }) => id === 'D')?.config?.goal, 'Use ${node_A_result}');
});

test('what people enter may look like a reference', () => {
  // The entered text contains `${name}`. Put straight into the goal it would read as a reference,
  // so the goal keeps `${item}` and the text stays in the default of the input.
  const selection = { ...defaultSelection(purchase), params: { item: '您好 ${name}' } };
  const workflow = instantiateProcess(purchase, selection, roles, { workflowId: 'wf', now: day });
  assert.equal(workflow.nodes[1]?.config?.goal, '收集「${item}」的报价');
  assert.equal(workflow.inputs?.[0]?.defaultValue, '您好 ${name}');
});

// Each change replaces whole fields of an otherwise valid process and must lead to this one code
// and no other.
for (const [what, change, code] of [
  ['an id that no file could have', { id: '../x' }, 'id'],
  ['two numbers as its version', { version: '1.0' }, 'version'],
  ['steps that wait for each other', { steps: [step('a', ['b']), step('b', ['a'])] }, 'cycle'],
  ['a step called "end"', { steps: [step('end', [])] }, 'id'],
  ['the same step twice', { steps: [step('a', []), step('a', [])] }, 'repeated'],
  ['a step for a post that there isn’t', { steps: [step('a', [], { slot: 'nobody' })] }, 'slot'],
  ['a step that waits for nothing known', { steps: [step('a', ['gone'])] }, 'after'],
  ['no phrases', { intents: undefined }, 'form'],
  ['a step that is none', { steps: [null] }, 'form'],
  ['a number of helpers that is none', { steps: [step('a', [], { scalable: { maxWorkers: NaN } })] }, 'form'],
  ['a rule that it doesn’t list', { ruleRefs: [] }, 'rule_ref'],
  ['a day that there isn’t', { effectiveTo: '2026-02-30' }, 'effectiveTo'],
  ['its last day before the first', { effectiveTo: '2023-12-31' }, 'effective'],
  ['no country', { jurisdiction: [] }, 'jurisdiction'],
] as const) {
  test(`refuses a process with ${what}`, () => {
    // The catalog is emptied first, since its steps may refer to ones that a case replaces and
    // would then add codes of their own.
    const codes = validateProcessDefinition({ ...purchase, catalog: [], ...change }).map((issue) => issue.code);
    // One mistake may be reported at several places, so repeated codes count once.
    assert.deepEqual([...new Set(codes)], [code]);
  });
}

test('accepts a whole process, and nothing else', () => {
  assert.deepEqual(validateProcessDefinition(purchase), []);
  // Values of a wholly wrong shape must come back as issues, not as an exception.
  for (const other of [null, [], 'x', {}]) assert.notDeepEqual(validateProcessDefinition(other), []);
});
