// Measures translations a second, with placeholders and plural forms, in a language that has a dictionary.

import { registerDictionary, tIn } from './translate.ts';

const ROUNDS = 2_000_000;
const [task, progress, files] = ['{name} 的任务', '已完成 {done}，共 {total}', '{p0} 个文件'] as const;

export function benchTranslations() {
  // Registered before the clock starts, so that this isn't measured.
  registerDictionary('en-US', {
    [task]: 'Task of {name}',
    [progress]: '{done} of {total} done',
    [files]: '{p0} file | {p0} files',
  });
  // Adding up the lengths uses every result, so that the engine can't drop the calls as having no
  // effect.
  let shown = 0;
  const start = performance.now();
  // Each pass makes four translations, hence the step of 4: `ROUNDS` counts translations, not
  // passes.
  for (let round = 0; round < ROUNDS; round += 4) {
    shown += tIn('en-US', task, { name: 'Ann' }).length;
    shown += tIn('en-US', progress, { done: round, total: ROUNDS }).length;
    shown += tIn('en-US', task, { name: round }).length;
    shown += tIn('en-US', files, { p0: round }).length;
  }
  const seconds = (performance.now() - start) / 1000;
  if (shown === 0) throw new Error('nothing was translated');
  return {
    name: 'translations with placeholders',
    value: Math.round(ROUNDS / seconds),
    unit: '/s',
    atLeast: 1_000_000,
  };
}
