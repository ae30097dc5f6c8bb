/*
 * Plays whole turns with a scripted agent and checks who hears of its tool calls. Each function
 * handed to the chat scripts the agent for one turn, and what it emits passes through the real
 * turn code before the test looks at the counts, the timeline or the model's known abilities.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openChat, openChatWith } from '../testing/chat.ts';

test('successful calls are shown to whoever watches the model settings, and each call counts once for the skills', async () => {
  const uses: unknown[] = [];
  const chat = await openChatWith(
    {
      recordSkillToolUse: ({ toolName }) => uses.push(toolName),
      noteAgentModelEdit: async (id, { toolName }, writeNotice) => {
        await writeNotice(id, 'model-switched', `Changed by ${toolName}`);
      },
    },
    (agent) => {
      agent.use('a', 'write_file');
      // The same id again, now with its input: still one call, so `uses` holds write_file once.
      agent.use('a', 'write_file', { path: 'config.yaml' });
      agent.emit('toolResult', { toolUseId: 'a', output: 'x', isError: false });
      // By now call a is no longer pending, so this result ends nothing and brings no second
      // notice.
      agent.emit('toolResult', { toolUseId: 'a', output: 'again', isError: false });
      agent.use('b', 'bash');
      // A failed call has been counted at its start, but only status ok reaches
      // noteAgentModelEdit, hence a single system line.
      agent.emit('toolResult', { toolUseId: 'b', output: 'x', isError: true });
      agent.end('Done.');
    },
  );
  await chat.send('Use another model');
  assert.deepEqual(uses, ['write_file', 'bash']);
  assert.deepEqual(
    chat.lines().filter((line) => line.startsWith('system')),
    ['system: Changed by write_file'],
  );
});

test('a model that has declined its tools counts as unable until it calls one', async () => {
  const chat = await openChat(
    (agent) => {
      agent.emit('warning', { code: 'MODEL_TOOLS_UNSUPPORTED', message: 'No tools' });
      agent.end('One.');
    },
    (agent) => {
      agent.use('a', 'bash');
      agent.end('Two.');
    },
  );
  const brain = chat.resolveBrainForRole('');
  const problem = () => chat.modelTools.toolCapabilityProblem(brain, '创建定时任务');
  assert.equal(problem(), undefined);
  await chat.send('Hello');
  assert.match(problem() ?? '', /创建定时任务/);
  await chat.send('Hello');
  assert.equal(problem(), undefined);
});
