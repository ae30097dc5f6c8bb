/*
 * Checks how missing things are supplied where they are needed: a connector's key, a customer's
 * detail, a skill, and a token for another program. The tests use the page as a person would, with
 * replies prepared in the cloud where the model has a part, and then look at what was said and at
 * what the model was given. The two tests with a key also search the stored files and the events
 * sent to the page, since the key may appear in neither.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { parse } from 'yaml';
import { newConnectorClient } from '../src/base/connectorClient.ts';
import type { CreatedTask } from '../src/bridge/requests/taskCommands.ts';
import type { FoundTask } from '../src/bridge/requests/tasks.ts';
import { workflowOf } from '../src/features/workflow/engine/testing/scripted.ts';
import { startApplication } from './application.ts';
import { Person } from './person.ts';

const application = await startApplication();
const { cloud, folder, page, stop } = application;
const person = new Person(application);
after(stop);

const program = join(dirname(import.meta.dirname), 'agent', 'testing', 'connectorProgram.ts');
const KEY = 'hunter2-of-the-tickets';

/** All that the application keeps. */
const filesWith = (text: string): readonly string[] =>
  readdirSync(join(folder, 'data'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ name, parentPath }) => join(parentPath, name))
    .filter((path) => {
      try {
        // Reads bytes and not text, so the key is also found in files that are not text, such as
        // databases.
        return readFileSync(path).includes(text);
      } catch {
        return false; // the library of skills is being put in place meanwhile
      }
    });

test('an employee asks for the key that it lacks, under its reply, and then goes on by itself', async () => {
  const chat = await person.openNewChat();
  // The backslash keeps `${secret:…}` as it is: the saved connector holds a reference to the key
  // and not the key. The id within it has to be that of the connector, here `tickets`.
  const transport = {
    ...{ kind: 'stdio', command: process.execPath, args: [program] },
    env: { TICKET_KEY: `\${secret:connector:tickets.TICKET_KEY}` },
  };
  const connector = { id: 'tickets', name: 'Tickets', approval: 'auto', transport };
  // No value for the key is given along, which is what makes the employee lack it.
  await page.run(`quorvane.connectors.save(${JSON.stringify(connector)}, {})`);
  // Listens before the first message is sent, so the search for the key at the end covers the
  // events of the whole conversation.
  await page.run(`(() => {
    globalThis.heard = [];
    quorvane.conversationRuntime.onRuntimeEvent((event) => void heard.push(event));
  })()`);
  await person.say('Look into our tickets');
  await page.type('.set-up [type=password]', KEY);
  await page.click('[name=submit-form]');
  await page.until(`document.querySelector('.lines')?.innerText.includes('printer is on fire')`);
  // The form must be gone once the key is there, or people would be asked for it a second time.
  assert.equal(await page.run(`document.querySelector('.set-up')`), null);
  // Leaves out the system's notices. Of the four lines that remain, the test wrote just the first:
  // `Continue` comes from the application after the form was sent.
  const said = (await person.utterancesOf(chat)).filter(({ kind }) => kind !== 'system');
  assert.deepEqual(
    said.map(({ content }) => content),
    [
      'Look into our tickets',
      'I need “Tickets” for this.\n\n[[mcp-card: tickets]]',
      'Continue',
      '`Tickets`: `1: The printer is on fire`.',
    ],
  );
  assert.deepEqual(filesWith(KEY), []);
  assert.equal(await page.run(`JSON.stringify(heard).includes('${KEY}')`), false);
});

