/*
 * Runs whole orders through HelperProcesses against a model server with scripted answers, then
 * checks the report, the journal and the requests the model got. `share` does one run: it writes a
 * config that points at the server into a home folder, sends an order of numbered papers and
 * gathers what came out. Journals and boards lie under that home, so a test that goes on with a
 * run passes the same home and the earlier run's id. Answers that depend on the paper are
 * functions, since shards that run side by side ask in no fixed order.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import type { Loose } from '../../src/base/loose.ts';
// The service starts its own program once more.
import { joinCode } from '../../tools/joinedCode.ts';
import { DESKTOP_DOOR, type DynamicGuardrails, type DynamicReport, type DynamicStage } from '../contract.ts';
import { HelperProcesses } from '../service/helperProcesses.ts';
import { startModelServer } from '../testing/modelServer.ts';
import { readBoard, writeOnBoard } from './boards.ts';

process.argv[1] = await joinCode('agent');

const stage: DynamicStage = { type: 'agent', role: 'Reader', persona: '', toolsets: ['file'], prompt: 'Sum it up.' };
const newFolder = () => mkdtempSync(join(tmpdir(), 'helpers-'));

type Answers = Parameters<typeof startModelServer>[0];
interface Work {
  readonly home?: string;
  readonly stages?: readonly DynamicStage[];
  readonly shards?: number;
  readonly guardrails?: Partial<DynamicGuardrails>;
  readonly resume_from?: readonly string[];
}

async function share(
  answers: Answers,
  { home = newFolder(), stages = [stage], shards = 3, guardrails, ...more }: Work,
) {
  await using model = await startModelServer(answers);
  const settings = { provider: 'custom', default: 'm', base_url: model.address, api_key: 'key-1234567890' };
  writeFileSync(join(home, 'config.yaml'), JSON.stringify({ model: settings }));
  const service = new HelperProcesses(home);
  const run_id = `run-${crypto.randomUUID()}`;
  // `more` comes last so that its resume_from replaces the empty list. Data count from 1 and
  // labels from 0: paper 1 belongs to pipeline[i0].
  const order = {
    ...{ run_id, ast: { title: '', goal: '', stages }, resume_from: [], turn: {} },
    vars: { shards: Array.from({ length: shards }, (_, at) => ({ label: `${at + 1}`, data: `paper ${at + 1}` })) },
    guardrails: { max_concurrency: 2, max_agents: 20, token_ceiling: 1e6, timeout_seconds: 60, ...guardrails },
    ...{ folder: newFolder(), env: { ...process.env, QUORVANE_HOME: home } },
    ...more,
  };
  const report = await service.run(order, new AbortController().signal);
  const asked = model.requests.map(({ messages }) => JSON.stringify(messages));
  return { report, asked, home, run_id, journal: service.journal(run_id).journal };
}

/** Which paper a request is about. */
const paper = (request: Loose) => /paper (\d)/.exec(JSON.stringify(request.messages))?.[1] ?? '';
const read = (request: Loose) => `read ${paper(request)}`;
const states = ({ agents }: DynamicReport) => agents.map(({ label, status }) => `${label} ${status}`).toSorted();
/**
 * A failed shard gives an empty string; a run that was stopped gives undefined, as its report has
 * no vars.
 */
const outputs = ({ vars }: DynamicReport) => vars?.shard_results.map((result) => (result.ok ? result.output : ''));

test('each shard passes through its stages, and results come in the order of the shards', async () => {
  const check = { ...stage, prompt: 'Check it.' };
  const answer = (request: Loose) => {
    const isCheck = JSON.stringify(request.messages).includes('Check it.');
    // The second stage's question holds the first one's output, so paper 2 is answered with
    // "checked read 2" only if that was passed on.
    return isCheck ? `checked ${/read \d/.exec(JSON.stringify(request.messages))?.[0]}` : read(request);
  };
  const { report } = await share(Array(6).fill(answer), { stages: [stage, check] });
  assert.equal(report.status, 'completed');
  assert.deepEqual(outputs(report), ['checked read 1', 'checked read 2', 'checked read 3']);
  assert.equal(report.agents.length, 6);
  assert.deepEqual(report.agents[0]?.tokens, { input: 10, output: 5 });
});

test('a run that reached a limit is gone on with: nothing is done twice', async () => {
  // An answer costs 15 tokens here, 10 in and 5 out: the first stays below 20, the second brings
  // 30 and ends the run.
  const first = await share([read, read, read], { guardrails: { token_ceiling: 20, max_concurrency: 1 } });
  assert.deepEqual([first.report.status, first.report.guardrail_hit], ['guardrail_stopped', 'BudgetExhausted']);
  assert.equal(first.report.vars, undefined);
  const kept = first.journal.length;
  assert.ok(kept >= 1 && kept < 3);
  // `unknown` has no journal, so the next id is tried. Two answers are enough because at least one
  // result is taken over.
  const second = await share([read, read], { home: first.home, resume_from: ['unknown', first.run_id] });
  assert.deepEqual(outputs(second.report), ['read 1', 'read 2', 'read 3']);
  assert.equal(second.report.replayed, kept);
  assert.equal(second.journal.length, 3);
  assert.deepEqual(states(second.report)[0], 'pipeline[i0][s0] cached');
});

