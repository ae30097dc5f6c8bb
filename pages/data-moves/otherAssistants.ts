// What comes over from other assistants on this computer. It goes on, and its outcome stays, while people are elsewhere.

import { computed, ref, shallowRef } from 'vue';
import { i18nKey } from '../../src/base/texts/translate.ts';
import type {
  MigrationArtifacts,
  MigrationProgress,
  MigrationSource,
  MigrationSummary,
  ToolId,
} from '../../src/bridge/requests/migration.ts';
import { MIGRATION_SCOPES, type MigrationScope } from '../../src/bridge/vocabulary/migration.ts';
import { quorvane } from '../bridge.ts';
import { succeeds } from '../notices.ts';

/**
 * Ties the translation key of a kind of data to the function that counts it in what a scan found
 * at one assistant.
 */
interface Scope {
  readonly name: string;
  readonly count: (artifacts: MigrationArtifacts) => number;
}

/**
 * The order here is the order in which `offered` lists the kinds. Agents and commands count as
 * skills, so 3 skills, 2 agents and 1 command make 6. An identity adds one to the memory folders.
 */
export const SCOPES: Readonly<Record<MigrationScope, Scope>> = {
  tasks: { name: i18nKey('对话'), count: ({ sessions }) => sessions },
  spaces: { name: i18nKey('项目文件夹'), count: ({ spaces }) => spaces },
  skills: { name: i18nKey('技能'), count: ({ agents, commands, skills }) => skills + agents + commands },
  memory: { name: i18nKey('记忆'), count: ({ identity, memoryDirs }) => memoryDirs + (identity ? 1 : 0) },
  connectors: { name: i18nKey('连接器'), count: ({ connectors }) => connectors },
};

/** Nothing until somebody has looked. */
export const assistants = shallowRef<readonly MigrationSource[]>();
export const chosenAssistants = ref<ToolId[]>([]);
export const chosenScopes = ref<MigrationScope[]>([...MIGRATION_SCOPES]);
export const progress = shallowRef<MigrationProgress>();
export const summary = shallowRef<MigrationSummary>();
export const isRunning = ref(false);

/** Of the chosen assistants. */
export const offered = computed(() => {
  // Before the first scan nothing is chosen, so no kind is offered. Two chosen assistants with 3
  // and 4 sessions give `tasks` a count of 7; a kind with a sum of 0 drops out.
  const chosen = assistants.value?.filter(({ id }) => chosenAssistants.value.includes(id)) ?? [];
  return (Object.keys(SCOPES) as MigrationScope[])
    .map((id) => ({ id, count: chosen.reduce((sum, { artifacts }) => sum + SCOPES[id].count(artifacts), 0) }))
    .filter(({ count }) => count > 0);
});
/**
 * A ticked kind that the chosen assistants don't hold is left out here but stays in
 * `chosenScopes`.
 */
export const wanted = computed(() => offered.value.map(({ id }) => id).filter((id) => chosenScopes.value.includes(id)));

export async function lookForAssistants(): Promise<void> {
  // Has to be read before the list is replaced below. Later looks refresh the list and leave
  // people's choices alone.
  const isFirst = assistants.value === undefined;
  const [found, { scope }] = await Promise.all([quorvane.migration.scan(), quorvane.migration.getState()]);
  assistants.value = found.filter(({ detected }) => detected);
  if (!isFirst) return;
  chosenAssistants.value = assistants.value.map(({ id }) => id);
  chosenScopes.value = [...scope];
}

export async function bringOver(): Promise<void> {
  isRunning.value = true;
  // Emptied first, so that an earlier outcome doesn't stand there during this run or after it
  // fails.
  summary.value = undefined;
  progress.value = undefined;
  // Listening starts before the run does, so its first news isn't lost.
  const end = quorvane.migration.onProgress((news) => {
    progress.value = news;
  });
  await succeeds(
    quorvane.migration.setScope([...chosenScopes.value]).then(async () => {
      // Runs once the whole choice is stored. If storing it fails, nothing is brought over and the
      // summary stays empty.
      summary.value = await quorvane.migration.run({ scope: wanted.value, sourceIds: [...chosenAssistants.value] });
    }),
  );
  end();
  isRunning.value = false;
}
