/*
 * Checks that data from a marked source, once read by a tool, keeps the next message from an
 * engine that would be given the earlier turns. The same conversation runs with the used source
 * marked and with another one marked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { refuseHeldData } from '../../../../core/company-data/heldData.ts';
import { openChatWith } from '../testing/chat.ts';
import type { ScriptedSession } from '../testing/scriptedSession.ts';

const reads = (agent: ScriptedSession) => {
  // The id c1 ties this call to its result below.
  agent.use('c1', 'db_query', { source: 'db:staff', sql: 'SELECT * FROM staff' });
  agent.emit('toolResult', { toolUseId: 'c1', output: '1 row', isError: false });
  agent.end('Ann earns 9000.');
};

for (const [noEgressSources, told] of [
  [['db:staff'], 1],
  [['db:sales'], 2],
] as const) {
  test(`with ${noEgressSources} marked, ${told} messages reach an engine that is told the earlier turns`, async () => {
    const policy = { noEgressSources, privateModelHosts: [] };
    const chat = await openChatWith(
      { refuseHeldData: (calls, model) => refuseHeldData(calls, policy, model) },
      reads,
      (agent) => agent.end('Hello.'),
    );
    chat.agent.capabilities = [];
    await chat.send('What does Ann earn?');
    await chat.send('And now?');
    // The first message always goes out, since nothing has been read before it.
    assert.equal(chat.agent.sent.length, told);
    assert.match(chat.lines().at(-1) ?? '', told === 1 ? /不出网/ : /Hello/);
  });
}
