/*
 * Runs the tool server over real HTTP on the loopback address and checks what clients and people
 * get to see. The helper open starts one server per test with just the neighbours that test needs,
 * and hands out connect, which opens a separate protocol session at each call. Tool calls go
 * through the whole path of token check, session, tool and JSON answer, while the activities meant
 * for people collect in an array on the side. Ending the clients and the server is left to the
 * test context, so tests share no state.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { newConnectorClient } from '../../../base/connectorClient.ts';
import { silentLog } from '../../../base/log/log.ts';
import { type Loose, list, record, text } from '../../../base/loose.ts';
import type { McpBridgeActivity } from '../../../bridge/requests/connectors.ts';
import type { RealtimeTaskItem } from '../liveTasks.ts';
import type { WorkplaceTree } from '../runnableWorkflows.ts';
import { AppBridgeMcpServer, type AppNeighbours } from './appServer.ts';

/**
 * Neighbours left out stay unready in the server, which is how a test gets the refusals. Without
 * mostTalks the server keeps its own limit.
 */
async function open(context: TestContext, neighbours: AppNeighbours = {}, mostTalks?: number) {
  const activities: McpBridgeActivity[] = [];
  const server = new AppBridgeMcpServer({
    log: silentLog,
    onActivity: (activity) => activities.push(activity),
    ...(mostTalks && { mostTalks }),
  });
  server.workWith(neighbours);
  const { port, token } = await server.start();
  context.after(() => server.stop());
  const address = `http://127.0.0.1:${port}`;
  const authorization = `Bearer ${token}`;
  // Each call makes a client with its own session, so a test can hold several at once. What comes
  // back is a function that calls a tool by name and gives its decoded answer.
  const connect = async () => {
    const client = newConnectorClient(true);
    const requestInit = { headers: { authorization } };
    await client.connect(new StreamableHTTPClientTransport(new URL(`${address}/mcp`), { requestInit }));
    context.after(() => client.close());
    return async (name: string, input: Loose = {}) => {
      const { content, isError } = await client.callTool({ name, arguments: input });
      // The tool's answer travels as JSON inside the first text part of the result, so it has to
      // be parsed once more.
      const answer = record(JSON.parse(text(record(list(content)[0]).text)));
      // Checked at every call of every test: the protocol's error flag is set exactly when the
      // answer's ok isn't true.
      assert.equal(isError === true, answer.ok !== true);
      return answer;
    };
  };
  return { address, authorization, activities, connect };
}

test('answers only who has the token, and begins with a session', async (context) => {
  const { address, authorization } = await open(context);
  const post = async (path: string, headers: Record<string, string>, body?: string) => {
    const answer = await fetch(`${address}${path}`, { method: 'POST', headers, body: body ?? '{}' });
    return [answer.status, await answer.text()];
  };
  // No token is sent here, and the query is cut off before the path is compared, so /health?x
  // counts as /health.
  assert.deepEqual(await post('/health?x', {}), [200, '{"ok":true}']);
  // Only /mcp asks for the token, so an unknown path gives 404 and not 401.
  assert.deepEqual(await post('/elsewhere', {}), [404, '']);
  assert.deepEqual(await post('/mcp', { authorization: 'Bearer x' }), [401, '{"error":"unauthorized"}']);
  // The token is right, but no session id is sent and tools/list doesn't open a session, so the
  // server turns it down.
  const [status, body] = await post('/mcp', { authorization }, '{"jsonrpc":"2.0","id":1,"method":"tools/list"}');
  assert.equal(status, 400);
  assert.equal(JSON.parse(String(body)).error.code, -32000);
  // One byte more than the limit of 1024 * 1024, which is 2 ** 20.
  assert.equal((await post('/mcp', { authorization }, 'x'.repeat(2 ** 20 + 1)))[0], 500);
  const get = await fetch(`${address}/mcp`, { headers: { authorization } });
  assert.deepEqual([get.status, await get.text()], [400, 'No session']);
});

test('a client with the token sees the tasks, at most 120 of them', async (context) => {
  // Task 0 is the only one from cron; the others count as workflow tasks.
  const task = (at: number): RealtimeTaskItem => ({
    ...{ id: `wf:${at}`, source: at === 0 ? 'cron' : 'workflow', name: `Task ${at}`, status: 'running' },
    ...{ rawStatus: 'running', createdAt: at, updatedAt: at },
  });
  // Two more than the answer may hold, so that truncated has to be set.
  const tasks = Array.from({ length: 122 }, (_, at) => task(at));
  const { activities, connect } = await open(context, { listTasks: async () => tasks });
  const call = await connect();
  const all = await call('list_tasks');
  assert.deepEqual([list(all.tasks).length, all.truncated], [120, true]);
  // The scope leaves one task, and deepEqual also proves that truncated is absent, not false, when
  // nothing was cut.
  assert.deepEqual(await call('list_tasks', { scope: 'cron' }), { ok: true, tasks: [tasks[0]] });
  // Lookups are reported too, but marked quiet; the count is that of the tasks given out, 120 and
  // not 122.
  assert.deepEqual(
    activities.map(({ quiet, summary }) => [quiet, summary]),
    [
      [true, 'IM 查询了任务列表（120 条）'],
      [true, 'IM 查询了任务列表（1 条，cron）'],
    ],
  );
});

