/*
 * Takes tasks out of one set of stores and into another through the registered request handlers,
 * with real files in temporary folders. Most tests follow the same path: export, inspect, then
 * import with the digest that the inspection returned. A desk bundles the stores of one account,
 * and two desks that share a file path play two computers. Other tests disturb a step on that
 * path, by changing a byte or making a store fail, and the last ones check file names and the
 * search for local paths directly.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog as log } from '../../../base/log/log.ts';
import { record } from '../../../base/loose.ts';
import { openRegistry } from '../../../bridge/testing/askAsPage.ts';
import { AccountScope } from '../../../core/accounts/accountScope.ts';
import { openConnectors, transport } from '../../connectors/testing/openConnectors.ts';
import { ConversationStore } from '../../conversations/conversationStore.ts';
import { TranscriptStore } from '../../conversations/transcripts/transcriptStore.ts';
import { UnreadBadge } from '../../conversations/unreadBadge.ts';
import type { TaskChain, WorkflowDefinition } from '../store/task.ts';
import { TaskStore } from '../store/taskStore.ts';
import { workflow } from '../testing/tasks.ts';
import { exportFileBaseName, findLocalPaths } from './names.ts';
import { registerWorkspaceTaskTransferHandlers } from './register.ts';

/**
 * Each desk gets the same text, so a file sealed without a password at one could be opened at
 * another.
 */
const appKey = 'Quorvane/super-task-transfer/v1/0123456789abcdef0123456789abcdef';

/** One account on one computer. Files are always saved and chosen at `file`. */
function newDesk(file: string) {
  // A folder of its own for each desk keeps the stores apart: what the second desk has can only
  // have come through the file.
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'task-transfer-')));
  const tasks = new TaskStore({ scope, log });
  const transcripts = new TranscriptStore({ scope, log });
  const conversations = new ConversationStore({ scope, transcripts, badge: new UnreadBadge(() => {}), log });
  const { connectors, secrets: connectorSecrets } = openConnectors();
  const { registry, ask } = openRegistry();
  // No role or skill is ever found here, which is why the inspection below lists 'analyst' and
  // 'docs/weekly-report' as missing.
  registerWorkspaceTaskTransferHandlers(registry, {
    ...{ tasks, conversations, connectors, connectorSecrets, log },
    roleLoader: { get: () => undefined },
    skillLibrary: { listInstalledSkills: async () => [] },
    appVersion: '1.0.0',
    appKey: () => appKey,
    dialog: async () => [file],
  });
  return { ask, connectors, connectorSecrets, conversations, tasks };
}

/**
 * Only the path is made, in a new folder. The file itself appears with the export.
 */
const newFile = () => join(mkdtempSync(join(tmpdir(), 'task-file-')), 'tasks.qvtask');

/**
 * Lays the given config over that of the step 'collect' and leaves the other steps alone. What is
 * in `more` replaces whole fields of the definition, such as its triggers.
 */
const stepsWith = (config: Record<string, unknown>, more: object = {}): WorkflowDefinition => ({
  ...structuredClone(workflow),
  nodes: workflow.nodes.map((node) =>
    node.id === 'collect' ? { ...node, config: { ...node.config, ...config } } : node,
  ),
  ...more,
});

