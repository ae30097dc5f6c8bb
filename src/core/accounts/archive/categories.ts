// What of an account's home travels, in the groups among which people choose. Whatever no other group names belongs to the
// settings, so that nothing stays behind because somebody forgot to name it.

import { i18nKey } from '../../../base/texts/translate.ts';

interface Category {
  readonly label: string;
  /** Chosen unless people choose otherwise. */
  readonly preselected: boolean;
  /** Names in the home. */
  readonly names: readonly string[];
}

export type CategoryId = 'conversations' | 'memory' | 'workflows' | 'agent' | 'settings' | 'media';

export const CATEGORIES: Readonly<Record<CategoryId, Category>> = {
  conversations: {
    label: i18nKey('对话'),
    preselected: true,
    names: [
      ...['conversations.json', 'sessions.json', 'transcripts', 'agent-messages.json', 'chat-quota.json'],
      ...['group-sessions.json', 'group-sessions', 'attachments', 'content-translations'],
      ...['conversation-lineage.json', 'conversation-runtime.json'],
      // Whether the chats of an earlier version are among them.
      ...['.migration-2026-05-conversations.done', '.backup-2026-05-conversations'],
    ],
  },
  memory: {
    label: i18nKey('记忆和知识库'),
    preselected: true,
    names: [
      ...['memory-fragments.json', 'memory-corrected.json', 'memory-told.json', 'memory-deletions.json'],
      ...['shared-memory.db', 'pm-notes', 'knowledge-base', 'knowledge-base.settings.json'],
    ],
  },
  workflows: {
    label: i18nKey('任务和工作流'),
    preselected: true,
    names: [
      ...['workflows.json', 'workflow-templates.json', 'workspaces.json', 'workspaces', 'tasks.json'],
      ...['workspace-run-archive', 'super-task-choice-gates', 'plan-cache'],
      ...['expert-flows', 'cluster', 'cluster-outbound', 'cluster-results', 'data-exports'],
    ],
  },
  agent: {
    label: i18nKey('AI 员工的会话、长期记忆和定时任务'),
    preselected: true,
    names: ['quorvane-agent', 'user-skills'],
  },
  settings: { label: i18nKey('设置、连接器和用量'), preselected: true, names: [] },
  media: {
    label: i18nKey('视频素材和成片（体积大）'),
    preselected: false,
    names: ['ads-slideshow', 'video-studio-audio', 'edu-hub', 'bid-desk-demo'],
  },
};

export const CATEGORY_IDS = Object.keys(CATEGORIES) as readonly CategoryId[];

export const categoryOf = (name: string): CategoryId =>
  CATEGORY_IDS.find((id) => CATEGORIES[id].names.includes(name)) ?? 'settings';

/** Neither leaves a home this way nor comes into one: sign-ins, what is built anew on each computer, and our own notes. */
const NEVER_EXPORT = [
  ...['auth', 'skill-library', 'py-plugins', 'data-migration', 'accounts', 'logs', 'pricing'],
  // Names files of this computer, which another one would delete.
  ...['pending-deletes.json', 'begun-task-deletions.json', '.account-migrated'],
  // Are asked for anew.
  ...['cloud-policy.json', 'team-grants.json'],
];

/** Of no use elsewhere: what is running, sign-ins, and keys whose secrets travel opened. */
const STAYS = [
  ...['cache', 'logs', 'crash-reports', 'tmp', 'auth.lock', 'processes.json', 'desktop-hooks', 'desktop-policy'].map(
    (name) => `quorvane-agent/${name}`,
  ),
  'quorvane-agent/local-config-crypto-v1.key',
  // Models have gigabytes, and are downloaded anew.
  'quorvane-agent/runtimes',
  'model-gateway-auth/tokens.json',
];

/** All else in the folder of the runtime service belongs to the one that runs. */
const SERVICE = 'yelvo-api/';
const ACCOUNTS_FOR_SERVICE = `${SERVICE}platform-credentials.json`;

/** `way` is a path in the home, with slashes. */
export const mayTravel = (way: string): boolean =>
  !NEVER_EXPORT.includes(way) &&
  !STAYS.includes(way) &&
  !/\.tmp-\d+/.test(way) &&
  (!way.startsWith(SERVICE) || way === ACCOUNTS_FOR_SERVICE);
