/*
 * Runs the data gate and the preflight against a real HTTP server on the loopback address that
 * stands in for the runtime service. Each test calls needsWith first, which empties the shared
 * answers and the record of asked paths, then sets the answers it wants, then checks a small
 * workflow. Answers set before needsWith would be lost. Since answers and asked are shared by the
 * whole file, the tests have to run one after another, as node:test does by default.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import type { ModelPlace } from '../../../base/onPremises.ts';
import { resolveEffectiveBrain } from '../../../core/models/settings/brain.ts';
import type { NodeConfig, WorkflowDefinition } from '../document/definition.ts';
import { assertWorkflowDataSourcesReady, type DataGateNeeds } from './dataSources.ts';
import { type PreflightNeeds, workflowPreflight } from './preflight.ts';

/** The runtime service: what it answers by path, and what it was asked. */
const answers = new Map<string, unknown>();
/**
 * Filled in order of arrival, so a test can prove that a question was never put.
 */
const asked: string[] = [];
const server = createServer((request, response) => {
  const path = request.url ?? '';
  asked.push(path);
  const answer = answers.get(path);
  // A path without an answer gets status 500, so a test sets only what should work and everything
  // else counts as a failing service.
  response.writeHead(answer === undefined ? 500 : 200, { 'content-type': 'application/json' });
  // Port 0 lets the system choose a free one.
  response.end(JSON.stringify(answer ?? {}));
}).listen(0, '127.0.0.1');
// The port is known only once the server listens; before that address() gives null and getBaseUrl
// would fail.
await new Promise((resolve) => server.once('listening', resolve));
// An open server would keep the process from ending.
after(() => server.close());

const service = {
  getStatus: () => 'ready' as const,
  getBaseUrl: () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  getBearerToken: () => 'token',
};

/** Steps in a row, one for each entry. */
function workflowOf(...configs: readonly NodeConfig[]): WorkflowDefinition {
  // Two configs give start → s0 → s1 → end: the last step finds no following id and goes to the
  // end.
  const ids = configs.map((_, at) => `s${at}`);
  // The config is spread last, so an entry overrides the default role or goal. Steps that name no
  // role all share "writer" and count as one person.
  const steps = configs.map((config, at) => ({
    ...{ id: `s${at}`, type: 'llm_call' as const, name: `第 ${at + 1} 步`, next: [ids[at + 1] ?? 'end'] },
    config: { roleId: 'writer', goal: '写', ...config },
  }));
  const start = { id: 'start', type: 'start' as const, next: ['s0'] };
  return { id: 'w', name: 'w', version: 1, nodes: [start, ...steps, { id: 'end', type: 'end', next: [] }] };
}
const reads = (ref: string): NodeConfig => ({ dataSource: { kind: 'connector', ref } });

const brain = { provider: 'openai', model: 'gpt', baseUrl: 'https://models.example/v1' };
/**
 * Its host is none of the privateModelHosts below, so by default the model stands outside of the
 * company.
 */
const appConfig = { brain: { profiles: { default: brain } } };

function needsWith(
  changes: { allowed?: readonly string[] | null; isOffline?: boolean; place?: Partial<ModelPlace> } = {},
) {
  // Null for allowed means that the account isn't limited at all, unlike an empty list.
  const { allowed = null, isOffline = false, place = {} } = changes;
  answers.clear();
  // Emptied in place, because the server's handler holds on to this very array.
  asked.length = 0;
  // One entry for each masking plan. As the gate plans masking last, the length also tells whether
  // a workflow got through all earlier checks.
  const masked: unknown[] = [];
  const needs: DataGateNeeds & PreflightNeeds = {
    dataService: () => service,
    currentUser: () => undefined,
    grants: {
      allowedSourcesForCurrentUser: () => allowed,
      isSourceAllowed: (key, sources) => sources?.includes(key) ?? true,
      noteSharedSources: () => {},
    },
    models: {
      // place is spread last, so a test can move the model to another host and leave the rest of
      // the brain as it is.
      resolveBrainForRole: (roleId) => ({ ...resolveEffectiveBrain(appConfig, roleId), ...place }),
      applyModelOverride: (own, model) => ({ ...own, model }),
    },
    residency: { readResidencyPolicy: () => ({ noEgressSources: [], privateModelHosts: ['models.inside'] }) },
    loadResidency: async () => ({ forceMask: false, residency: 'any' }) as never,
    masking: { planMaskingForWorkflow: (...plan) => void masked.push(plan) },
    isOfflineEdition: () => isOffline,
    modelTiers: { tierWarningsForWorkflow: () => ['用的模型没通过体检'] },
    // Two seats, so that three roles are one too many.
    seatCap: () => 2,
  };
  return { needs, masked };
}

