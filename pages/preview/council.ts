// A council of scripted models that need a moment for each word; the second one doesn't answer. A question that begins with
// "long" takes until somebody stops it. And tiers to choose for.

import type { Council, CouncilAnswer } from '../../src/bridge/requests/council.ts';
import type { ModelOfProvider } from '../../src/bridge/requests/models.ts';
import type { ModelTiersView, TierView } from '../../src/bridge/requests/modelTiers.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * Plays a council's run step by step and keeps a table of model tiers. During a run each change is
 * merged into one shared object, pushed on the 'council' channel and kept, so a page opened midway
 * can fetch the present state. Stopping works through a shared flag: cancel sets it, and the run
 * looks at it after each wait of the first stage. The tiers have their own state and share just
 * the delay with the council.
 */
const STEP_MS = 200;
const wait = () => new Promise((resolve) => setTimeout(resolve, STEP_MS));

export function scriptedCouncil({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  let council: Council | null = null;
  let isStopped = false;
  // Merges into the council that is there, hence the cast: a run has to set council before the
  // first call.
  const show = (changes: Partial<Council>) => {
    council = { ...(council as Council), ...changes };
    push('council', council);
    return council;
  };
  return {
    zedevedGet: async () => council,
    zedevedCancel: async () => {
      isStopped = true;
      return { ok: true };
    },
    zedevedRun: async ({ question, models }: { question: string; models: readonly ModelOfProvider[] }) => {
      // Cleared at the start, or a run after a cancelled one would stop at its first member.
      isStopped = false;
      const members = models.map(({ provider, model }) => ({
        id: `${provider}/${model}`,
        displayName: model,
        tags: [],
      }));
      const stage1 = members.map((member): CouncilAnswer => ({ member, status: 'running' }));
      council = { question, stage: 'stage1', stage1, ranking: [], finalAnswer: '', notes: [] };
      // Changes nothing, but pushes the new council with all members still running.
      show({});
      for (const [at, member] of members.entries()) {
        // The body runs before the test, so an ordinary question waits once per member, 200 ms.
        // One that begins with "long" keeps waiting in such steps until the flag is set.
        do await wait();
        while (question.startsWith('long') && !isStopped);
        // Answers that came before the stop are kept, since just the stage is changed.
        if (isStopped) return show({ stage: 'cancelled' });
        stage1[at] =
          at === 1
            ? { member, status: 'failed', error: 'The model is busy. Try again in a minute.' }
            : { member, status: 'ok', response: `**${member.displayName}** would start at home.` };
        // A copy, because stage1 goes on being written to; without it, councils pushed earlier
        // would change along with it.
        show({ stage1: [...stage1] });
      }
      show({ stage: 'stage2' });
      await wait();
      // Leaves out the member that failed: of three models, the first and the third are ranked.
      show({ stage: 'chairman', ranking: members.filter((_, at) => at !== 1).map(({ id }) => id) });
      await wait();
      return show({ stage: 'done', finalAnswer: 'Start at home: you know those customers.' });
    },
    onZedevedProgress: hear('council'),
  };
}

export function scriptedTiers() {
  const names = { reasoning: 'Reasoning', writing: 'Writing', structured: 'Structured output', economy: 'Economy' };
  let view: ModelTiersView = {
    tiers: Object.entries(names).map(([tier, name]) => ({ tier, name, pinned: false })),
    models: [],
    candidates: ['quorvane/quorvane-free'],
    autoRegression: false,
    isFromTeam: false,
  };
  return {
    modelTiers: async () => view,
    setModelTier: async ({ tier, ...changes }: Partial<TierView>) => {
      // The tier picks the row and the other fields are merged into it; an unknown tier changes
      // nothing.
      view = { ...view, tiers: view.tiers.map((one) => (one.tier === tier ? { ...one, ...changes } : one)) };
      return view;
    },
    benchmarkModel: async ({ model }: { model: string }) => {
      await wait();
      const passes = ['writing', 'economy'];
      // The tested model becomes primary in the two tiers it passes, pinned or not, and the other
      // tiers keep theirs.
      const tiers = view.tiers.map((one) => (passes.includes(one.tier) ? { ...one, primary: model } : one));
      view = { ...view, tiers, models: [{ model, at: Date.now(), passes }], candidates: [model] };
      return { state: view, reverted: [], warnings: [] };
    },
    setAutoRegression: async ({ enabled }: { enabled: boolean }) => {
      view = { ...view, autoRegression: enabled };
      return view;
    },
  };
}