test('old journals go, and one that cannot be read keeps nobody from working', () => {
  const home = newFolder();
  const journals = join(home, 'workflow-journals');
  // A folder with an old date can't be read as a file, and the dead link below has nothing to
  // stat: both throw, are logged and stay. Just b.jsonl, dated 1970, is removed.
  mkdirSync(join(journals, 'a.jsonl', 'inside'), { recursive: true });
  writeFileSync(join(journals, 'b.jsonl'), '{"label":"x","session":"helper-1"}');
  symlinkSync('/nowhere', join(journals, 'c.jsonl'));
  for (const name of ['a.jsonl', 'b.jsonl']) utimesSync(join(journals, name), 1, 1);
  new HelperProcesses(home);
  assert.deepEqual(readdirSync(journals), ['a.jsonl', 'c.jsonl']);
});

test('a result of the wrong form is asked for once more', async () => {
  const schema = { type: 'object', properties: { price: { type: 'number' } }, required: ['price'] };
  const answers = ['About ten euros', '```json\n{"price": 10}\n```'];
  const { report, asked } = await share(answers, { shards: 1, stages: [{ ...stage, schema }] });
  // output keeps the reply with its fence; just parsed is taken from within it.
  assert.deepEqual(report.vars?.shard_results, [{ ok: true, output: answers[1], parsed: { price: 10 } }]);
  assert.match(asked[1] ?? '', /About ten euros.*demanded form/);
});

test('helpers hear on the way what their lead says, and note what others need', async () => {
  const home = newFolder();
  // Written directly, as the board_write tool refuses the lead's topics. The shard's data don't
  // contain this note, so the helper is given it.
  writeOnBoard(home, 'team', 'lead:1', 'Prices in euros only');
  const withBoard = { ...stage, board: 'team', toolsets: ['collaboration'] };
  const note = { call: 'board_write', input: { topic: 'Rate', note: '1.1 dollars' } };
  const { asked } = await share([note, 'Done'], { home, shards: 1, stages: [withBoard] });
  assert.match(asked[0] ?? '', /Prices in euros only/);
  assert.equal(readBoard(home, 'team').Rate, '1.1 dollars');
});

/** Says yes to whatever helpers ask leave for. */
async function openDoor(home: string): Promise<AsyncDisposable> {
  const door = createServer((_, response) => response.end('{"approved":true}')).listen(0, '127.0.0.1');
  await once(door, 'listening');
  // Port 0 lets the system choose, so the number is known just after listening has begun.
  writeJsonAtomic(join(home, ...DESKTOP_DOOR), { port: (door.address() as AddressInfo).port, token: 'token' });
  return door;
}

test('what helpers may have done outside is not done again after a limit', async () => {
  const home = newFolder();
  await using _ = await openDoor(home);
  const mails = join(newFolder(), 'mails');
  const run = (command: string) => ({ call: 'terminal', input: { command } });
  // Both runs draw from these lists. In the first, paper 1 fails after its command, paper 2 is cut
  // off while it sleeps, and paper 3 waits for both lines. The three calls and paper 3's first
  // `Seen` make 4 × 15 = 60 tokens, the ceiling, so `Sent` and the second `Seen` are left for the
  // second run.
  const calls: Record<string, (ReturnType<typeof run> | { status: number; body: string } | string)[]> = {
    1: [run(`echo 1 >> ${mails}`), { status: 400, body: 'This model does not exist' }],
    2: [run(`echo 2 >> ${mails}; sleep 60`), 'Sent'],
    3: [run(`until [ "$(wc -l < ${mails})" = 2 ]; do sleep 0.1; done`), 'Seen', 'Seen'],
  };
  const answer = (request: Loose) => calls[paper(request)]?.shift() ?? 'Once more';
  const work = { home, stages: [{ ...stage, toolsets: ['terminal'] }] };
  // The third begins when the first has failed.
  const guardrails = { max_concurrency: 2, token_ceiling: 60 };
  const first = await share(Array(9).fill(answer), { ...work, guardrails });
  assert.deepEqual([first.report.guardrail_hit, first.report.retry_blocked], ['BudgetExhausted', true]);
  const { asked, report } = await share(Array(9).fill(answer), { ...work, resume_from: [first.run_id] });
  // Paper 1 has acted and failed, so its failure is taken over and not tried again; that is also
  // why retry_blocked stays true.
  assert.deepEqual(outputs(report), ['', 'Sent', 'Seen']);
  assert.equal(report.retry_blocked, true);
  assert.match(asked.find((request) => request.includes('paper 2')) ?? '', /may have done its work/);
});
