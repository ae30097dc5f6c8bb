/*
 * Puts the real providers behind one gateway and checks what it lists and installs. The runtime's
 * service is replaced by a table of answers by path, and the paths asked for are recorded, so
 * tests can also check that something was not requested. Connectors come from their own test
 * helper. The last tests call the marking of runtime forms and the naming of entries directly,
 * without a gateway.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../base/log/log.ts';
import type { Loose } from '../../base/loose.ts';
import type { ResourceKind } from '../../bridge/vocabulary/resources.ts';
import type { RuntimeClient } from '../../core/models/runtimeBridge/connection.ts';
import { openConnectors } from '../connectors/testing/openConnectors.ts';
import { idOf } from './entryId.ts';
import { ResourceGateway } from './gateway.ts';
import { ownKinds } from './ownKinds.ts';
import { runtimeKinds } from './runtimeKinds.ts';
import { markRuntimeLayouts } from './runtimeLayouts.ts';
import { RuntimeQuestions } from './runtimeQuestions.ts';
import { toolKinds } from './toolKinds.ts';

/** What the runtime's service answers, by path. Without answers it isn't ready. */
function open(answers?: Loose, connectors = openConnectors().connectors) {
  const asked: string[] = [];
  // One function stands in for get, getRaw and post. A path without an answer fails with status
  // 404, after it has been recorded.
  const answer = async (path: string) => {
    asked.push(path);
    if (!answers || !(path in answers)) throw Object.assign(new Error('Not Found'), { status: 404 });
    return answers[path];
  };
  // No answers means no client at all, which is how the runtime appears while it starts. An empty
  // table is different: there is a client, but each question fails.
  const client = () =>
    answers ? ({ get: answer, getRaw: answer, post: answer } as unknown as RuntimeClient) : undefined;
  const runtime = new RuntimeQuestions({ client, log: silentLog });
  const installed = { name: 'offer', category: 'sales', absPath: '/skills/sales/offer' };
  const gateway = new ResourceGateway(
    {
      ...runtimeKinds(runtime, client),
      ...toolKinds(runtime, { agentFolder: () => '/nowhere', installedSkills: async () => [installed] }),
      ...ownKinds({
        agent: () => ({ folder: '/nowhere', launcher: '/nowhere/quorvane' }),
        components: async () => [{ id: 'ocr', name: 'OCR', installed: false }],
        connectors,
        roles: () => [],
      }),
    },
    silentLog,
  );
  // Pairs of id and reason are enough for most checks; an undefined reason means that nothing
  // stands in the way.
  const reasons = async (kind: ResourceKind) => (await gateway.enumerate(kind)).map(({ id, reason }) => [id, reason]);
  return { asked, gateway, reasons };
}

test('while the runtime starts, what only it knows is unknown and all else is there', async () => {
  const { gateway, reasons } = open();
  const all = await gateway.enumerateAll();
  // A kind that can't tell yet holds a single placeholder, so looking at the first entry is
  // enough. Empty kinds have no first entry and fall out.
  const unknown = Object.entries(all).filter(([, [first]]) => first?.reason === 'runtime_not_ready');
  assert.deepEqual(
    unknown.map(([kind]) => kind),
    ['plugin', 'model', 'provider', 'toolset', 'sandbox', 'package', 'platform', 'cron', 'intranet_api'],
  );
  // Installed skills don't come from the runtime, so this one is listed even now.
  assert.deepEqual(await reasons('skill'), [['sales/offer', undefined]]);
  // "oracle" isn't found, as the list holds just the placeholder with its empty id. The
  // placeholder's reason turns "not found" into "still starting".
  assert.match((await gateway.acquire('package', 'oracle')).message, /正在启动/);
});

test('a model can be used when one of its providers is set up', async () => {
  // The first model prefers a provider without a key but is also served by one that has a key, the
  // second has only the one without, and the third names none. Capitals differ on purpose from the
  // provider list below.
  const models = [
    { canonicalId: 'a', preferredProvider: 'Openai', alsoServedBy: ['Deepseek'] },
    { canonicalId: 'b', preferredProvider: 'openai' },
    { canonicalId: 'c' },
  ];
  const providers = [{ name: 'deepseek', apiKeySet: true }, { name: 'openai' }];
  const catalog = { '/v1/models/catalog': { models } };
  const { asked, gateway, reasons } = open({ ...catalog, '/v1/chat/providers': { providers } });
  const unset = ['b', 'provider_not_configured'];
  // "a" is usable through Deepseek, "b" isn't usable, and "c" stays usable because nothing says
  // what it would need.
  assert.deepEqual(await reasons('model'), [['a', undefined], unset, ['c', undefined]]);
  assert.deepEqual(await reasons('provider'), [
    ['deepseek', undefined],
    ['openai', 'api_key_not_set'],
  ]);
  // Both kinds ask for the providers at the same time.
  asked.length = 0;
  await gateway.enumerateAll();
  // Both the models and the providers need this path, and the gateway asks for all kinds together,
  // so a count of one shows that the two share a request.
  assert.equal(asked.filter((path) => path === '/v1/chat/providers').length, 1);
  // Nobody knows better: no model is hidden.
  assert.deepEqual((await open(catalog).reasons('model'))[1], ['b', undefined]);
});