test('tools say what is not there yet, and what went wrong', async (context) => {
  // Throws at once instead of returning a rejected promise. The tool's run is called inside a try,
  // so the message still arrives as an ordinary answer.
  const listWorkspaces = () => {
    throw new Error('The file is damaged');
  };
  const { connect } = await open(context, { listWorkspaces });
  const call = await connect();
  // The first three tools miss their neighbour and refuse; the last has one that throws. Arguments
  // are complete where the schema requires them, so that the call gets as far as the tool.
  for (const [name, input, error] of [
    ['run_workflow', { taskId: 't' }, 'orchestrator_not_ready'],
    ['dispatch_cluster', { targetNodeId: 'n', roleId: 'r', prompt: 'p' }, 'cluster_not_ready'],
    ['resource_enumerate', {}, '资源出口未就绪'],
    ['list_departments', {}, 'The file is damaged'],
  ] as const) {
    assert.deepEqual(await call(name, input), { ok: false, error }, name);
  }
});

/**
 * One task that can be run and two that can't: report has an llm_call node, debate has a collab
 * node and empty has no nodes at all.
 */
const workspaces: readonly WorkplaceTree[] = [
  {
    id: 'ws',
    name: 'Shop',
    departments: [
      {
        id: 'd',
        name: 'Sales',
        tasks: [
          { id: 'report', name: 'Report', members: [], runs: [], workflowDef: { nodes: [{ type: 'llm_call' }] } },
          { id: 'debate', name: 'Debate', members: [], runs: [], workflowDef: { nodes: [{ type: 'collab' }] } },
          { id: 'empty', name: 'Empty', members: [], runs: [], workflowDef: { nodes: [] } },
        ],
      },
    ],
  },
];

test('a workflow that is started from a chat program reports back there', async (context) => {
  const started: Loose[] = [];
  const patches: unknown[] = [];
  const { activities, connect } = await open(context, {
    listWorkspaces: () => workspaces,
    runs: {
      // Keeps the request, so that the test can compare exactly what the tool passes on.
      async startTaskRun(request) {
        started.push(request);
        return { runId: 'run-1', groupSessionId: 'gs' };
      },
    },
    imTurn: {
      // The target given here has to turn up as imOrigin in the patch of the run.
      captureImRunOrigin: () => ({ target: { platform: 'feishu', chatId: 'c1' } }),
      attributeRunToActiveImTurn: () => true,
    },
    patchTaskRun: (...patch) => patches.push(patch),
  });
  const call = await connect();
  const { workflows } = await call('list_workflows');
  assert.deepEqual(
    list(workflows).map((each) => record(each).taskId),
    ['report'],
  );
  // The blanks around the message are there to show that it is trimmed before the run starts.
  const answer = await call('run_workflow', { taskId: 'report', triggerMessage: ' for May ' });
  assert.deepEqual([answer.runId, answer.taskName, typeof answer.note], ['run-1', 'Report', 'string']);
  // The caller named only the task; workspace and department were found by looking through the
  // tree.
  assert.deepEqual(started, [{ workspaceId: 'ws', departmentId: 'd', taskId: 'report', triggerMessage: 'for May' }]);
  assert.deepEqual(patches, [['report', 'run-1', { imOrigin: { platform: 'feishu', chatId: 'c1' } }]]);
  // Leaving debate out of the list isn't enough: naming its id directly must be refused as well.
  assert.equal((await call('run_workflow', { taskId: 'debate' })).ok, false);
  assert.equal((await call('run_workflow', { taskId: 'gone' })).error, '未找到该工作流任务');
  // People read a summary with the id that was asked for, while the agent's answer has a text of
  // its own.
  assert.deepEqual(activities.at(-1), {
    tool: 'run_workflow',
    summary: 'IM 触发工作流失败：未找到任务 gone',
    ok: false,
    detail: { taskId: 'gone' },
  });
});

test('resources of a runtime that still starts are none', async (context) => {
  // All that is listed for model is the sign that its runtime isn't ready, while tool has two real
  // entries, one of them available.
  const entries = { model: [{ reason: 'runtime_not_ready' }], tool: [{ available: true }, {}] };
  const { connect } = await open(context, {
    resources: {
      enumerate: async (kind) => entries[kind as keyof typeof entries] ?? [],
      enumerateAll: async () => entries,
      resolve: async () => undefined,
      acquire: async () => ({ ok: false, error: 'busy' }),
    },
  });
  const call = await connect();
  // Nothing known, but something listed: that means starting, which is different from a kind that
  // has nothing.
  const starting = await call('resource_enumerate', { kind: 'model' });
  assert.deepEqual([starting.count, starting.starting], [0, true]);
  // The empty entry of tool has no reason, so it counts as known, but not as available: 2 and 1.
  // Only model has the key starting.
  assert.deepEqual((await call('resource_enumerate')).summary, {
    model: { count: 0, available: 0, starting: true },
    tool: { count: 2, available: 1 },
  });
  // A refusal of the gateway comes through unchanged.
  assert.deepEqual(await call('resource_acquire', { kind: 'tool', id: 'x' }), { ok: false, error: 'busy' });
});

test('of many clients the one that was idle longest goes', async (context) => {
  const { connect } = await open(context, {}, 2);
  const [first, second] = [await connect(), await connect()];
  // Using the first session makes the second the one idle longest, although it was opened later.
  await first('list_workflows');
  // A third session exceeds the limit of 2, so the second is closed and its next call must fail.
  const third = await connect();
  await assert.rejects(second('list_workflows'));
  assert.equal((await first('list_workflows')).ok && (await third('list_workflows')).ok, true);
});
