/*
 * Runs the scale-out executors against a real service with a scripted model, and checks what
 * becomes of helpers when the service dies, the run is cancelled or the money runs out. `openTeam`
 * puts the surroundings together, and `start` launches a run over the offers. The tests steer
 * helpers by the answers: a text lets one finish, `hangAfter` keeps it at work. The counter
 * `asked` tells when the wanted moment has come, so the tests wait for it before they step in.
 * `await using` shuts service and model down even when an assertion fails.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { startModelServer } from '../../../../agent/testing/modelServer.ts';
import { until } from '../../../../tests/until.ts';
import { silentLog } from '../../../base/log/log.ts';
import type { Loose } from '../../../base/loose.ts';
import { prepareStart } from '../../../core/engines/child/start.ts';
import { startRealService } from '../../../core/engines/worker/testing/realService.ts';
import type { ResolvedBrain } from '../../../core/models/settings/brain.ts';
import type { YelvoApiStatus } from '../../../core/runtime/service.ts';
import { ended } from '../engine/testing/scripted.ts';
import type { TokenUsage } from '../scale-out/dynamicRun.ts';
import { compare, launch, offers } from '../scale-out/testing/launch.ts';
import { HelperRuns } from './inFlight.ts';
import { buildScaleOutExecutors } from './members.ts';
import type { DynamicRunNeeds } from './needs.ts';

const skip = process.platform === 'win32';
/**
 * Goes with the seat cap of 2: requests 1 and 2 are the first pair of helpers, 3 and 4 the second.
 * The numbers in the assertions rest on that.
 */
const TEAM = 4;

type Answers = Parameters<typeof startModelServer>[0];

/** Helpers with the real service, whose model answers like this. */
async function openTeam(answers: Answers) {
  const model = await startModelServer(answers);
  const service = await startRealService();
  const { environment, home } = service.program;
  // The address is the scripted model's, so what helpers ask ends up in `model.requests`.
  const brain = { provider: 'custom', model: 'm', baseUrl: model.address, apiKey: 'key-1234567890' } as ResolvedBrain;
  const late: TokenUsage[] = [];
  const helperRuns = new HelperRuns();
  const needs: DynamicRunNeeds = {
    service: () => ({
      ...{ getBaseUrl: service.getBaseUrl, getBearerToken: service.getBearerToken },
      getStatus: () => service.getStatus() as YelvoApiStatus,
      restart: async () => service.restart(),
    }),
    helperRuns,
    ownEngine: {
      helperStart: () =>
        prepareStart({
          ...{ sessionId: 's', options: { brain }, environment: environment(), agentHome: home },
          ...{ takesSections: true, log: silentLog },
        }),
    },
    resolveBrainForRole: () => brain,
    applyModelOverride: (own) => own,
    runtimeState: { getConversationModeState: () => ({ mode: 'craft', allowed: ['craft'], options: [] }) as never },
    buildTurnFields: () => ({}),
    // Collects usage that is reported after the run has ended; the test of cancelling reads it.
    runTraces: () => ({ lateScaleOutUsage: async (_run, _node, spent) => void late.push(spent) }),
    // Says that others work on the service too, so it may not be restarted because of these
    // helpers.
    isServiceFree: () => false,
    log: silentLog,
  };
  const workflow = compare();
  const folder = mkdtempSync(join(tmpdir(), 'team-'));
  const executors = buildScaleOutExecutors(needs, { workflow, workFolder: async () => folder });
  const start = () => launch(executors, { workflow, input: { offers: offers.slice(0, TEAM) }, getSeatCap: () => 2 });
  return {
    ...{ model, service, helperRuns, late, start, executors },
    async [Symbol.asyncDispose]() {
      // The service goes first, since it is the one that calls the model.
      await service[Symbol.asyncDispose]();
      await model[Symbol.asyncDispose]();
    },
  };
}

