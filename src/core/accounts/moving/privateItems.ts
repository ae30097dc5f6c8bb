// What belongs to an account among the contents of the device root, in the order in which it moves, with the words by
// which people know it. A database's side files move with it.

import { i18nKey } from '../../../base/texts/translate.ts';

/**
 * Several items share a label: conversations.json, transcripts and attachments are all 对话记录, so a
 * label can't be turned back into one item. The values are source texts, not translations.
 */
const labels = {
  conversations: i18nKey('对话记录'),
  tasks: i18nKey('任务和空间'),
  workflows: i18nKey('工作流'),
  memory: i18nKey('记忆'),
  employees: i18nKey('AI 员工'),
  connections: i18nKey('消息和外部连接'),
  schedule: i18nKey('定时任务'),
  usage: i18nKey('用量记录'),
  cluster: i18nKey('集群数据'),
  session: i18nKey('登录状态'),
  skills: i18nKey('技能库'),
  solutions: i18nKey('方案数据'),
  settings: i18nKey('个人设置'),
};

/**
 * The keys are names directly in the device root, files and directories alike. A store that writes
 * below a directory is covered by the directory's entry: auth stands for whatever lies in auth/.
 * The order of the entries is the order of PRIVATE_ITEMS, so sorting or regrouping them changes
 * the order of the move. A name without an entry isn't in that list, and privateItemLabel then
 * gives back the name itself.
 */
const labelOfItem: Readonly<Record<string, string>> = {
  'conversations.json': labels.conversations,
  'sessions.json': labels.conversations,
  'workspaces.json': labels.tasks,
  'workflows.json': labels.workflows,
  'workflow-templates.json': labels.workflows,
  'tasks.json': labels.tasks,
  'agent-messages.json': labels.conversations,
  'shared-memory.db': labels.memory,
  'roles-index-v2.json': labels.employees,
  'im-bindings.json': labels.connections,
  'chat-quota.json': labels.usage,
  'cron-task-bindings.json': labels.schedule,
  'cron-tasks.json': labels.schedule,
  'automation-level.json': labels.settings,
  'wecom-todo-server.json': labels.connections,
  'onboarding-tour-seen.json': labels.settings,
  'group-sessions.json': labels.conversations,
  'pm-config.json': labels.settings,
  'memory-fragments.json': labels.memory,
  'webhooks.json': labels.connections,
  transcripts: labels.conversations,
  'pm-notes': labels.tasks,
  roles: labels.employees,
  cluster: labels.cluster,
  attachments: labels.conversations,
  'group-sessions': labels.conversations,
  auth: labels.session,
  'model-gateway-auth': labels.session,
  'quorvane-agent': labels.employees,
  'yelvo-api': labels.connections,
  brisklane: labels.employees,
  'skill-library': labels.skills,
  workspaces: labels.tasks,
  'token-usage': labels.usage,
  onboarding: labels.settings,
  '.solution-data': labels.solutions,
  '.solution-backups': labels.solutions,
  'conversation-lineage.json': labels.conversations,
  'conversation-runtime.json': labels.conversations,
  'global-instructions.md': labels.employees,
  'project-instructions.json': labels.settings,
  'project-instructions-trust.json': labels.settings,
  'experimental-features.json': labels.settings,
  'agent-runtime-flags.json': labels.settings,
  'interaction-mode.json': labels.settings,
  'unattended-policy.json': labels.settings,
  'settings.json': labels.settings,
  'cluster-role.json': labels.cluster,
  'cluster-memory-path.json': labels.cluster,
  'cluster-results-path.json': labels.cluster,
  audit: labels.usage,
};

/**
 * Object.keys follows the order in which the entries are written, which holds for names like
 * these. A name made only of digits, such as "42", would come before the others wherever it stood
 * in the table.
 */
export const PRIVATE_ITEMS: readonly string[] = Object.keys(labelOfItem);

/** The source text of an item's label. */
export const privateItemLabel = (item: string): string => labelOfItem[item] ?? item;
