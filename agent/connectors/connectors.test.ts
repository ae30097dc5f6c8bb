/*
 * Runs whole agent processes against a scripted model server and a real connector, either a
 * program or a local service on the web. Each test writes a home folder with its settings, queues
 * the model's answers and lets the agent talk; the answers are used up in order across turns and
 * agents, so their list has to match the requests that the turns cause. What happened is then read
 * from three sides: the agent's frames, the requests that reached the model, and the files left in
 * the home. Where a second agent shares the home, it shows what outlives a process.
 */
import assert from 'node:assert/strict';
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { agentToolName } from '../../src/base/connectorToolNames.ts';
import { type Loose, list, record } from '../../src/base/loose.ts';
import { until } from '../../tests/until.ts';
import { AgentProcess, emptyFolder } from '../testing/agentProcess.ts';
import { HIDDEN_WORD, LONG_TOOL } from '../testing/connectorProgram.ts';
import { startConnectorService } from '../testing/connectorService.ts';
import { type Answer, startModelServer } from '../testing/modelServer.ts';

const program = join(import.meta.dirname, '..', 'testing', 'connectorProgram.ts');

/**
 * JSON is valid YAML too, so the settings need no writer of their own.
 */
function homeWith(connectors: Loose): string {
  const home = emptyFolder();
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ mcp_servers: connectors }));
  return home;
}

const tickets = (entry: Loose = {}) => ({ tickets: { command: process.execPath, args: [program], ...entry } });
const call = (name: string, input: Loose = { text: 'x' }): Answer => ({ call: name, input });
const find = call('tool_search', { query: 'tickets' });
/**
 * The names offered to the model in one request, which is how the tests see what a turn may use.
 */
const toolsIn = (request: Loose | undefined) => list(request?.tools).map((tool) => record(record(tool).function).name);
const resultsOf = (agent: AgentProcess) =>
  agent.frames.filter(({ type }) => type === 'toolResult').map(({ output }) => String(output));
/**
 * Signal 0 delivers nothing and only checks that the process exists; `kill` throws when it
 * doesn't.
 */
const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test('a connector starts when it is used, gets no keys, and ends with the agent', async () => {
  const starts = join(emptyFolder(), 'starts');
  // The backslashes keep the placeholders literal, so it is the agent and not this template that
  // has to fill them in.
  const env = { TEST_STARTS: starts, TICKETS_KEY: `\${QUORVANE_SECRET_AB}`, OURS: `\${QUORVANE_BRIDGE_TOKEN}` };
  const home = homeWith(tickets({ env, tools: { exclude: ['delete_everything'] } }));
  const environment = {
    QUORVANE_SECRET_AB: 'secret-7f3a91c2',
    QUORVANE_BRIDGE_TOKEN: 'door-7f3a91c2',
    QUORVANE_CONNECTOR_GUARD: '{"npm_config_registry":"http://127.0.0.1:1/"}',
  };
  await using model = await startModelServer(['Hello', find, call('mcp__tickets__environment'), 'Done', 'Hello']);
  await using agent = new AgentProcess({ home, address: model.address, environment, allowsAll: true });
  await agent.say('Hi');
  // The first turn used no connector, so the program has not run and left no trace.
  assert.ok(!existsSync(starts));
  await agent.say('What stands open?');
  const [found = '', told = ''] = resultsOf(agent);
  assert.match(found, /^mcp__tickets__list_tickets: Lists open tickets$/m);
  assert.doesNotMatch(found, /delete_everything/);
  const { pid, ...variables } = JSON.parse(told);
  // Says two things at once: the placeholder was filled in, or it would still stand here as in
  // OURS, and the secret was masked on its way out.
  assert.equal(variables.TICKETS_KEY, '***');
  assert.equal(variables.npm_config_registry, 'http://127.0.0.1:1/');
  // `withValues` leaves the agent's own variables alone unless they are stored secrets of
  // connectors.
  assert.equal(variables.OURS, `\${QUORVANE_BRIDGE_TOKEN}`);
  assert.ok(!('TEST_KEY' in variables) && !('QUORVANE_HOME' in variables));
  // Disposed early, because the next line waits for the program to be gone as well. `await using`
  // disposes a second time at the end of the test.
  await agent[Symbol.asyncDispose]();
  await until(() => !isAlive(pid));

  // The trace of starts must stay the same from here on: the later agent offers the tools from the
  // list kept in the home, without running the program.
  const before = readFileSync(starts, 'utf8');
  await using later = new AgentProcess({ home, address: model.address, sessionId: 's2' });
  await later.say('Hi');
  assert.ok(toolsIn(model.requests.at(-1)).includes('mcp__tickets__add_ticket'));
  assert.equal(readFileSync(starts, 'utf8'), before);
});