test('a step of a task waits for the key of its connector, and for what only the customer has', async () => {
  await person.beSignedIn();
  const transport = {
    ...{ kind: 'stdio', command: process.execPath, args: [program] },
    env: { TICKET_KEY: `\${secret:connector:desk.TICKET_KEY}` },
  };
  const connector = { id: 'desk', name: 'Desk', approval: 'auto', transport };
  await page.run(`quorvane.connectors.save(${JSON.stringify(connector)}, {})`);
  const { id: taskId } = await page.run<CreatedTask>(`quorvane.workspaceTaskCreate({ name: 'Tickets' })`);
  // Two different needs on one step: a connector, named by its id, and something that the customer
  // must supply. The run can't get past the step until both are met.
  const requires = ['connector:desk', { kind: 'customer_input', id: 'a', items: ['Contract'] }];
  const workflow = workflowOf({
    start: [['look'], 'start'],
    look: [['end'], 'llm_call', { roleId: 'general_assistant', goal: 'Look into our tickets', requires }],
  });
  const workflowDef = { ...workflow, name: 'Tickets', id: `wf_${taskId}` };
  await page.run(`quorvane.workspaceTaskWorkflowSet(${JSON.stringify({ taskId, workflowDef, members: [] })})`);
  const { workspaceId, departmentId } = await page.run<FoundTask>(`quorvane.workspaceTaskGet({ taskId: '${taskId}' })`);
  // The listener is set before the run starts, so that `news` holds its events from the beginning,
  // among them the one that ends it.
  await page.run(`(() => {
    globalThis.news = [];
    quorvane.onWorkspaceTaskRunEvent((event) => void news.push(event));
    location.hash = '#/dynamic-workflows?task=${taskId}';
  })()`);
  // One reply for each turn of the model: it searches for the connector's tool, calls it by its
  // full name, `mcp__desk__list_tickets`, and then sums up.
  await cloud.prepare(
    { calls: [{ tool: 'tool_search', input: { query: 'tickets', connector: 'desk' } }] },
    { calls: [{ tool: 'mcp__desk__list_tickets', input: { text: '' } }] },
    { text: 'One ticket is open.' },
  );
  const request = { workspaceId, departmentId, taskId, triggerMessage: 'Go' };
  // The comma makes the expression give 0 in place of the promise, so `page.run` doesn't wait for
  // the start while the step itself waits for the input below.
  await page.run(`quorvane.workspaceTaskRunStart(${JSON.stringify(request)}), 0`);
  // The two needs are met in two places: the contract number on the task's page, the key in the
  // task's chat.
  await page.type('.set-up-step [type=text]', 'C-2026-7');
  await page.click('.set-up-step [name=set-up]');
  // Notices lead to the task's chat.
  await page.run(`quorvane.conversation.list().then((all) => {
    location.hash = '#/conversations?id=' + all.find((chat) => chat.taskId === '${taskId}').id;
  })`);
  await page.type('.chat .set-up-step [type=password]', KEY);
  await page.click('.set-up-step [name=set-up]');
  // Waits for any of the three endings, so a failed or cancelled run shows at once in the
  // comparison and not as a wait that runs out.
  const end = await page.until<string>(
    `news.find(({ kind }) => /^run-(completed|failed|cancelled)$/.test(kind))?.kind`,
  );
  assert.equal(end, 'run-completed');
  assert.deepEqual(filesWith(KEY), []);
  assert.equal(await page.run(`JSON.stringify(news).includes('${KEY}')`), false);
  const asked = (await cloud.modelCalls()).flat().map(({ content }) => String(content));
  // The `s` flag lets the dot cross line breaks: the contract number has to stand behind the goal
  // in the same message.
  assert.ok(asked.some((content) => /Look into our tickets.*C-2026-7/s.test(content)));
  assert.ok(asked.some((content) => content.includes('printer is on fire')));
});

test('a skill that an employee asks for is installed by one click, and read at once', async () => {
  const chat = await person.openNewChat();
  await page.run(`quorvane.packageHub.catalog('skill')`);
  await cloud.prepare({ text: 'There is a skill for this.\n[[skill-request: nda-check]]' }, { text: 'All is well.' });
  await person.say('Is this agreement fair?');
  await page.click('.set-up [name=submit-form]');
  await page.until(`document.querySelector('.lines')?.innerText.includes('All is well.')`);
  // The first reply has lost its second line: the `[[skill-request: nda-check]]` mark became the
  // form and is not shown as text.
  const [reply] = (await person.utterancesOf(chat)).filter(({ kind }) => kind === 'node');
  assert.equal(reply?.content, 'There is a skill for this.');
  // The last message that the model got from the user's side, over all its calls, must lead it to
  // the file of the skill that was just installed.
  const said = (await cloud.modelCalls()).flat().findLast(({ role }) => role === 'user');
  assert.match(String(said?.content), /nda-check.*SKILL\.md/s);
});

test('another program sees the tasks once it has the token, and nothing without it', async () => {
  await person.beSignedIn();
  const config = join(folder, 'data', 'accounts', person.accountHome(), 'quorvane-agent', 'config.yaml');
  // Takes the address and the token from the settings that the application wrote for its own
  // agent, so the test connects just as the agent would.
  const { headers, url } = parse(readFileSync(config, 'utf8')).mcp_servers['app-bridge'];
  const connect = async (given: Record<string, string>) => {
    const client = newConnectorClient(true);
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers: given } }));
    return client;
  };
  // Without the first letter the pattern fits both `Unauthorized` and `unauthorized`.
  await assert.rejects(connect({}), /401|nauthorized/);
  // Wraps the client in an object that can be disposed of, so that `await using` closes the
  // connection even when a check below fails.
  await using client = await connect(headers).then((open) => ({ open, [Symbol.asyncDispose]: () => open.close() }));
  const { content } = await client.open.callTool({ name: 'list_tasks', arguments: {} });
  assert.deepEqual(content, [{ type: 'text', text: '{"ok":true,"tasks":[]}' }]);
});