test('a missing driver is installed, and nothing that is not on the list', async () => {
  const { asked, gateway, reasons } = open({
    '/v1/db/drivers/status': { drivers: [{ dbType: 'oracle', feature: 'Oracle', installed: false }] },
    '/v1/db/drivers/ensure': { results: [{ dbType: 'oracle', status: 'installed' }] },
  });
  // The entry has to be listed before it can be installed: the gateway looks the id up first.
  assert.deepEqual(await reasons('package'), [['oracle', 'driver_missing']]);
  const told: string[] = [];
  assert.equal((await gateway.acquire('package', 'oracle', ({ message }) => told.push(message))).ok, true);
  assert.equal(told.length, 1);
  // Forgets the request of the successful installation, so that the last check sees only what the
  // refused ones ask.
  asked.length = 0;
  assert.equal((await gateway.acquire('package', 'left-pad; rm')).ok, false);
  // This one is on the list, but its kind has no way to install.
  assert.equal((await gateway.acquire('binary', 'ocr')).ok, false);
  assert.ok(!asked.includes('/v1/db/drivers/ensure'));
});

test('a connector that needs no more than a click is offered until it is there, unless the company locks them', async () => {
  const { company, connectors } = openConnectors();
  // The runtime answers nothing useful here, and connectors don't need it.
  const { gateway } = open({}, connectors);
  const offered = async () => (await gateway.enumerate('mcp')).filter(({ acquirable }) => acquirable);
  const [first] = await offered();
  assert.match(String(first?.id), /^preset:/);
  assert.equal((await gateway.acquire('mcp', String(first?.id))).ok, true);
  const id = String(first?.id).replace('preset:', '');
  // After the installation the entry is found under the bare id, and the offer with the prefix is
  // gone.
  assert.equal((await gateway.resolve('mcp', id))?.detail?.source, 'server');
  assert.equal(await gateway.resolve('mcp', `preset:${id}`), undefined);
  company({ connectors: { locked: true } });
  // A lock doesn't take the offers away. It shows when one is installed, as a refusal with a
  // message and not as a thrown error.
  const [next] = await offered();
  const answer = await gateway.acquire('mcp', String(next?.id));
  assert.deepEqual(answer, { ok: false, message: '连接器由企业策略管理，不能在本机修改' });
});

test('agents learn where a connector is, not the key in its address', async () => {
  const { connectors } = openConnectors();
  // The key stands both in the path and in the query, so cutting off the query alone wouldn't be
  // enough. Only the origin may remain.
  connectors.save({ id: 'maps', transport: { kind: 'http', url: 'https://maps.example/s/hunter2/sse?key=hunter2' } });
  assert.equal((await open({}, connectors).gateway.resolve('mcp', 'maps'))?.location, 'https://maps.example');
});

// Each row names the one form that is present and the forms that are then marked as not needed.
// With the launcher alone, none is marked.
for (const [there, optional] of [
  ['venv-python', ['pyinstaller', 'yelvo-api', 'embed-python']],
  ['pyinstaller', ['venv-python', 'embed-python']],
  ['embed-python', ['venv-python', 'pyinstaller']],
  ['launcher', []],
] as const) {
  test(`beside ${there}, ${optional.length} other forms of the agent are not needed`, () => {
    const ids = ['launcher', 'venv-python', 'pyinstaller', 'yelvo-api', 'embed-python'];
    // Every row starts with the reason "not_present", so an "alternate_layout" can only come from
    // markRuntimeLayouts.
    const rows = ids.map((id) => ({ id, name: id, available: id === there, enabled: true, reason: 'not_present' }));
    const unneeded = markRuntimeLayouts(rows).filter(({ reason }) => reason === 'alternate_layout');
    assert.deepEqual(
      unneeded.map(({ id }) => id),
      optional,
    );
  });
}

test('an entry without a name gets one that stays', () => {
  // The name is a hash of the text "{}": from 5381, times 33 plus 123 gives 177696, times 33 plus
  // 125 gives 5864093, which is "3horh" in base 36. Changing the hash would change such ids.
  assert.equal(idOf({}, 'id'), 'anon_3horh');
  // An empty field is passed over, and a number is turned into a string.
  assert.equal(idOf({ id: '', name: 7 }, 'id', 'name'), '7');
  assert.equal(idOf('file', 'id'), 'file');
});