test('each call is asked for by its full name, and a failure reads as one', async () => {
  const fullName = agentToolName('tickets', LONG_TOOL);
  // An answer may be a function of the request. Here it calls the tool by the name that the model
  // was offered, which is cut to fit 64 characters, while the person is asked with the full one.
  const callOld = (request: Loose): Answer => {
    const name = toolsIn(request).find((one) => String(one).startsWith('mcp__tickets__list_tickets_of'));
    assert.ok(String(name).length <= 64);
    return call(String(name));
  };
  await using model = await startModelServer([find, callOld, call('mcp__tickets__add_ticket', { text: '' }), 'Done']);
  await using agent = new AgentProcess({ home: homeWith(tickets()), address: model.address, allowsAll: true });
  await agent.say('Look');
  const asked = agent.frames.filter(({ type }) => type === 'permissionRequest').map(({ tool_name }) => tool_name);
  assert.deepEqual(asked, [fullName, 'mcp__tickets__add_ticket']);
  const { output, is_error } = agent.frames.findLast(({ type }) => type === 'toolResult') ?? {};
  assert.deepEqual([output, is_error], ['A ticket needs a text', true]);
});

test('of many tools the model sees those that it chose, also in the next agent', async () => {
  const home = homeWith(tickets({ env: { TEST_OTHERS: '60' } }));
  const name = 'mcp__tickets__count_7';
  await using model = await startModelServer([
    find,
    call('select_tools', { names: name }),
    call(name),
    'Done',
    'Hello',
  ]);
  await using agent = new AgentProcess({ home, address: model.address, allowsAll: true });
  await agent.say('Count');
  await agent[Symbol.asyncDispose]();
  await using next = new AgentProcess({ home, address: model.address });
  await next.say('Hi');
  // One entry for each request. Before the search nothing is known; after it the list is longer
  // than the 40 that are shown whole, so nothing is offered until `select_tools`. The last entry
  // is the next agent's, which takes up the choice from the calls in the session.
  const offered = model.requests.map((request) => toolsIn(request).filter((tool) => String(tool).startsWith('mcp__')));
  assert.deepEqual(offered, [[], [], [name], [name], [name]]);
});

/**
 * The order counts, since `deepEqual` compares position by position. It isn't set by the `include`
 * list, which is only asked whether it contains a name.
 */
const some = ['add_ticket', 'list_tickets', 'environment', 'get_next_ticket'];
// Starting with "get" doesn't make a tool a reading one: `get_next_ticket` is missing from the
// last case.
for (const [what, fields, args, sees] of [
  ['a step with other toolsets', {}, ['--toolsets', 'file'], []],
  ['a step with this connector', {}, ['--toolsets', 'mcp-tickets'], some],
  ['a turn that may only read', { approval_policy: { mode: 'read_only' } }, [], ['list_tickets', 'environment']],
] as const) {
  test(`${what} sees ${sees.join(' and ') || 'no tool of a connector'}`, async () => {
    const home = homeWith(tickets({ tools: { include: some } }));
    await using model = await startModelServer([find, 'Done', 'Done']);
    // Only there to have the program's tools learnt and kept. The second agent then knows them at
    // its first request, without a search, so an empty result comes from the limits of the turn.
    await using first = new AgentProcess({ home, address: model.address });
    await first.say('Look');
    await first[Symbol.asyncDispose]();
    await using agent = new AgentProcess({ home, address: model.address, sessionId: 's2', args: [...args] });
    await agent.say('Look', fields);
    const seen = toolsIn(model.requests.at(-1)).filter((tool) => String(tool).startsWith('mcp__'));
    assert.deepEqual(
      seen,
      sees.map((tool) => `mcp__tickets__${tool}`),
    );
  });
}

