// Speech models: one is there, one is on its way, others can be had.

import type { InstallProgress, LocalComponent } from '../../src/bridge/requests/localComponents.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * A download caught midway, so that the list has one in progress from the start: 1239 / 2950 is
 * 0.42.
 */
const half: InstallProgress = {
  ...{ id: 'whisper-large-v3', phase: 'downloading', percent: 42 },
  line: '1239 of 2950 MB (42%)',
};

export function scriptedSpeechModels({ hear, push }: Pick<Surroundings, 'hear' | 'push'>) {
  let items: readonly LocalComponent[] = [
    {
      ...{ id: 'whisper-large-v3', label: 'Whisper large-v3', sizeMb: 2950, installed: false, progress: half },
      purpose: 'The most accurate dictation',
    },
    {
      ...{ id: 'whisper-small', label: 'Whisper small', sizeMb: 465, installed: true },
      purpose: 'Right for most computers',
    },
    {
      ...{ id: 'wake-kws-zh-en', label: 'Wake phrase', sizeMb: 32, installed: false },
      purpose: 'A phrase of yours wakes the assistant',
    },
  ];
  // Takes `progress` off the item that changes, since a finished or removed model has no download
  // under way. The others get theirs back, and the conditional spread keeps an undefined
  // `progress` key from appearing on items that had none.
  const change = (id: string, installed: boolean) => {
    items = items.map(({ progress, ...item }) =>
      item.id === id ? { ...item, installed } : { ...item, ...(progress && { progress }) },
    );
  };
  return {
    pyExt: {
      list: async () => ({ ok: true, items, pluginsDir: '', uvAvailable: true }),
      install: async (id: string) => {
        // Twenty pushes, 150 ms apart, take about three seconds. The last one says 95%; the end is
        // told by the resolved promise, and the list shows the model as installed only after the
        // loop.
        for (let percent = 0; percent < 100; percent += 5) {
          push('speech-model', { id, phase: 'downloading', percent, line: `${percent}%` });
          await new Promise((resolve) => setTimeout(resolve, 150));
        }
        change(id, true);
        return { ok: true, id, installed: true };
      },
      remove: async (id: string) => {
        change(id, false);
        return { ok: true, id };
      },
      onInstallProgress: hear('speech-model'),
    },
    voiceControl: {
      modelPackExport: async () => ({ ok: true, path: '/home/ann/models.tar', bytes: 497_000_000, models: [] }),
      // Answers as if the user had closed the file dialog, which comes back as a value and not as
      // an exception.
      modelPackImport: async () => ({ ok: false, canceled: true }),
    },
  };
}
