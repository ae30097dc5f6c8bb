/*
 * Runs `runPlainGeneration` from end to end with a fake model, a fake generator and a temporary
 * folder for what it keeps. `planner` builds these and records the questions to the model, the
 * calls to the generator and the roles installed. The tests mostly plan the same goal several
 * times and compare those counts, which shows what was reused, what was resumed and what was done
 * anew. The last ones break the work off while the generator is running.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { silentLog } from '../../../base/log/log.ts';
import type { AppConfig } from '../../../core/accounts/appConfig.ts';
import { ModelRegistry } from '../../../core/models/catalog/registry.ts';
import { resolveEffectiveBrain } from '../../../core/models/settings/brain.ts';
import type { GeneratedWorkflow } from '../../workflow/generation/generate.ts';
import { isGenerationRestart } from '../../workflow/generation/interjection.ts';
import { workflow } from '../testing/tasks.ts';
import { type GenerationExtras, type PlainGenerationRequest, runPlainGeneration } from './plainGeneration.ts';

/**
 * The workflow is cloned, so no test can change the shared one. There is no `coverage` unless a
 * test gives it, which stands for steps that nobody checked.
 */
const generated = (fields: Partial<GeneratedWorkflow> = {}): GeneratedWorkflow => ({
  workflow: structuredClone(workflow),
  members: ['general_assistant'],
  mended: [],
  parallelStats: {} as GeneratedWorkflow['parallelStats'],
  ...fields,
});

/** As if every demand were seen to by the first step. */
const covered = ({ coverage }: GenerationExtras) =>
  generated(
    coverage && {
      coverage: {
        items: coverage.items.map((item) => ({ ...item, nodeIds: ['collect'] })),
        ...{ map: new Map(), uncovered: [], checked: true, members: [], added: [], rounds: 0 },
      },
    },
  );

/** Plans with a model that finds a demand in each line that says "要求". */
function planner(fields: Partial<PlainGenerationRequest> = {}, onAsk: (prompt: string) => void = () => {}) {
  // A new folder for each planner, so plans are found again within a test but not across tests.
  const home = mkdtempSync(join(tmpdir(), 'plans-'));
  const appConfig: AppConfig = { brain: { profiles: { default: { provider: 'openai', model: 'gpt-5.2' } } } };
  const asked: string[] = [];
  const calls: GenerationExtras[] = [];
  const installed: (readonly string[])[] = [];
  // The handler registered last, or null when the work has let go of it.
  let abort: (() => void) | null = null;
  const answer = (prompt: string) => {
    const lines = [...prompt.matchAll(/^L(\d+): (.*要求.*)$/gm)];
    return JSON.stringify(lines.map(([, line, text]) => ({ kind: 'need', text, lineFrom: Number(line) })));
  };
  const needs = {
    scope: { accountPath: (...names: string[]) => join(home, ...names) },
    ensureRolesInstalled: async (roleIds: readonly string[]) => void installed.push(roleIds),
    llm: {
      appConfig,
      log: silentLog,
      modelRegistry: new ModelRegistry(appConfig),
      resolveBrainForRole: (roleId: string) => resolveEffectiveBrain(appConfig, roleId),
      applyModelOverride: <Brain>(brain: Brain) => brain,
      resolveSessionProvider: () => undefined,
      yelvoApiBridge: {
        chatCompletionsForText: async ({ messages = [] }: { messages?: readonly { content: string }[] }) => {
          const prompt = messages.map(({ content }) => content).join('\n');
          asked.push(prompt);
          // Called before the answer is made: a test that throws here makes this question to the
          // model fail.
          onAsk(prompt);
          return answer(prompt);
        },
        deleteConversation: async () => {},
      },
    },
  };
  // What is given to one call wins over the planner's own fields, and those win over the defaults.
  // A test that brings its own `generate` has to add to `calls` itself.
  const plan = (more: Partial<PlainGenerationRequest> = {}) =>
    runPlainGeneration(needs, {
      requirement: '写一份周报',
      registerAbort: (given) => {
        abort = given;
      },
      generate: async (extras) => {
        calls.push(extras);
        return covered(extras);
      },
      ...{ quota: 3, department: '' },
      ...fields,
      ...more,
    });
  return { plan, asked, calls, installed, stop: () => abort?.(), isBound: () => abort !== null };
}

/**
 * Thirty demands in lines that all differ, the first being "1. 要求 1：完成甲甲甲甲0".
 */
const many = Array.from(
  { length: 30 },
  (_, at) => `${at + 1}. 要求 ${at + 1}：完成${'甲乙丙丁戊己庚辛壬癸'.charAt(at % 10).repeat(4)}${at}`,
);