test('a chain comes to another account with a password: same steps and order, nothing acts by itself', async () => {
  const file = newFile();
  const here = newDesk(file);
  // The token stands openly among the arguments, while the environment refers to a stored secret.
  // Neither value may show up in the inspection's answer.
  const args = [...transport.args, '--token', 'hunter2'];
  const crm = { transport: { ...transport, args, env: { KEY: '${secret:connector:crm.key}' } }, approval: 'auto' };
  here.connectors.save({ ...crm, id: 'crm' });
  // Saved but not picked by any step, so it must not travel along.
  here.connectors.save({ ...crm, id: 'other' });
  here.connectors.setSecret('connector:crm.key', 'hunter2');
  const { id: workspaceId } = here.tasks.createWorkspace('Ours');
  const { id: departmentId } = here.tasks.createDepartment(workspaceId, 'Sales');
  const triggers = [{ id: 'nightly', kind: 'cron', enabled: true, cronExpr: '0 3 * * *' }];
  const more = { triggers, description: 'Sign in with password: hunter2222' };
  const picked = { connectorIds: ['crm'], skillIds: ['docs/weekly-report'] };
  // Holds one thing of each sort: a header whose name marks it as secret and which is dropped, and
  // a folder that stays but is reported as a local path.
  const flow = stepsWith({ picked, headers: { 'X-Api-Key': 'hunter2' }, folder: '/Users/ann/reports' }, more);
  // Created in reverse, and also handed over in reverse for export, so the right order afterwards
  // can come only from the chain.
  const [second, first] = ['Report', 'Collect'].map((name) =>
    here.tasks.createTask(workspaceId, departmentId, name, {
      workflowDef: flow,
      members: ['analyst', 'project_manager'],
    }),
  );
  assert.ok(first && second);
  const chain = { id: 'chain', title: 'Quarter', total: 3, kind: 'super' } as const;
  here.tasks.setTaskChain(first.id, { ...chain, index: 1 });
  // The chain is left with gaps on purpose: indexes 1 and 4, a total of 3 and a dependency on a
  // task that is gone. It has to arrive as indexes 0 and 1, a total of 2 and only the dependency
  // that exists.
  here.tasks.setTaskChain(second.id, { ...chain, index: 4, dependsOn: [first.id, 'task_gone'], manualStart: true });
  const taskIds = [second.id, first.id];
  await assert.rejects(here.ask('WORKSPACE_TASK_EXPORT', { taskIds, withConnectors: true }), {
    code: 'bad_export_password',
  });
  const saved = await here.ask('WORKSPACE_TASK_EXPORT', { taskIds, withConnectors: true, password: 'pässwort' });
  assert.deepEqual(saved, { ok: true, path: file });

  const there = newDesk(file);
  assert.deepEqual(await there.ask('WORKSPACE_TASK_IMPORT_INSPECT', {}), { filePath: file, needsPassword: true });
  // A wrong password is part of a normal answer, not a rejection, so the page can ask again.
  const wrong = await there.ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file, password: 'password' });
  assert.deepEqual([wrong.passwordError, wrong.error], [true, '密码不对，或文件在导出后被改动过']);
  // The same letters, as another keyboard writes them.
  const password = 'pässwort'.normalize('NFD');
  const { contents, connectors } = await there.ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file, password });
  // The digest is blanked for the comparison and checked by use instead: the import below accepts
  // it and refuses another one.
  assert.deepEqual(contents && { ...contents, digest: '' }, {
    digest: '',
    chainTitle: 'Quarter',
    tasks: ['Collect', 'Report'].map((name) => ({ name, steps: 5, triggers: 1 })),
    missingRoles: ['analyst'],
    missingSkills: ['docs/weekly-report'],
    missingConnectors: [],
    localPaths: ['/Users/ann/reports'],
  });
  assert.deepEqual(
    connectors?.map(({ id, hasSecrets, existsLocally }) => ({ id, hasSecrets, existsLocally })),
    [{ id: 'crm', hasSecrets: true, existsLocally: false }],
  );
  assert.doesNotMatch(JSON.stringify(connectors), /hunter2/);

  const asked = { filePath: file, digest: contents?.digest, password };
  // The digest ties the import to the contents that were inspected. If it doesn't match, nothing
  // is imported.
  await assert.rejects(there.ask('WORKSPACE_TASK_IMPORT', { ...asked, digest: 'another' }), { code: 'tampered' });
  const made = await there.ask('WORKSPACE_TASK_IMPORT', { ...asked, connectorIds: ['crm'] });
  assert.deepEqual(made.connectors, [{ id: 'crm', status: 'installed' }]);
  // It was saved with 'auto', but an imported connector has to ask first.
  assert.equal(there.connectors.get('crm')?.def.approval, 'ask');
  const [collect, report] = made.tasks.map(({ id }) => there.tasks.findTaskLocation(id)?.task);
  const { id } = collect?.chain ?? {};
  const same = { id, title: 'Quarter', total: 2, kind: 'super' };
  assert.deepEqual([collect?.chain, report?.chain] satisfies (TaskChain | undefined)[], [
    { ...same, index: 0, dependsOn: [] },
    { ...same, index: 1, dependsOn: [collect?.id], manualStart: true },
  ]);
  // The chain gets a new id, so it can't be mixed up with the one it was exported from.
  assert.notEqual(id, chain.id);
  assert.deepEqual(collect?.members, ['analyst', 'project_manager']);
  const came = record(collect?.workflowDef);
  // The expected steps get an empty config where they had none, because validation always writes
  // one. The headers are empty since their only entry was a secret.
  assert.deepEqual(
    came.nodes,
    stepsWith({ picked, headers: {}, folder: '/Users/ann/reports' }).nodes.map((node) => ({
      ...node,
      config: node.config ?? {},
    })),
  );
  // The trigger was on when exported and arrives switched off, so nothing runs before somebody
  // turns it on.
  assert.deepEqual(came.triggers, [{ ...triggers[0], enabled: false }]);
  assert.equal(came.description, 'Sign in with password: ***');
  assert.ok(await there.conversations.findByTaskId(collect?.id ?? ''));

  // The same file can be imported again and gives two more tasks. Without connectorIds no
  // connector is installed, even though the file carries one.
  const again = await there.ask('WORKSPACE_TASK_IMPORT', asked);
  assert.deepEqual([again.tasks.length, again.connectors], [2, []]);
});

