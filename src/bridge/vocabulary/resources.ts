// The kinds of what AI employees can use, in the order in which people see them.

import { i18nKey } from '../../base/texts/translate.ts';

export const RESOURCE_KINDS = {
  runtime: i18nKey('AI 引擎'),
  binary: i18nKey('语音模型'),
  plugin: i18nKey('引擎插件'),
  mcp: i18nKey('连接器'),
  model: i18nKey('AI 模型'),
  provider: i18nKey('模型服务商'),
  skill: i18nKey('技能'),
  tool: i18nKey('工具'),
  toolset: i18nKey('工具组'),
  sandbox: i18nKey('命令沙箱'),
  package: i18nKey('数据库驱动'),
  platform: i18nKey('聊天平台'),
  cron: i18nKey('定时任务'),
  intranet_api: i18nKey('内网接口'),
  role: i18nKey('AI 员工'),
} as const;

export type ResourceKind = keyof typeof RESOURCE_KINDS;
export const ALL_RESOURCE_KINDS = Object.keys(RESOURCE_KINDS) as readonly ResourceKind[];

/** The runtime hasn't said yet what there is of the kind. */
export const RUNTIME_NOT_READY = 'runtime_not_ready';
/** Another form of the program does its work. */
export const ALTERNATE_LAYOUT = 'alternate_layout';