test('a short goal asks the model once, and the same goal not again', async () => {
  const { plan, asked, calls, installed, isBound } = planner();
  const first = await plan();
  // The generator is called, but a goal this short needs no question to the model for its
  // checklist. The abort handler must be gone at the end.
  assert.deepEqual([first.cache, first.checklist.origin, asked.length, isBound()], ['saved', 'short', 0, false]);
  assert.deepEqual(Object.keys(calls[0] ?? {}), ['registerAbort']);
  const again = await plan();
  // The hit leaves the generator alone, but installs the roles of the kept plan, since they may
  // have gone since it was made.
  assert.deepEqual([again.cache, calls.length, installed], ['hit', 1, [['general_assistant']]]);
  assert.match(again.tasks[0]?.gen.workflow.id ?? '', /^wf_[0-9a-z]+_[0-9a-z]{1,6}$/);
  assert.deepEqual(again.tasks[0]?.items, first.tasks[0]?.items);
  // The quota is part of the key, so another quota finds no earlier plan.
  assert.equal((await plan({ quota: 4 })).cache, 'saved');
  assert.equal((await plan({ regenerate: true })).cache, 'saved');
});

test('many demands become several tasks, each with its own', async () => {
  const { plan, calls } = planner({ requirement: many.join('\n') });
  const { tasks } = await plan();
  assert.deepEqual(
    tasks.map(({ items }) => items.length),
    [15, 15],
  );
  assert.ok(tasks[1]?.phase?.brief.includes('要求 30'));
  assert.ok(calls.every(({ skipLibrary }) => skipLibrary));
  // Ids count through the whole goal, and the first brief ends where the second task begins, after
  // the fifteenth demand.
  assert.ok(calls[0]?.requirementsBrief?.includes('R015') && !calls[0].requirementsBrief.includes('R016'));
});

test('later words are said apart, and their demands are read too', async () => {
  const { plan, asked } = planner({ supplements: ['要求只看国内'] });
  const { text, tasks } = await plan();
  assert.equal(text, '写一份周报\n补充要求（按先后）：\n要求只看国内');
  assert.equal(asked.filter((prompt) => prompt.includes('[task:checklist]')).length, 1);
  assert.equal(tasks[0]?.items[0]?.source[0]?.lineFrom, 3);
});

test('a plan that was broken off goes on where it was', async () => {
  const { plan, asked, calls } = planner({ requirement: many.join('\n') });
  const generate = async (extras: GenerationExtras) => {
    // `push` returns the new length, so the second call fails: the first task is done and the
    // second isn't.
    if (calls.push(extras) === 2) throw new Error('no connection');
    return covered(extras);
  };
  await assert.rejects(plan({ generate }), /no connection/);
  const questions = asked.length;
  const { tasks } = await plan({ generate });
  // Three calls in all: the first task, the failed second and its repetition. The number of
  // questions hasn't grown, so the checklist was resumed too.
  assert.deepEqual([tasks.length, calls.length, asked.length], [2, 3, questions]);
});

test('what couldn’t be read is read again in the next try', async () => {
  const sections = [1, 2].map((number) => `# 部分 ${number}\n要求 ${number}\n${'背景'.repeat(3500)}`);
  let isDown = true;
  const { plan } = planner({ requirement: sections.join('\n\n') }, (prompt) => {
    // Only the section with the first demand can't be read. The generator has to fail as well,
    // because a finished plan would clear the progress that the second try starts from.
    if (isDown && prompt.includes('要求 1')) throw new Error('no connection');
  });
  const generate = async (extras: GenerationExtras) => {
    if (isDown) throw new Error('no connection');
    return covered(extras);
  };
  await assert.rejects(plan({ generate }), /no connection/);
  isDown = false;
  const [task] = (await plan({ generate })).tasks;
  assert.deepEqual([task?.items.map(({ text }) => text), task?.omittedSections], [['要求 1', '要求 2'], []]);
});

test('a plan whose steps nobody could check takes the place of the last one, but isn’t used again', async () => {
  const { plan, calls } = planner({ requirement: many.join('\n') });
  const unchecked = async (extras: GenerationExtras) => {
    calls.push(extras);
    return generated();
  };
  assert.equal((await plan()).cache, 'saved');
  assert.equal((await plan({ regenerate: true, generate: unchecked })).cache, 'skipped');
  // Each plan takes two calls, one for each task, so six mean that this third one was made anew.
  // The skipped plan wasn't kept, and it removed the first one.
  assert.deepEqual([(await plan()).cache, calls.length], ['saved', 6]);
});

for (const when of ['while the generator’s turn runs', 'when that turn has ended and its result is checked'] as const) {
  test(`whoever adds a word ${when} ends all of it`, async () => {
    const ended: string[] = [];
    const { plan, stop, calls } = planner();
    const generate = async (extras: GenerationExtras) => {
      calls.push(extras);
      // As a real generator does, this registers its own handler while its turn runs. `stop` must
      // then end both the turn and the work around it.
      extras.registerAbort(() => ended.push('turn'));
      // Null says that the turn is over. The work around it must still be stoppable, but the
      // handler of the turn may not run again.
      if (when.startsWith('when')) extras.registerAbort(null);
      stop();
      throw new Error('The operation was aborted');
    };
    // The generator fails with an error of its own, yet the caller must get the one that asks for
    // a new start.
    await assert.rejects(plan({ generate }), isGenerationRestart);
    assert.deepEqual(ended, when.startsWith('while') ? ['turn'] : []);
  });
}
