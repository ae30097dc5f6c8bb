import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { WorkflowEngine } from '../src/features/workflow/engine/engine.ts';
import type { HumanDecision, WorkflowExecutors } from '../src/features/workflow/engine/executors.ts';
import { ended, RunsInJson, scripted, workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
after(() => application.stop());
const person = new Person(application);

const workflow = workflowOf({
  start: [['north', 'south'], 'start'],
  north: [['advice'], 'llm_call', { goal: 'Compare: the offer from the north is 120' }],
  south: [['advice'], 'llm_call', { goal: 'Compare: the offer from the south is 140' }],
  advice: [['check'], 'llm_call', { goal: 'Advise on\n${node_north_result}\n${node_south_result}' }],
  check: [['end'], 'human_confirm', { question: '${node_advice_result}' }],
});

test('employees of the chat compare, advise and correct themselves, across a restart of the application', async () => {
  await person.beSignedIn();
  const turns: string[] = [];
  /** Each step is a chat of its own. */
  const llmCall: WorkflowExecutors['llmCall'] = async (prompt, roleId, { nodeId }) => {
    turns.push(nodeId);
    const chat = await person.newChat(roleId);
    await person.send(chat, prompt);
    // The practice model repeats what it heard, then says what else it can do.
    const [, answer = ''] = (await person.linesOf(chat)).at(-1)?.match(/“(.*?)”/s) ?? [];
    return answer;
  };
  const persister = new RunsInJson();
  const first = new WorkflowEngine({ persister });
  const asked = Promise.withResolvers<string>();
  const answers: HumanDecision[] = [{ approved: false, reply: 'Freight is missing' }];
  const humanConfirm = async (question: string) => {
    const answer = answers.shift();
    if (answer) return answer;
    asked.resolve(question);
    return await new Promise<never>(() => {});
  };
  const run = first.startRun(workflow, scripted({ llmCall, humanConfirm }));
  assert.match(await asked.promise, /north is 120.*south is 140.*Freight is missing/s);

  await application.restart();
  const second = new WorkflowEngine({ persister });
  await second.hydrate();
  const resumed = await second.resumeWaitingRun(workflow, run.id, scripted({ llmCall }));
  assert.equal((await ended(second, resumed)).status, 'success');
  assert.deepEqual(turns.toSorted(), ['advice', 'advice', 'north', 'south']);
});
