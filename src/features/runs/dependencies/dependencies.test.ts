/*
 * Runs steps of employees against a real dependency gate with a faked connector test, installer
 * and skill market, and checks what people are asked, what gets installed and what the step
 * returns. openStep wires it all up: work starts the step, a gate event fulfils the promise of
 * nextCard, and answer submits the card so that the step can go on. Ask for a card before doing
 * what brings it, since a card that nobody awaits is only noted in heard. The last test talks to a
 * gate of its own.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { DependencyRequest } from '../../../bridge/requests/taskRuns.ts';
import { openConnectors, tools, transport } from '../../connectors/testing/openConnectors.ts';
import type { ToolOutput } from '../../set-up/requirements/missing.ts';
import type { StepNeeds } from '../../set-up/requirements/ofStep.ts';
import type { StepContext, WorkflowExecutors } from '../../workflow/engine/executors.ts';
import { isStopped } from '../../workflow/stopped.ts';
import { MAX_DEPENDENCY_ROUNDS, withDependencyGate } from './executor.ts';
import { DependencyGate } from './gate.ts';
import { createDependencyServices } from './services.ts';
import { summarizeRunRequirements } from './summary.ts';

/**
 * The transport holds only this reference to the key. The same string reads the typed value back
 * in the connector test and stores one by hand.
 */
const REF = 'connector:tickets.KEY';
const tickets = {
  ...{ id: 'tickets', name: 'Tickets' },
  transport: { ...transport, env: { KEY: `\${secret:${REF}}` } },
};

type Turn = string | Error | { readonly reply: string; readonly calls: readonly ToolOutput[] };

/** A run with one step, whose employee does these turns one after the other. */
function openStep(config: StepNeeds, turns: readonly Turn[]) {
  const { connectors, secrets } = openConnectors({
    // The refusal repeats the key on purpose, so that a test can see it masked before it reaches a
    // card or the submit result.
    testConnector: async () =>
      secrets.get(REF) === 'right'
        ? tools('list')
        : { ok: false, tools: [], error: `401: ${secrets.get(REF)} is no key` },
  });
  connectors.save(tickets);
  /** All that a window, the transcript or the log gets to see. */
  const heard: string[] = [];
  // Waiting tests in order. Each card, new or announced again after a failed attempt, takes one of
  // them off the front.
  const asked: ((card: DependencyRequest) => void)[] = [];
  const gate = new DependencyGate({
    requested(card) {
      heard.push(JSON.stringify(card));
      asked.shift()?.(card);
    },
    resolved: () => void heard.push('resolved'),
  });
  // Python packages and skills share this list, so it also shows the order in which they were
  // installed.
  const installed: string[] = [];
  const services = createDependencyServices({
    connectors,
    catalog: () => [],
    registry: { cachedItems: () => [], list: async () => ({ items: [] }) as never, entry: () => assert.fail() },
    programs: () => ({ managed: true, uv: true }),
    // Every call makes a new empty folder, so what one call writes there can't be read through the
    // next.
    agentHome: () => mkdtempSync(join(tmpdir(), 'agent-home-')),
    installPython: async (name) => void installed.push(name),
    packageHub: {
      cachedCatalog: () => ({ items: [{ id: 'docs/pdf', name: 'PDF' }] }) as never,
      listInstalled: async () => [],
      download: async (_, id) => void installed.push(id) as never,
    },
    clearSkillFunnelCache: () => {},
    dataService: () => null,
    grants: { isSourceAllowed: () => true, noteSharedSources: () => {} },
    currentUser: () => undefined,
  });
  let calls: readonly ToolOutput[] = [];
  const told: (readonly string[] | undefined)[] = [];
  // A copy that shrinks with each turn. Tests get the same array, so its length tells how many
  // turns were never used.
  const left = [...turns];
  const inner = {
    async llmCall(_prompt: string, _roleId: string | undefined, step: StepContext) {
      told.push(step.executedTools);
      // Running out of turns fails the test instead of hanging it. Only a turn given as an object
      // leaves tool outputs and records "send(1)"; an error or a plain string ends before that.
      const turn = left.shift() ?? assert.fail('One turn too many');
      if (turn instanceof Error) throw turn;
      if (typeof turn === 'string') return turn;
      calls = turn.calls;
      step.recordExecutedTools(['send(1)']);
      return turn.reply;
    },
  } as Partial<WorkflowExecutors> as WorkflowExecutors;
  const allowed: string[] = [];
  const executors = withDependencyGate(inner, gate, {
    ...{ runId: () => 'run', services },
    workflow: { nodes: [{ id: 'a', type: 'llm_call', next: [], config: { ...config } as never }] },
    toolCalls: () => calls,
    // The executor calls this between rounds, so that outputs of an earlier turn don't count for
    // the next one.
    resetToolCalls: () => {
      calls = [];
    },
    note: (_, text) => void heard.push(text),
    allowConnector: (id) => void allowed.push(id),
    onSkipped: (_, note) => void heard.push(`skipped: ${note}`),
  });
  const stop = new AbortController();
  const step = { nodeId: 'a', nodeName: 'Report', signal: stop.signal, recordExecutedTools: () => {} } as never;
  return {
    ...{ allowed, connectors, gate, heard, installed, left, services, stop, told },
    work: () => executors.llmCall('Write', undefined, step, undefined),
    nextCard: () => new Promise<DependencyRequest>((resolve) => void asked.push(resolve)),
    answer: (action: string, values = {}) => gate.submit({ runId: 'run', nodeId: 'a', action, values }),
  };
}

