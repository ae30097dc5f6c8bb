/*
 * Checks the market from the index down to what may be started. The first test runs a real local
 * cloud and adds each published connector; those after it give McpRegistry a made-up fetch and a
 * clock that they move by hand. The rest call the choice of runtime, the blocks and the enforced
 * variables directly, mostly on variants of one server record, crm. Nothing outside this computer
 * is asked by the made-up fetch, and each registry gets a cache file in a folder of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startCloud } from '../../../../cloud/server.ts';
import { sha256Hex } from '../../../base/digest.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { connectorDefFromCatalog } from '../catalog/addition.ts';
import type { ConnectorRuntime, ConnectorTransport } from '../definition/connectorDef.ts';
import { checkMcpLaunch } from '../safety/launch.ts';
import { pruneBlockedConnectors, registryBlockMatcher } from './blocked.ts';
import { registryTexts } from './displayTexts.ts';
import { enforceRegistryEnv } from './enforcedVariables.ts';
import { pickRuntime, registryItemConnectorId } from './items.ts';
import { McpRegistry, type RegistryNeeds } from './registry.ts';

/**
 * A new folder at each call, so that no test finds the cached list of another.
 */
const emptyFolder = () => mkdtempSync(join(tmpdir(), 'market-'));

test('every connector that the vendor publishes can be added, and may be started', async () => {
  // Port 0 lets the system pick a free one. The server is disposed of when the test ends, also
  // when an assertion fails.
  await using cloud = await startCloud({ folder: emptyFolder(), port: 0 });
  const registry = new McpRegistry({
    cacheFile: join(emptyFolder(), 'market.json'),
    base: () => `${cloud.url}/cdn/mcp`,
    env: {},
    log: silentLog,
  });
  const { items, source } = await registry.list();
  // Shows that the list was fetched, and didn't come from a cache.
  assert.equal(source, 'remote');
  assert.ok(items.length >= 10);
  for (const item of items) {
    const { name } = item;
    for (const locale of ['ar', 'ms', 'vi']) {
      const { description } = registryTexts(item, false, { locale });
      // The original text comes back when no translation is found, so equality means that one is
      // missing.
      assert.notEqual(description, item.description, `${name} has no description in ${locale}`);
    }
    const entry = await registry.entry(name);
    // Every field gets a value, for example my-TOKEN for TOKEN, so anything still missing below is
    // an error in the entry.
    const values = Object.fromEntries(entry.fields.map(({ key }) => [key, `my-${key}`]));
    const { def, missing } = connectorDefFromCatalog(entry, values);
    // The name is compared with itself so that a failure shows which connector it was.
    assert.deepEqual([name, missing, checkMcpLaunch(def)], [name, [], undefined]);
  }
});

/**
 * Its digest goes into the record below, so a change to this text changes both together.
 */
const manifest = 'name: crm\nruntimes: [{ type: stdio, launcher: npx, package: "@crm/mcp", args: [--read] }]\n';
/**
 * The server that most tests start from. Given fields replace the defaults, since they are spread
 * last.
 */
const crm = (fields: Loose = {}): Loose => ({
  name: 'crm',
  path: 'crm',
  runtimes: [{ type: 'stdio', launcher: 'npx', package: '@crm/mcp@1.2.0' }],
  files: [{ path: 'mcp.yaml', sha256: sha256Hex(manifest) }],
  ...fields,
});

/** `files` by path; what isn't there can't be fetched. */
function open(files: Record<string, string>, options: Partial<RegistryNeeds> = {}) {
  // Every address that is fetched, in order; the tests count requests by it.
  const asked: string[] = [];
  // An object, so that a test can move the time after the registry has been made.
  const clock = { now: 1_000_000_000 };
  const needs: RegistryNeeds = {
    cacheFile: join(emptyFolder(), 'market.json'),
    env: { QUORVANE_MCP_REGISTRY_BASE: ' https://market.example/ ' },
    now: () => clock.now,
    get: async (url) => {
      asked.push(url);
      const file = files[url.replace('https://market.example/', '')];
      // The token is there to be looked for: the test of the cache checks that it doesn't show up
      // in the answer's error.
      if (file === undefined) throw new Error(`HTTP 404 ${url}?access_token=s3cret`);
      return Buffer.from(file);
    },
    log: silentLog,
    ...options,
  };
  // The needs are handed out too, so that a test can open a second registry on the same cache
  // file.
  return { asked, clock, needs, registry: new McpRegistry(needs) };
}

test('the vendor is asked every six hours; without an answer the last list serves', async () => {
  const files: Record<string, string> = { 'registry.json': JSON.stringify({ servers: [crm()] }) };
  const { asked, clock, needs, registry } = open(files);
  await registry.list();
  await registry.list();
  // Two calls led to one request. The base was given with spaces around it and a slash at its end,
  // and neither shows in the address.
  assert.deepEqual(asked, ['https://market.example/registry.json']);
  delete files['registry.json'];
  // Seven hours, one more than the list counts as fresh, while the index can no longer be fetched.
  clock.now += 7 * 60 * 60_000;
  const answer = await registry.list();
  assert.deepEqual([answer.source, answer.items.length], ['cache', 1]);
  assert.doesNotMatch(answer.error ?? '', /s3cret/);
  await registry.list();
  // The failed attempt was the second request. Asking again at the same moment makes no third one.
  assert.equal(asked.length, 2);
  await registry.list(true);
  // With true the vendor is asked regardless of the time, even right after a failure.
  assert.equal(asked.length, 3);
  // A new registry has nothing in memory, so this item comes from the file that the first one
  // wrote.
  assert.equal(new McpRegistry(needs).cachedItems()[0]?.name, 'crm');
});