test('a workflow that reads no data is checked without asking anybody, and a model in doubt is named once', async () => {
  const { needs } = needsWith();
  const { ok, warnings, headcount } = await workflowPreflight(needs, workflowOf({}, {}));
  // An empty asked shows that no inventory was loaded, since neither step has a data source.
  assert.deepEqual([ok, headcount, asked], [true, ['writer'], []]);
  // Both steps get the same message from the stub, and the preflight keeps one issue per message.
  assert.equal(warnings.filter(({ code }) => code === 'model_tier_health').length, 1);
});

test('only too many people can be mended by merging them', async () => {
  const { needs } = needsWith();
  // Three people for two seats is the only error at first, so merging would help. The fourth step
  // below reads a database that isn't in the list, an error that merging can't mend.
  const people = ['a', 'b', 'c'].map((roleId) => ({ roleId }));
  assert.ok((await workflowPreflight(needs, workflowOf(...people))).canMergeRoles);
  answers.set('/v1/db/sources', { sources: ['sales'] });
  const also = await workflowPreflight(needs, workflowOf(...people, reads('db:gone')));
  assert.deepEqual([also.ok, also.canMergeRoles], [false, false]);
});

test('a service that answers only in part holds nothing up', async () => {
  const { needs, masked } = needsWith();
  // The list of databases answers 500, so nothing is known about which ones exist and "sales"
  // can't be called missing. Its own test succeeds, and the gate goes on to plan the masking.
  answers.set('/v1/db/sources/sales/test', { ok: true });
  await assertWorkflowDataSourcesReady(needs, workflowOf(reads('db:sales')));
  assert.equal(masked.length, 1);
  // An upload isn't read from the company's sources, so the gate returns before masking and the
  // count stays at 1.
  await assertWorkflowDataSourcesReady(needs, workflowOf({ dataSource: { kind: 'upload' } }));
  assert.equal(masked.length, 1);
});

test('a database that doesn’t answer is named once, with the first step that reads it', async () => {
  const { needs, masked } = needsWith();
  answers.set('/v1/db/sources', { sources: ['a b'] });
  // The name has a space, and the server sees the path encoded; an unencoded key would never
  // match.
  answers.set('/v1/db/sources/a%20b/test', { ok: false, error: 'wrong password' });
  await assert.rejects(
    assertWorkflowDataSourcesReady(needs, workflowOf(reads('db:a b'), reads('db:a b'))),
    ({ message }: Error) =>
      message.includes('第 1 步') && !message.includes('第 2 步') && message.includes('wrong password'),
  );
  // The gate throws at the unreachable database, before any masking is planned.
  assert.equal(masked.length, 0);
});

test('whatever is not granted is refused before it is tried', async () => {
  const { needs } = needsWith({ allowed: ['db:sales'] });
  answers.set('/v1/erp/status', { configured: true });
  const refused = assertWorkflowDataSourcesReady(needs, workflowOf(reads('db:sales'), reads('erp:')));
  await assert.rejects(refused, { code: 'WORKFLOW_DATA_NOT_READY' });
  // The refused erp source also keeps the granted "sales" from being tested, because grants are
  // settled for all sources first.
  assert.ok(!asked.some((path) => path.endsWith('/test')));
});

test('of seven faults five are told, and how many more there are', async () => {
  const { needs } = needsWith();
  // An empty list is an answer, unlike a failure: now each of the seven databases is known to be
  // missing.
  answers.set('/v1/db/sources', { sources: [] });
  const workflow = workflowOf(...Array.from({ length: 7 }, (_, at) => reads(`db:d${at}`)));
  await assert.rejects(assertWorkflowDataSourcesReady(needs, workflow), ({ message }: Error) => {
    const lines = message.split('\n');
    // 7 faults less the 5 that are told leave the 2 in the last line.
    return lines.length === 7 && lines.at(-1) === '……另有 2 处';
  });
});

for (const [host, isOwn] of [
  ['https://models.example/v1', false],
  ['https://a.models.inside/v1', true],
  ['http://127.0.0.1:1234/v1', true],
] as const) {
  test(`the offline edition ${isOwn ? 'works with' : 'refuses'} a model at ${host}`, async () => {
    const { needs } = needsWith({ isOffline: true, place: { baseUrl: host } });
    // The workflow reads no data, which shows that the offline check comes before the gate's early
    // return.
    const checked = assertWorkflowDataSourcesReady(needs, workflowOf({}));
    if (isOwn) await checked;
    else await assert.rejects(checked, /离线版只能调用/);
  });
}
