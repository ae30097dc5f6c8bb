/*
 * Calls askDesktop directly, with a turn and context made by hand, and counts how often the desk
 * is asked. The first table varies what is read from an ordinary working folder; the second puts
 * the working folder itself among the application's data.
 */
import assert from 'node:assert/strict';
import { mkdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Loose } from '../../src/base/loose.ts';
import { toolSearch } from '../connectors/searchTools.ts';
import { TOOL_ROWS, TOOLS, type ToolName } from '../contract.ts';
import { emptyFolder } from '../testing/agentProcess.ts';
import { readTool } from '../tools/files.ts';
import { listTool, searchTool } from '../tools/search.ts';
import type { Tool, ToolContext } from '../tools/tool.ts';
import { askDesktop } from './approval.ts';
import type { RunningTurn } from './runningTurn.ts';

const home = { mask: String, config: {} };
/**
 * Copied from read_file, so it still counts as reading, but with two path fields: one path outside
 * must be enough to ask.
 */
const compareRow = { ...TOOLS.read_file, inputs: { left: 'path', right: 'path' } } as const;
Object.assign(TOOLS, { compare_files: compareRow });
// askDesktop looks the tool up in this map. Without a row it would not count as reading, and every
// call would ask.
(TOOL_ROWS as Map<string, typeof compareRow>).set('compare_files', compareRow);
const compareTool = { ...readTool, name: 'compare_files' as ToolName } as Tool;

// The key and the data folder lie inside the working folder, so their place alone would not lead
// to a question.
for (const [what, tool, input, asks] of [
  ['a file of the working folder', readTool, { path: 'a.txt' }, false],
  ['a search there', searchTool, { pattern: 'x' }, false],
  ['a key that lies there', readTool, { path: '.ssh/id_ed25519' }, true],
  ["the application's own data", readTool, { path: 'data/chats' }, true],
  ['a folder of keys', listTool, { path: '.aws' }, true],
  ['two files there', compareTool, { left: 'a.txt', right: 'b.txt' }, false],
  ['a second file elsewhere', compareTool, { left: 'a.txt', right: join(tmpdir(), 'b.txt') }, true],
] as const satisfies readonly (readonly [string, Tool, Loose, boolean])[]) {
  test(`reading ${what} ${asks ? 'waits for a word of the desktop' : 'needs no word of anybody'}`, async () => {
    const folder = emptyFolder();
    let questions = 0;
    // The count is raised before it is compared, so the answer is always yes. Both outcomes
    // therefore allow the call, and only the count tells them apart.
    const ask = async () => ({ allowed: ++questions > 0 });
    const turn = { id: 't', frame: {}, desk: { ask }, home, employee: {} } as unknown as RunningTurn;
    const context = { folder, home: folder, applicationData: join(folder, 'data') } as ToolContext;
    assert.deepEqual(await askDesktop(tool, input, context, turn), { allowed: true });
    assert.equal(questions > 0, asks);
  });
}

// The file lies in the working folder each time, so what decides is whether that folder belongs to
// the application's own data or to the part set aside for work.
for (const [place, tool, asks] of [
  ['.', readTool, true],
  ['accounts/ann', readTool, true],
  ['workspace/Quorvane', readTool, false],
  // It names no place, so it may be used anywhere.
  ['accounts/ann', toolSearch, false],
] as const) {
  test(`${tool.name} in the folder ${place} of the application's data ${asks ? 'asks' : "doesn't ask"}`, async () => {
    const applicationData = emptyFolder();
    const folder = join(applicationData, place);
    // With recursive, "." passes too, though that folder exists already.
    mkdirSync(folder, { recursive: true });
    let questions = 0;
    const ask = async () => ({ allowed: ++questions > 0 });
    const turn = { id: 't', frame: {}, desk: { ask }, home, employee: {} } as unknown as RunningTurn;
    const context = { folder, home: folder, applicationData } as ToolContext;
    await askDesktop(tool, { path: 'conversations.json' }, context, turn);
    assert.equal(questions > 0, asks);
  });
}
