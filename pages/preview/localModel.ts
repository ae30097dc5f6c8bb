// A model for this computer: one is downloaded, another can be.

import type { LocalModel, LocalModelState } from '../../src/bridge/requests/localModel.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * The state and the list of models are shared by the methods, so status and models show what an
 * upgrade, a download or a stop has done.
 */
export function scriptedLocalModel({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  let state: LocalModelState = {
    ...{ version: '1.1', previous_version: '1.0', latest_version: '1.2', running: true, model_id: 'small' },
    canWrite: true,
  };
  let models: readonly LocalModel[] = [
    { id: 'small', name: 'Quorvane Small 2B', size: 1_640_000_000, downloaded: true },
    { id: 'large', name: 'Quorvane Large 8B', size: 4_920_000_000, downloaded: false },
  ];
  // Fields that aren't named keep their value.
  const change = async (changes: Partial<LocalModelState>) => {
    state = { ...state, ...changes };
    return { ok: true };
  };
  return {
    status: async () => ({ ok: true, ...state }),
    models: async () => ({ ok: true, models }),
    // Both values are read before the state is replaced: 1.1 becomes 1.2, with 1.1 as the previous
    // version.
    upgrade: () => change({ version: state.latest_version, previous_version: state.version }),
    // Swaps the two versions, so a second rollback undoes the first.
    rollback: () => change({ version: state.previous_version, previous_version: state.version }),
    // The list is emptied too, so no model is left to choose or download.
    uninstall: async () => {
      models = [];
      return change({ version: '', previous_version: '', running: false });
    },
    modelDownload: async (id: string) => {
      // An unknown id counts as size 0; the steps still run and no model is marked.
      const { size: total = 0 } = models.find((model) => model.id === id) ?? {};
      // Twenty steps of 150 ms take about three seconds. For "large" each adds 246,000,000 bytes,
      // and the last reaches the total exactly.
      for (let part = 1; part <= 20; part++) {
        await new Promise((resolve) => setTimeout(resolve, 150));
        push('local-model', { id, done: (total * part) / 20, total });
      }
      // Marked only after the last progress event, so models doesn't call it downloaded too early.
      models = models.map((model) => (model.id === id ? { ...model, downloaded: true } : model));
      return { ok: true };
    },
    serverStart: (id: string) => change({ running: true, model_id: id }),
    serverStop: () => change({ running: false }),
    onProgress: hear('local-model'),
  };
}
