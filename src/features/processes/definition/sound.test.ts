/*
 * Puts a process with many fields filled through a search for forms that validation lets pass but
 * later code can't bear. A generator spoils one part at a time, validation sifts the variants, and
 * those it accepts go through localizing, retrieval, comparison and other functions that read
 * processes. What these return isn't looked at: the test fails only when one of them throws or
 * rejects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isRecord } from '../../../base/loose.ts';
import { evaluateProcessStructure } from '../binding/structureCheck.ts';
import { describeProcessChange, diffProcessDefinitions } from '../changes/difference.ts';
import { checkAuthoringSpec } from '../library/authoring.ts';
import { sanitizeForL2 } from '../library/contribution.ts';
import { retrieveProcesses } from '../library/retrieval.ts';
import { processApplies } from '../regions/applicability.ts';
import { regulationDisplay } from '../regions/display.ts';
import { expiredRuleRefs } from '../regions/rules.ts';
import { purchase, rules } from '../testing/purchase.ts';
import { type ProcessDefinition, processUsesWorkbenchTool } from './definition.ts';
import { localizeProcessDefinition } from './localize.ts';
import { validateProcessDefinition } from './validate.ts';

/** With something in every field. */
const rich: ProcessDefinition = {
  ...purchase,
  defaultRoleId: 'buyer',
  steps: purchase.steps.map((step) => ({
    ...step,
    ...{ involvesData: true, outputKey: 'out', dataSource: { kind: 'upstream', ref: 'quotes', note: 'n' } },
    outputSchema: { type: 'json', fields: [{ name: 'sum', type: 'number', description: 'd' }] },
    acceptance: [{ kind: 'sum_equals', parts: ['a'], total: 'sum' }],
    scalable: { enabled: true, maxWorkers: 3, shardBy: { field: 'x' } },
    settings: { ...step.settings, deliverable: 'd', toolsets: ['web'], inputs: [{ from: 'param', key: 'item' }] },
  })),
};

/** Every copy of the value in which one part, however deep, is something else. */
function* spoilt(value: unknown): Generator<unknown> {
  // The whole value is replaced first, then the parts one level down. A list of two texts gives 5
  // + 2 × 5 = 15 variants. Parts are replaced but never left out, so a lacking field isn't tried.
  yield* [null, 7, 'x', [null], { x: null }];
  if (Array.isArray(value)) {
    // `with` and the spread below copy, so variants don't spoil one another or the source.
    for (const [at, item] of value.entries()) for (const other of spoilt(item)) yield value.with(at, other);
  } else if (isRecord(value)) {
    for (const name in value) for (const other of spoilt(value[name])) yield { ...value, [name]: other };
  }
}

test('whatever passes the check can be used everywhere', async () => {
  let passed = 0;
  for (const given of spoilt(rich)) {
    // A refused variant ends here, whatever the reason for the refusal.
    if (validateProcessDefinition(given).length > 0) continue;
    passed++;
    const definition = given as ProcessDefinition;
    try {
      const localized = localizeProcessDefinition(definition, 'en-US');
      retrieveProcesses([localized], 'purchase 采购');
      processApplies(definition);
      processUsesWorkbenchTool(definition);
      expiredRuleRefs(definition, rules);
      checkAuthoringSpec(definition);
      for (const regulation of definition.regulationRefs ?? []) regulationDisplay(regulation, 'en-US');
      // The variant takes each side once, since a spoilt field may matter on one side only.
      for (const pair of [
        [purchase, definition],
        [definition, purchase],
      ] as const) {
        describeProcessChange(diffProcessDefinitions(...pair), pair[1]);
      }
      sanitizeForL2(definition, { enterpriseNames: ['x'], sourceHash: '', consentAt: '' });
      // Without `await` a rejection would escape the `catch`, and the variant would not be
      // printed.
      await evaluateProcessStructure(localized, { seatCaps: [2] });
    } catch (error) {
      assert.fail(`${error instanceof Error ? error.stack : error}\n${JSON.stringify(given)}`);
    }
  }
  // Were `rich` itself refused, hardly a variant would get this far and the loop would prove
  // nothing.
  assert.ok(passed > 100);
});
