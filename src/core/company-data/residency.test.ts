/*
 * Checks which models count as the company's own, how the residency policy is kept on disk, and
 * what a workflow's plan makes of both. The policy tests work on real files, each in a fresh
 * temporary folder. The planning test at the end shares one small graph and one policy, and each
 * of its checks changes a single condition against the usual context.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { endpointIsOnPrem, hostOf, type ModelPlace } from '../../base/onPremises.ts';
import { AccountScope } from '../accounts/accountScope.ts';
import { checkOfflineEndpoints, planWorkflowResidency, ResidencyPolicies } from './residency.ts';

// User, port, path and brackets fall away, while the colons of a bare IPv6 address aren't taken
// for a port.
for (const [address, host] of [
  ['https://ann:pw@[fd00::1]:8443/v1?x=1', 'fd00::1'],
  ['llm.example.com:8000', 'llm.example.com'],
  ['fd00::1', 'fd00::1'],
  ['', ''],
] as const) {
  test(`"${address}" leads to "${host}"`, () => assert.equal(hostOf(address), host));
}

test('only this computer and the hosts that were named are the company’s own', () => {
  const isOwn = (baseUrl: string) => endpointIsOnPrem({ baseUrl }, ['example.com']);
  const own = ['http://127.0.0.9/v1', 'http://[::1]:1', 'https://llm.example.com', 'https://EXAMPLE.com/v1'];
  // The first only ends in the same letters, without a dot before them; the third merely begins
  // with the named host. An address in a private network isn't the company's own until it is
  // named.
  const others = ['https://badexample.com', 'http://192.168.1.5', 'https://example.com.evil.org', ''];
  assert.deepEqual([...own, ...others].filter(isOwn), own);
  assert.equal(endpointIsOnPrem({ provider: ' Ollama ' }), true);
});

test('the policy keeps only what names a source or a host', () => {
  const policies = new ResidencyPolicies(new AccountScope(mkdtempSync(join(tmpdir(), 'residency-'))));
  // ' db:a ' is the same as 'db:a' once trimmed, 'db:' names nothing, and 'file:' is no known
  // kind. Of the hosts, the first two are one in lower case, and the last two hold a colon.
  const written = policies.writeResidencyPolicy({
    noEgressSources: ['db:a', ' db:a ', 'db:', 'file:b', 'erp:*'],
    privateModelHosts: ['LLM.example.com', 'llm.example.com', 'a.b:80', 'https://x'],
  });
  assert.deepEqual(written, { noEgressSources: ['db:a', 'erp:*'], privateModelHosts: ['llm.example.com'] });
  assert.deepEqual(policies.readResidencyPolicy(), written);
});

test('a policy that was lost lets nothing out until somebody decides anew', () => {
  const scope = new AccountScope(mkdtempSync(join(tmpdir(), 'residency-')));
  const path = scope.accountPath('data-residency.json');
  // A new object for each reading, as after a restart, so that the answer must come from the disk.
  const marks = () => new ResidencyPolicies(scope).readResidencyPolicy().noEgressSources;
  assert.deepEqual(marks(), []);
  // A folder in the file's place can't be read as a file.
  mkdirSync(path, { recursive: true });
  assert.deepEqual(marks(), ['*']);
  rmdirSync(path);
  writeFileSync(path, '{"noEgressSources":["db:a"');
  // Read twice, because the first reading writes the block down; the second must still find it,
  // though the damaged text is gone.
  assert.deepEqual([marks(), marks()], [['*'], ['*']]);
  new ResidencyPolicies(scope).writeResidencyPolicy({ noEgressSources: [], privateModelHosts: [] });
  assert.deepEqual(marks(), []);
});

const node = (id: string, type: string, ...next: string[]) => ({ id, type, next });
/**
 * The steps form a loop, read to ask and back, so the walk has to end by itself. Nothing leads to
 * 'apart', which therefore never sees the data.
 */
const workflow = {
  nodes: [
    node('read', 'tool_call', 'own', 'ask'),
    node('own', 'llm_call', 'ask'),
    node('ask', 'llm_call', 'read'),
    node('apart', 'llm_call'),
  ],
};
const models: Readonly<Record<string, ModelPlace>> = { own: { baseUrl: 'http://10.0.0.5/v1' } };
const modelFor = ({ id }: { readonly id: string }) =>
  models[id] ?? { baseUrl: 'https://api.example.org', model: 'big' };
const references = [{ nodeId: 'read', nodeName: 'Read', ref: { type: 'db', name: 'sales' } }];
const policy = { noEgressSources: ['db:sales'], privateModelHosts: [] as readonly string[] };

test('a workflow is stopped where an outside model would see data that must stay, and masked for all others', () => {
  const usual = { references, modelFor, policy, residency: 'auto', forceMask: false } as const;
  const stopped = (context: Partial<typeof usual> | object) =>
    planWorkflowResidency(workflow, { ...usual, ...context });
  assert.deepEqual(
    stopped({}).issues.map(({ nodeId }) => nodeId),
    ['own', 'ask'],
  );
  assert.deepEqual(stopped({ residency: 'private' }).publicNodes, ['ask']);
  assert.deepEqual(stopped({ policy: { ...policy, privateModelHosts: ['10.0.0.5'] } }).publicNodes, ['ask']);
  // Without a marked source nothing is stopped, but outside models still see company data, hence
  // the mask.
  const { issues, mask } = stopped({ policy: { noEgressSources: [], privateModelHosts: [] } });
  assert.deepEqual([issues, mask], [[], true]);
  assert.equal(stopped({ references: [] }).mask, false);
  // This check ignores where data flow, so 'apart' is reported as well.
  const offline = checkOfflineEndpoints(workflow, { modelFor, privateHosts: ['10.0.0.5'] });
  assert.deepEqual(
    offline.map(({ nodeId }) => nodeId),
    ['ask', 'apart'],
  );
});