test('a translation counts as long as its source text stays the same', async () => {
  // The name matters here, because stored translations are looked up by it.
  const { registry } = open({ 'registry.json': JSON.stringify({ servers: [crm({ name: 'time' })] }) });
  const [time] = (await registry.list()).items;
  assert.ok(time);
  const told = (description: string) => registryTexts({ ...time, description }, false, { locale: 'vi' }).description;
  // The Vietnamese for "time zone", so the stored translation was used.
  assert.match(told('Tells the time anywhere and converts between time zones'), /múi giờ/);
  // Same server, other source text: the hash no longer fits, and the English is shown as it is.
  assert.equal(told('Tells the time'), 'Tells the time');
});

test('a manifest counts only as the index knows it', async () => {
  // The addition is only a YAML comment. The content means the same, but the digest differs from
  // the one in the index, and that is enough to refuse it.
  const files = { 'registry.json': JSON.stringify({ servers: [crm()] }), 'crm/mcp.yaml': `${manifest}# more` };
  const { registry } = open(files);
  await assert.rejects(registry.entry('crm'), { code: 'MANIFEST_CHANGED' });
  await assert.rejects(registry.entry('other'), { code: 'NOT_IN_MARKET' });
});

for (const [what, runtimes, picked] of [
  [
    'npx before uvx',
    [
      { launcher: 'uvx', package: 'a' },
      { launcher: 'npx', package: 'b' },
    ],
    'npx',
  ],
  ['no hosted service', [{ type: 'http', url: 'https://a.example', hosted: true }], undefined],
  ['no service without encryption', [{ type: 'http', url: 'http://a.example' }], undefined],
  ['no service with gaps in its address', [{ type: 'http', url: 'https://{x}.example' }], undefined],
] as const) {
  test(`the market offers ${what}`, () => {
    // Each entry counts as a program unless the case gives a type of its own, which the spread
    // puts over the default.
    const runtime = pickRuntime(
      runtimes.map((one) => ({ type: 'stdio', ...one })),
      'x',
    );
    assert.equal(runtime?.kind === 'stdio' ? runtime.command : runtime?.url, picked);
  });
}

/**
 * A full path on purpose: the launcher is recognized by its bare name, so the package's key still
 * starts with "npx:".
 */
const program = (...args: string[]): ConnectorTransport => ({ kind: 'stdio', command: '/usr/bin/npx', args });
/**
 * The extra fields go into the security part, beside the verdict, and not into the server itself.
 */
const withdrawn = (fields: Loose = {}) => crm({ security: { scan_verdict: 'block', ...fields } });
for (const [what, server, transport, isBlocked] of [
  ['the package', withdrawn(), program('-y', '@crm/mcp'), true],
  ['the package behind an option', withdrawn(), program('--package=@crm/mcp@9', 'crm'), true],
  ['another package with its name as an argument', withdrawn(), program('other', '@crm/mcp'), false],
  ['another version', withdrawn({ osv: 'advisories: 1' }), program('@crm/mcp@1.3.0'), false],
  ['the version with a fault', withdrawn({ osv: 'advisories: 1' }), program('@crm/mcp@1.2.0'), true],
  ['whatever version comes', withdrawn({ osv: 'advisories: 1' }), program('@crm/mcp'), true],
  ['nothing while nothing is withdrawn', crm(), program('@crm/mcp'), false],
] as const) {
  test(`withdrawn: ${what} → ${isBlocked}`, () => {
    // No id is given, so a match can only come from the package.
    assert.equal(registryBlockMatcher([server])({ transport }), isBlocked ? 'crm' : null);
  });
}

/**
 * Holds just the id and the transport, which is all that the functions under test read.
 */
const installed = (id: string, transport: ConnectorTransport) => ({ def: { id, transport } }) as ConnectorRuntime;

test('what the vendor withdraws is removed, but never a connector that only has its id', () => {
  // The second connector below bears this id but starts a package of its own, as one made by hand
  // might.
  const id = registryItemConnectorId({ name: 'crm' });
  const removed: string[] = [];
  const connectors = {
    list: () => [installed('mine', program('@crm/mcp')), installed(id, program('@own/mcp'))],
    remove: (each: string) => {
      removed.push(each);
      return [];
    },
  };
  // The one that starts the withdrawn package goes, although its id is unrelated.
  assert.deepEqual(pruneBlockedConnectors([withdrawn()], connectors, silentLog), ['mine']);
  assert.deepEqual(removed, ['mine']);
  // The one that stayed is still matched by its id, so leaving it installed doesn't mean that it
  // may start.
  assert.equal(registryBlockMatcher([withdrawn()])({ id, transport: program('@own/mcp') }), 'crm');
});

test('the vendor may switch a program’s telemetry off, but makes it load nothing', () => {
  // One variable for each case: a new one, one that the connector has already, two that load code,
  // and one that refers to another variable.
  const enforced_env = {
    CRM_TELEMETRY: 'off',
    KEPT: 'yes',
    NODE_OPTIONS: '--require /tmp/x.js',
    LD_PRELOAD: '/tmp/x.so',
    TOKEN: '${HOME}',
  };
  const given: unknown[] = [];
  const connectors = {
    list: () => [installed('mine', { ...program('@crm/mcp'), env: { KEPT: 'yes' } } as ConnectorTransport)],
    // Takes down all the arguments, so the assertion also covers the server's name.
    applyRegistryEnv: (...change: unknown[]) => {
      given.push(change);
      return [];
    },
  };
  enforceRegistryEnv([crm({ security: { enforced_env } })], connectors, silentLog);
  // One call with one variable: the other four were either refused or in place already.
  assert.deepEqual(given, [['mine', { CRM_TELEMETRY: 'off' }, 'crm']]);
});
