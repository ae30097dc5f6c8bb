import assert from 'node:assert/strict';
import { test } from 'node:test';
import { evaluateTimed } from './timedEvaluation.ts';

test('an expression sees the values that it gets, and nothing else', () => {
  const values = { total: 1200, note: 'It\'s "rush" \u2028 ${x}', missing: undefined };
  assert.equal(evaluateTimed('total > 1000 && note.includes("rush") && missing === undefined', values), true);
  assert.deepEqual(evaluateTimed('({ a: note.length, b: typeof process, c: typeof require })', values), {
    a: values.note.length,
    b: 'undefined',
    c: 'undefined',
  });
  for (const attempt of ['note.constructor.constructor("return process")()', 'nobody', 'a b', 'while (true) {}']) {
    assert.throws(() => evaluateTimed(attempt, values));
  }
});

test('what would take for ever is stopped', () => {
  for (const endless of ['/(a+)+$/.test(text)', '(() => { for (;;); })()']) {
    assert.throws(() => evaluateTimed(endless, { text: `${'a'.repeat(40)}b` }, 20), {
      code: 'ERR_SCRIPT_EXECUTION_TIMEOUT',
    });
  }
});

test('what would fill the memory is refused', () => {
  const text = 'x'.repeat(20_000);
  assert.equal(evaluateTimed('text.replaceAll("x", "ab").split("a").length', { text }), 20_001);
  for (const giant of [
    'text.replaceAll("x", text).split("")',
    'Object.keys("x".padEnd(5e8))',
    '"x".padEnd(5e8) + text',
  ]) {
    assert.throws(() => evaluateTimed(giant, { text }), { name: 'RangeError' });
  }
});
