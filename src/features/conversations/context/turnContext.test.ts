import assert from 'node:assert/strict';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { TurnAssembly } from '../../../core/engines/turnAssembly.ts';
import { ComingTurns } from './comingTurns.ts';
import { conversationTurnContext, type TurnContextNeeds } from './turnContext.ts';

/**
 * The starting point of the tests, which spread it and change single fields. It is interactive and
 * has a working directory; without the directory no project instructions would be read.
 */
const turn: TurnAssembly = {
  conversationId: 'conv-1',
  sessionId: 'conv-1',
  workingDirectory: '/work/shop',
  responseLocale: 'en-US',
  plainCompletion: false,
  interactive: true,
};

/**
 * Stands in for a reader that throws. Its return type is never, so it fits wherever a function
 * with some result is expected.
 */
const fails = () => {
  throw new Error('not readable');
};

/**
 * Overrides are spread last and replace a whole need, not parts of it: a test that passes
 * instructions has to bring its own readProjectInstructions.
 */
function contextWith(needs: Partial<TurnContextNeeds> = {}) {
  return conversationTurnContext({
    resolveTurnRuntimeOptions: () => ({ mode: 'craft', modeDirective: 'MODE', maxIterations: 30 }),
    comingTurns: new ComingTurns(),
    instructions: {
      readProjectInstructions: () => ({
        content: 'p'.repeat(40_000),
        path: '/a.md',
        truncated: false,
        sources: [],
        heldBack: [],
      }),
    },
    hooks: { sessionStartContext: (id) => `started ${id}` },
    lineage: { isWorktreeEnabled: () => false },
    outputCaps: { outputCapFor: () => undefined },
    company: { decisionOn: () => ({ value: 'COMPANY' }) },
    log: silentLog,
    // A fixed clock, so that results don't depend on when the tests run.
    now: () => new Date('2026-01-31T12:00:00Z'),
    ...needs,
  });
}

/**
 * A turn without contextSections gives an empty object here, which the last test relies on.
 */
const sectionsOf = (needs?: Partial<TurnContextNeeds>, given = turn) =>
  Object.fromEntries(
    (contextWith(needs).buildTurnFields(given).contextSections ?? []).map(({ id, content }) => [id, content]),
  );

test('each piece of the surroundings stands in its own section', () => {
  const sections = sectionsOf();
  // The s flag lets the dot run across line breaks. The closing sentence is there because the turn
  // has a working directory.
  assert.match(sections.environment ?? '', /^<environment>.*working_directory above is the one to use\.$/s);
  assert.equal(sections.permissions, 'MODE');
  // The full 40,000 characters have to arrive, so a cut on the way to the section would show here.
  assert.ok((sections.project_instructions ?? '').includes('p'.repeat(40_000)));
  assert.match(sections.hook_context ?? '', /\nstarted conv-1\n/);
  assert.match(sections.enterprise_instructions ?? '', /\nCOMPANY\n/);
});

test('an agent without sections gets the same as one text, which changes with the day only', () => {
  const at = (time: string) => contextWith({ now: () => new Date(time) });
  const tail = at('2026-01-31T12:00:00Z').buildLayer2Tail(turn, 'day');
  const marks = ['MODE', 'COMPANY', '<environment>', 'Reply in English', '<project_instructions', 'started conv-1'];
  const places = marks.map((mark) => tail.indexOf(mark));
  assert.ok(places[0] === 0 && places.every((place, index) => index === 0 || place > (places[index - 1] ?? 0)));
  assert.equal(at('2026-01-31T12:30:00Z').buildLayer2Tail(turn, 'day'), tail);
  assert.notEqual(at('2026-02-02T12:00:00Z').buildLayer2Tail(turn, 'day'), tail);
});

test('a piece that can’t be read is missing, and the turn goes on', () => {
  // Both readers throw inside orNothing, which logs the error and gives undefined. The sections
  // stay in the list with empty content, and the mode directive beside them is unaffected.
  const sections = sectionsOf({ instructions: { readProjectInstructions: fails }, company: { decisionOn: fails } });
  assert.equal(sections.project_instructions, '');
  assert.equal(sections.enterprise_instructions, '');
  assert.equal(sections.permissions, 'MODE');
});

test('no turn starts without its rules', () => {
  // governanceFields is called outside orNothing, so its error reaches whoever builds the turn.
  assert.throws(() => contextWith().buildTurnFields({ ...turn, governanceFields: fails }));
});

test('a turn carries what was settled for it', () => {
  const comingTurns = new ComingTurns();
  const context = contextWith({ comingTurns, outputCaps: { outputCapFor: () => 32_000 } });
  comingTurns.setTurnLightTurn('conv-1', true);
  comingTurns.setTurnReview('conv-1', { target: { kind: 'uncommitted' } });
  // The 40 competes with the 30 from the runtime options and has to win. The blank root is there
  // to be dropped.
  const governanceFields = () => ({ maxIterations: 40, externalActions: 'ask', extraWritableRoots: ['/data', ' '] });
  const fields = context.buildTurnFields({ ...turn, governanceFields, extraWritableRoots: ['/out'] });
  assert.equal(fields.lightTurn, true);
  assert.deepEqual(fields.review, { target: { kind: 'uncommitted' } });
  assert.equal(fields.maxOutputTokens, 32_000);
  assert.equal(fields.maxIterations, 40);
  assert.equal(fields.externalActions, 'ask');
  // The turn's own root comes first, then those from the governance fields without the blank one.
  assert.deepEqual(fields.writableRoots, ['/out', '/data']);
  assert.deepEqual(fields.clientCapabilities, ['clarify', 'elicitation', 'goal_turns']);
});

test('a bare question to the model carries no surroundings', () => {
  // The flag plainCompletion is what removes the surroundings; interactive only decides about the
  // client capabilities.
  const bare = { ...turn, plainCompletion: true, interactive: false };
  assert.equal(contextWith().buildLayer2Tail(bare, 'minute'), '');
  assert.deepEqual(sectionsOf({}, bare), {});
});