test('a file without a password is sealed all the same, and never holds a key', async () => {
  const file = newFile();
  const { ask, tasks } = newDesk(file);
  const { id: workspaceId } = tasks.createWorkspace('Ours');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Sales');
  // The goal mixes a literal key, which must be masked, with a placeholder, which must stay.
  // 'tokens' differs from the secret name 'token' by one letter and has to survive, as names are
  // matched whole.
  const flow = stepsWith({
    goal: `Use api_key=${'a1b2c3'.repeat(3)} and password="\${node_a_result}" now`,
    tokens: 5,
    token: 'x',
  });
  const { id } = tasks.createTask(workspaceId, departmentId, 'Report', { workflowDef: flow });
  await ask('WORKSPACE_TASK_EXPORT', { taskIds: [id] });
  const { contents } = await ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file });
  const made = await ask('WORKSPACE_TASK_IMPORT', { filePath: file, digest: contents?.digest });
  const came = tasks.findTaskLocation(made.tasks[0]?.id ?? '')?.task;
  const { goal, token, tokens } = came?.workflowDef?.nodes[1]?.config ?? {};
  assert.deepEqual([goal, token, tokens], ['Use api_key=*** and password="${node_a_result}" now', undefined, 5]);

  const bytes = readFileSync(file);
  // Flips the lowest bit of the last byte. That byte belongs to the encrypted body, since the tag
  // stands in the header line.
  bytes[bytes.length - 1] = (bytes.at(-1) ?? 0) ^ 1;
  writeFileSync(file, bytes);
  const { error } = await ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file });
  // Without a password the message speaks of a changed file and doesn't send people looking for
  // another password.
  assert.equal(error, '文件已损坏或在导出后被改动过，不能导入');
});

test('half a chain is never left behind', async () => {
  const file = newFile();
  const { ask, tasks } = newDesk(file);
  const { id: workspaceId } = tasks.createWorkspace('Ours');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Sales');
  const taskIds = ['Collect', 'Report'].map((name) => tasks.createTask(workspaceId, departmentId, name).id);
  await ask('WORKSPACE_TASK_EXPORT', { taskIds });
  const { contents } = await ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file });
  const create = tasks.createTask.bind(tasks);
  // The third argument is the task's name. 'Collect' is still created and 'Report' then fails, so
  // the import breaks off with one task already made.
  tasks.createTask = (...task) => (task[2] === 'Report' ? assert.fail('the disk is full') : create(...task));
  await assert.rejects(ask('WORKSPACE_TASK_IMPORT', { filePath: file, digest: contents?.digest }), /disk is full/);
  // Only the two exported originals remain, which means that the 'Collect' made by the import was
  // removed again.
  assert.equal(tasks.listWorkspaces()[0]?.departments[0]?.tasks.length, 2);
});

test('what a step of a file writes outside is confirmed by a person, whatever the file says', async () => {
  const file = newFile();
  const { ask, tasks } = newDesk(file);
  const { id: workspaceId } = tasks.createWorkspace('Ours');
  const { id: departmentId } = tasks.createDepartment(workspaceId, 'Sales');
  // The file claims that the outside effect needs no approval, and the import must not take its
  // word for it.
  const workflowDef = stepsWith({ sideEffect: { businessKey: 'order-1', autoApprove: true } });
  const { id } = tasks.createTask(workspaceId, departmentId, 'Order', { workflowDef });
  await ask('WORKSPACE_TASK_EXPORT', { taskIds: [id] });
  const { contents } = await ask('WORKSPACE_TASK_IMPORT_INSPECT', { filePath: file });
  const made = await ask('WORKSPACE_TASK_IMPORT', { filePath: file, digest: contents?.digest });
  const { nodes = [], origin } = tasks.findTaskLocation(made.tasks[0]?.id ?? '')?.task.workflowDef ?? {};
  assert.equal(origin?.kind, 'package', 'folders that its words name stay closed');
  // Looks at the steps that lead to 'collect': there must be exactly one, a confirmation by a
  // person.
  const before = nodes.filter(({ next }) => next.includes('collect'));
  assert.deepEqual(
    before.map(({ type }) => type),
    ['human_confirm'],
  );
});

// In turn: a device name reserved on Windows gets a prefix, a name of only dots and spaces gives
// way to a general one, a chain's title wins over the task's name and loses its slash, and several
// tasks without a chain are called after the first with their count.
for (const [name, file] of [
  ['_con', { tasks: [{ name: 'con' }] }],
  ['超级任务', { tasks: [{ name: '.. . ' }] }],
  ['a_b', { tasks: [{ name: 'x' }], chain: { title: 'a/b' } }],
  ['x等 2 个超级任务', { tasks: [{ name: 'x' }, { name: 'y' }] }],
] as const) {
  test(`the file is called "${name}"`, () => {
    assert.equal(exportFileBaseName(file as unknown as Parameters<typeof exportFileBaseName>[0]), name);
  });
}

test('places of another computer are found, three at most', () => {
  const texts = [
    '见 /Users/ann/a.txt，再看',
    'path=C:\\Users\\ann',
    '“~/notes”',
    '/home/x/y',
    'and/or https://a.example/tmp/x',
  ];
  // The places come in the order of the nested values, without the "path=" before them or the
  // Chinese comma behind them. The web address and "and/or" must not count, and '/opt/z' would be
  // a fourth.
  assert.deepEqual(findLocalPaths({ texts: texts.slice(0, 2), more: [texts[4], texts[3], '/opt/z'] }), [
    '/Users/ann/a.txt',
    'C:\\Users\\ann',
    '/home/x/y',
  ]);
});