test('one that can never start is left alone for a while, and the desktop learns why', async () => {
  const home = homeWith({ lost: { command: 'no-such-program' } });
  // The first search tries to start the program and notes the failure; the second finds that note
  // and doesn't try again.
  await using model = await startModelServer([find, find, 'Done']);
  await using agent = new AgentProcess({ home, address: model.address });
  await agent.say('Look');
  const [first = '', second = ''] = resultsOf(agent);
  assert.match(first, /lost can't be used: .*(?:ENOENT|EACCES)/);
  assert.match(second, /left alone for a while/);
  const { servers } = JSON.parse(readFileSync(join(home, 'mcp-parked.json'), 'utf8'));
  // `until` is in seconds, `Date.now()` in milliseconds. More than a minute has to be left.
  assert.ok(servers.lost.until > Date.now() / 1000 + 60);
});

test('the model is told nothing that people could not see', async () => {
  await using model = await startModelServer([find, 'Done']);
  await using agent = new AgentProcess({ home: homeWith(tickets()), address: model.address });
  await agent.say('Look');
  const told = JSON.stringify(model.requests.at(-1));
  // Shows that the descriptions did arrive, without which the next check would prove nothing.
  // `JSON.stringify` gives a single line, so `.*` can reach from the tool to its parameter.
  assert.match(told, /Deletes all.*Any text/);
  assert.ok(!told.includes(HIDDEN_WORD));
});

test('a call is made again when its service has forgotten us', async () => {
  await using service = await startConnectorService();
  const answer = await fetch(new URL('/token', service.address), { method: 'POST', body: 'grant_type=x' });
  const { access_token } = record(await answer.json());
  const home = homeWith({ web: { url: service.address, headers: { Authorization: `Bearer ${access_token}` } } });
  const ask = call('mcp__web__list_tickets');
  await using model = await startModelServer([find, ask, 'Done', ask, 'Done']);
  await using agent = new AgentProcess({ home, address: model.address, allowsAll: true });
  await agent.say('Look');
  // The agent still holds its connection, so its next call meets a service that no longer knows
  // the session. It has to connect again and repeat the call unnoticed by the model.
  service.forget();
  await agent.say('Again');
  // The first result is that of the search.
  assert.deepEqual(resultsOf(agent).slice(1), Array(2).fill('1: The printer is on fire'));
});

test('signs in on the page of a service, and renews that by itself', {
  skip: process.platform !== 'linux',
}, async () => {
  await using service = await startConnectorService();
  const home = homeWith({ web: { url: service.address, auth: 'oauth' } });
  // In place of a browser: it goes where the page leads.
  const browser = emptyFolder();
  mkdirSync(browser, { recursive: true });
  // Run by the same Node as the tests. `fetch` follows redirects, which is all that the sign-in
  // needs from a browser.
  writeFileSync(
    join(browser, 'xdg-open'),
    `#!${process.execPath}\nfetch(process.argv[2]).then((page) => page.text());\n`,
  );
  chmodSync(join(browser, 'xdg-open'), 0o755);
  // Put in front of the usual folders, so that this `xdg-open` is found before a real one.
  const environment = { PATH: [browser, process.env.PATH].join(delimiter) };
  const ask = call('mcp__web__list_tickets');
  // The first search names no connector and so may not send the person to a page; the second names
  // it and may.
  await using model = await startModelServer([
    find,
    call('tool_search', { connector: 'web' }),
    ask,
    'Done',
    ask,
    'Done',
  ]);
  await using agent = new AgentProcess({ home, address: model.address, environment, allowsAll: true });
  await agent.say('Look');
  const [first = '', , tickets] = resultsOf(agent);
  assert.match(first, /web can't be used: The user has to sign in first/);
  assert.equal(tickets, '1: The printer is on fire');
  service.expire();
  await agent.say('Again');
  assert.equal(resultsOf(agent).at(-1), '1: The printer is on fire');
  // A single `authorize` proves that the person was asked only once: after the expiry the kept
  // refresh token was enough.
  assert.deepEqual(service.log, ['register', 'authorize', 'authorization_code', 'refresh_token']);
  const signIn = JSON.parse(readFileSync(join(home, 'mcp-tokens', 'web.json'), 'utf8'));
  assert.equal(signIn.access_token, 'token-4');
  assert.ok(!existsSync(join(home, 'mcp-tokens', 'web.login.json')));
});