/**
 * The form's keys are made by the gate, so tests read the first one from the schema. A card
 * without fields fails here.
 */
const fieldOf = (card: DependencyRequest) => Object.keys(card.schema.properties as object)[0] ?? assert.fail();

test('a step waits for the key that its connector lacks; the key stands nowhere', async () => {
  const { allowed, answer, gate, heard, nextCard, work } = openStep({ requires: ['connector:tickets'] }, ['done']);
  const asked = nextCard();
  const working = work();
  const field = fieldOf(await asked);
  const refused = await answer('apply', { [field]: 'sesame-open' });
  assert.equal(refused.ok, false);
  assert.equal(gate.list('run')[0]?.error, refused.error);
  // The first submit marks the card busy before it awaits anything, so the second finds it busy
  // and is turned down. Hence true, then false.
  const both = await Promise.all([answer('apply', { [field]: 'right' }), answer('apply', { [field]: 'right' })]);
  assert.deepEqual(
    both.map(({ ok }) => ok),
    [true, false],
  );
  assert.equal(await working, 'done');
  assert.deepEqual(allowed, ['tickets']);
  // The card went away when the step became ready, so a late answer is stale and changes nothing.
  assert.deepEqual(await answer('skip'), { ok: false, stale: true });
  assert.doesNotMatch(`${heard.join()}${refused.error}`, /sesame|right/);
});

test('a step that does without says so, and what was done all the same is kept', async () => {
  const calls = [{ toolName: 'terminal', output: 'sh: 1: pandocx: not found', status: 'error' }] as const;
  const { answer, heard, nextCard, work } = openStep({}, [{ reply: 'Half of it, for lack of pandocx', calls }]);
  const asked = nextCard();
  const working = work();
  await asked;
  assert.deepEqual(await answer('skip'), { ok: true });
  // The reply stays, after a remark on what was missing. The s flag lets the pattern run across
  // line breaks.
  assert.match(await working, /待配置.*pandocx.*Half of it/s);
  assert.match(heard.at(-1) ?? '', /^skipped: .*pandocx/);
});

test('what a turn lacked is installed after a yes; then the employee goes on, without doing things twice', async () => {
  const { answer, installed, nextCard, told, work } = openStep({}, [
    new Error("ModuleNotFoundError: No module named 'yaml'"),
    { reply: 'I need [[skill-request: docs/pdf]]', calls: [] },
    'done',
  ]);
  let asked = nextCard();
  const working = work();
  assert.equal((await asked).asks[0]?.confirm, true);
  assert.deepEqual(installed, []);
  // Ask for the next card before answering this one, because the second turn may bring it while
  // the answer is still being awaited.
  asked = nextCard();
  await answer('apply');
  assert.match((await asked).asks[0]?.title ?? '', /PDF/);
  await answer('apply');
  assert.equal(await working, 'done');
  assert.deepEqual(installed, ['PyYAML', 'docs/pdf']);
  // Turn one threw before recording anything, so turn two hears of no tools. Turn two recorded
  // "send(1)", and turn three is told so.
  assert.deepEqual(told, [undefined, undefined, ['send(1)']]);
});