/**
 * The offer's JSON is quoted once more inside the messages, hence `\W+`: `"id\":3` gives "3".
 * Without an offer the result is empty.
 */
const offerIn = (request: Loose) => /"id\W+(\d+)/.exec(JSON.stringify(request.messages))?.[1] ?? '';
const price = (request: Loose) => `offer ${offerIn(request)} is fair`;

test('after the death of the service helpers go on: nothing is done twice, and nothing is lost', { skip }, async () => {
  let asked = 0;
  const answer = (request: Loose) => {
    asked += 1;
    // The first two have their results, the others are at work.
    return asked === 3 || asked === 4 ? { hangAfter: 'offer' } : price(request);
  };
  // The same function for each request: the shared counter, not the place in the list, decides the
  // answer.
  await using team = await openTeam(Array(20).fill(answer));
  const { engine, run, last, asked: merges } = team.start();
  // Both hanging requests must have arrived before the kill, or the counts below would differ.
  await until(() => asked === 4);
  team.service.kill();
  await ended(engine, run);
  assert.equal(run.status, 'success');
  const done = team.model.requests.map(offerIn).toSorted();
  // Offers 1 and 2 had their results and are not asked again; 3 and 4 were cut off, so each is
  // asked a second time.
  assert.deepEqual(done, ['1', '2', '3', '3', '4', '4']);
  // The first merge must contain all four results, also those from before the kill.
  for (const id of ['1', '2', '3', '4']) assert.match(merges[0] ?? '', new RegExp(`offer ${id} is fair`));
  assert.deepEqual(last('done')?.missing, []);
});

test('helpers that nobody needs any more are stopped, and what they still took is booked', { skip }, async () => {
  let asked = 0;
  const answer = (request: Loose) => {
    asked += 1;
    // Requests 1 and 2 finish; from the third on they hang, so two helpers are at work when the
    // run is cancelled.
    return asked < 3 ? price(request) : { hangAfter: 'offer' };
  };
  await using team = await openTeam(Array(20).fill(answer));
  const { engine, run } = team.start();
  await until(() => asked === 4);
  engine.cancelRun(run.id);
  assert.equal(run.status, 'cancelled');
  // The run is cancelled at once, but its helpers stop later; their usage is complete only when
  // none is in flight.
  await until(() => team.helperRuns.inFlight.length === 0);
  assert.equal(team.late.length, 1);
  // The two that were finished, and what those at work had been sent.
  assert.ok((team.late[0]?.tokensIn ?? 0) > 20);
});

test('a board holds what was noted until nobody needs it', { skip }, async () => {
  // No answers are needed, as a board does not involve the model.
  await using team = await openTeam([]);
  const { boardDrop, boardRead, boardWrite } = team.executors;
  await boardWrite('team/1', 'lead:1', 'In euros');
  assert.deepEqual(await boardRead('team/1'), { 'lead:1': 'In euros' });
  await boardDrop('team/1');
  // A dropped board reads as empty instead of failing.
  assert.deepEqual(await boardRead('team/1'), {});
});

test('money that runs out stops helpers; once a person allows more, they go on', { skip }, async () => {
  let isGranted = false;
  let asked = 0;
  const answer = (request: Loose) => {
    asked += 1;
    return isGranted || asked < 3 ? price(request) : { hangAfter: 'offer' };
  };
  await using team = await openTeam(Array(20).fill(answer));
  const { engine, run } = team.start();
  // With the fourth request the money is gone, which the next look at the progress notices. The
  // grant in `decide` brings `remaining` back to 1 and also lets the model answer in full.
  team.helperRuns.watchSpending(run.id, {
    remaining: () => (isGranted || asked < 4 ? 1 : 0),
    decide: async () => {
      isGranted = true;
      return true;
    },
  });
  await ended(engine, run);
  // Six requests: two finished, two were stopped while hanging, and those two were asked again
  // after the grant.
  assert.deepEqual([run.status, isGranted, asked], ['success', true, 6]);
});
