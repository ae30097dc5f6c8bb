/*
 * Checks how ComingTurns composes a turn's message and what it registers for the session beside
 * it. The composed message is returned in every case tried here, while registering depends on the
 * session and on the number and size of the blocks. What is registered can be read back through
 * turnFields until it is cleared or a later turn replaces it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ComingTurns } from './comingTurns.ts';

test('what the system has to say stands around the user’s words, in one order', () => {
  const { message, registered } = new ComingTurns().composeTurnMessage('s1', 'Write the letter.', {
    skillHint: '\n\nSkill: letters',
    mcpHint: ' Connector: mail \n',
    memoryNote: ' memory ',
    expertNote: 'expert',
    hookBlock: 'hook',
    knowledgeReference: 'knowledge',
    governanceBlocks: [
      { id: 'task_anchor', content: ' anchor ' },
      { id: '', content: 'nameless' },
      { id: 'run_results', content: ' \n' },
      { id: 'rules', content: 'rules' },
    ],
  });
  // Governance blocks are trimmed, and those without a name or text are gone. The skill hint is
  // its own piece only because it brings its own empty line.
  assert.deepEqual(message.split('\n\n'), [
    'anchor',
    'rules',
    'knowledge',
    'hook',
    'expert',
    'memory',
    'Write the letter.',
    'Skill: letters',
    'Connector: mail',
  ]);
  assert.equal(registered?.message, 'Write the letter.');
  // This order differs from the message's: the hints stand before the notes, and the memory note
  // before the expert's.
  const ids = registered?.blocks.map(({ id }) => id).join(' ');
  assert.equal(
    ids,
    'task_anchor rules knowledge_reference prompt_hook_context skill_hint mcp_hint memory_change_note expert_change_note',
  );
});

const blocks = (...lengths: number[]) => ({
  governanceBlocks: lengths.map((length, index) => ({ id: `b${index}`, content: 'x'.repeat(length) })),
});

// The cases mark the limits from both sides: 32,000 characters in a block pass and 32,001 don't;
// 64,000 in all pass and 64,001 don't. Nine blocks are too many, while the test above registers
// eight.
for (const [what, sessionId, parts, isRegistered] of [
  ['no block', 's1', {}, false],
  ['nine blocks', 's1', blocks(1, 1, 1, 1, 1, 1, 1, 1, 1), false],
  ['as much as there may be', 's1', blocks(32_000, 32_000), true],
  ['too long a block', 's1', blocks(32_001), false],
  ['too much in all', 's1', blocks(32_000, 32_000, 1), false],
  ['no session', '', blocks(1), false],
] as const) {
  test(`${isRegistered ? 'registers' : 'sends but doesn’t register'} ${what}`, () => {
    const turns = new ComingTurns();
    const { registered: earlier } = turns.composeTurnMessage('s1', 'earlier', blocks(1));
    const { message, registered } = turns.composeTurnMessage(sessionId, 'base', parts);
    assert.ok(message.endsWith('base'));
    assert.equal(registered !== undefined, isRegistered);
    // A message that isn't registered leaves the session's earlier entry in place.
    assert.deepEqual(turns.turnFields('s1').turnContext, registered ?? earlier);
  });
}

test('an old turn that settles late leaves the new turn’s blocks alone', () => {
  const turns = new ComingTurns();
  const first = turns.composeTurnMessage('s1', 'first', blocks(1)).registered;
  const second = turns.composeTurnMessage('s1', 'second', blocks(1)).registered;
  // The caller hands back the context it got. The second turn has replaced the first by now, so
  // clearing the first must change nothing.
  turns.clearTurnEphemeralContext('s1', first);
  assert.equal(turns.turnFields('s1').turnContext?.message, 'second');
  turns.clearTurnEphemeralContext('s1', second);
  // Strict equality also demands that the turnContext key is gone, not just undefined.
  assert.deepEqual(turns.turnFields('s1'), {});
});
