/*
 * Checks on one made-up reply that reported and written paths are merged without duplicates, and
 * that failed calls, over-long paths and reading tools add nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolCallRecord } from '../../transcripts/utterance.ts';
import { changedFilesOfUtterance } from './changedFiles.ts';

const call = (toolName: string, toolInput: object, status: ToolCallRecord['status'] = 'success'): ToolCallRecord => ({
  toolUseId: 'a',
  toolName,
  toolInput: { ...toolInput },
  status,
});

test('names each changed file once, reported ones first', () => {
  const patch = '*** Begin Patch\n*** Update File: b.txt\n*** Add File: c.txt\n*** Delete File: a.txt\n';
  const files = changedFilesOfUtterance({
    meta: { turnDiff: [{ path: 'a.txt', added: 1, removed: 0 }] },
    toolCalls: [
      call('write_file', { path: ' a.txt ', file: 'ignored.txt' }),
      call('apply_patch', { input: patch }),
      call('write_file', { path: 'failed.txt' }, 'error'),
      call('write_file', { path: 'x'.repeat(4097) }),
      call('read_file', { path: 'read.txt' }),
    ],
  });
  // a.txt comes up three times: reported, written with blanks around it, and deleted by the patch.
  // The path of 4097 characters is one over the limit.
  assert.deepEqual(files, ['a.txt', 'b.txt', 'c.txt']);
});
