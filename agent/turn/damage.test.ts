/*
 * Checks that damage to the agent's code is told by the kind of error, not by quoted text alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureCode } from './damage.ts';

test('a command that failed over a program of the user’s says nothing about the agent’s own files', () => {
  const output = `SyntaxError: Unexpected token ';'\n    at wrapSafe (node:internal/modules/cjs/loader:1873:18)\n[exit code 1]`;
  assert.equal(failureCode(new Error(output)), 'internal_error');
  // Same text, but now as the stack of a real SyntaxError.
  const damage = Object.assign(new SyntaxError('Unexpected end of input'), { stack: output });
  assert.equal(failureCode(damage), 'files_damaged');
});