test('a connector that works is given to whoever asks for it, once', async () => {
  const wish = 'I need [[connector-request: tickets]]';
  const { allowed, connectors, heard, work } = openStep({}, [wish, wish]);
  // With the right key stored beforehand, the connector passes its test and nobody has to be
  // asked: heard stays empty, without a card or a note.
  connectors.setSecret(REF, 'right');
  assert.equal(await work(), wish);
  assert.deepEqual([allowed, heard], [['tickets'], []]);
});

test('an employee who lacks ever more things isn’t helped for ever', async () => {
  const failing = [1, 2, 3, 4].map((at) => new Error(`ModuleNotFoundError: No module named 'module${at}'`));
  const { answer, left, nextCard, work } = openStep({}, failing);
  let asked = nextCard();
  // The rejection is caught from the start, because it comes while the loop below may still be
  // running.
  const working = assert.rejects(work(), /module3/);
  // With two rounds, module1 and module2 each get a card and a yes. The third turn fails for
  // module3, which is thrown on as it is, and the fourth error is left over. The card awaited last
  // never comes.
  for (let round = 0; round < MAX_DEPENDENCY_ROUNDS; round++) {
    await asked;
    asked = nextCard();
    await answer('apply');
  }
  await working;
  assert.equal(left.length, 1);
});

test('at the start people learn what they will be asked for', async () => {
  const { connectors, services } = openStep({}, []);
  connectors.save({ ...tickets, id: 'idle', name: 'Idle', transport, enabled: false });
  const node = (id: string, requires: readonly string[], isSystemPmo = false) =>
    ({ id, type: 'llm_call', next: [], config: { requires, isSystemPmo } }) as never;
  const nodes = [node('a', ['connector:tickets', 'python:yaml']), node('b', ['connector:idle'])];
  const told = await summarizeRunRequirements([...nodes, node('c', ['connector:none'], true)], services);
  // Exactly two lines fit: one for step a with Tickets, one for the connector that is switched
  // off. The system's own step c gets no line of its own.
  assert.match(told ?? '', /^[^\n]*「a」要[^\n]*Tickets[^\n]*\n[^\n]*Idle[^\n]*$/);
  // A Python package alone is no reason to announce anything beforehand.
  assert.equal(await summarizeRunRequirements([node('a', ['python:yaml'])], services), undefined);
});

test('a run that stops takes its cards away', async () => {
  // No turns are given, because the declared connector holds the step before the employee starts.
  // Reaching a turn would fail the test.
  const { gate, heard, nextCard, stop, work } = openStep({ requires: ['connector:tickets'] }, []);
  const asked = nextCard();
  const working = work();
  await asked;
  assert.equal(gate.hasPending('run'), true);
  stop.abort();
  await assert.rejects(working, isStopped);
  assert.deepEqual([gate.hasPending('run'), heard.at(-1)], [false, 'resolved']);
});

test('a run that ends takes its cards away, and no other run’s', async () => {
  const gate = new DependencyGate({ requested: () => {}, resolved: () => {} });
  const open = (runId: string) =>
    gate.confirmSkillInstall(
      { runId, nodeId: 'a', nodeName: 'A' },
      [{ id: 'x' }],
      async () => {},
      () => {},
    );
  // Both cards are open as soon as these calls return, for the gate sets them up before it first
  // waits. So the run can be dropped right away.
  const ended = assert.rejects(open('1'), isStopped);
  const other = open('2');
  gate.dropRun('1');
  await ended;
  // Both cards belong to a node "a", but the key also holds the run, so the card of run 2 is still
  // there to be skipped.
  await gate.submit({ runId: '2', nodeId: 'a', action: 'skip' });
  assert.equal(await other, 'skipped');
});
