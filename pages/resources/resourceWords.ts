// How resources are told to people: names, states, and where something can be done about them.

import { shallowRef } from 'vue';
import { i18nKey, t } from '../../src/base/texts/translate.ts';
import type { ResourceEntry } from '../../src/bridge/requests/resources.ts';
import { RESOURCE_KINDS, type ResourceKind, RUNTIME_NOT_READY } from '../../src/bridge/vocabulary/resources.ts';
import { quorvane } from '../bridge.ts';
import { toolTitle } from '../chat/toolWords.ts';
import { visibleText } from '../parts/visibleText.ts';

const TOOLSETS: Readonly<Record<string, string>> = {
  file: i18nKey('文件'),
  terminal: i18nKey('命令行'),
  data_query: i18nKey('企业数据'),
  skills: i18nKey('技能'),
  connectors: i18nKey('连接器'),
  collaboration: i18nKey('团队协作'),
};

/** By kind and the name among employees. */
const knownNames = shallowRef<Readonly<Record<string, string>>>({});

/** Skills and providers are called here as on their own pages. */
export async function readNames(): Promise<void> {
  const [skills, { providers }] = await Promise.all([quorvane.skillSync.list(), quorvane.modelsGetProviderConfig()]);
  knownNames.value = Object.fromEntries([
    ...skills.map(({ name, title }) => [`skill ${name}`, title]),
    ...Object.entries(providers).map(([id, { name }]) => [`provider ${id}`, name]),
  ]);
}

export function nameOf({ id, kind, name }: ResourceEntry): string {
  if (kind === 'tool') return toolTitle(id);
  if (kind === 'sandbox' && id === kind) return t(RESOURCE_KINDS[kind]);
  const toolset = kind === 'toolset' ? TOOLSETS[id] : undefined;
  return toolset ? t(toolset) : visibleText(knownNames.value[`${kind} ${name}`] ?? name);
}

/** Words of the list. Other reasons are sentences already. */
const REASONS: Readonly<Record<string, string>> = {
  not_present: i18nKey('缺少文件'),
  not_installed: i18nKey('还没有安装'),
  driver_missing: i18nKey('还没有安装'),
  provider_not_configured: i18nKey('它的服务商还没有设置'),
  api_key_not_set: i18nKey('还没有填写密钥'),
  disabled: i18nKey('已停用'),
  globally_disabled: i18nKey('已停用'),
  unavailable: i18nKey('这台电脑上不能用'),
  not_connected: i18nKey('没有连接'),
  [RUNTIME_NOT_READY]: i18nKey('正在启动…'),
};

/** Empty for what can be used. */
export function stateOf({ enabled, reason = '' }: ResourceEntry): string {
  const [, variables] = /^missing_env: (.*)$/.exec(reason) ?? [];
  if (variables !== undefined) return t('缺少环境变量：{names}', { names: variables });
  if (reason) return REASONS[reason] ? t(REASONS[reason]) : visibleText(reason);
  return enabled ? '' : t('已停用');
}

/** Where people change what a kind holds. */
export const PLACES: Readonly<Partial<Record<ResourceKind, string>>> = {
  runtime: '/settings?section=operations',
  binary: '/settings?section=speech-models',
  mcp: '/settings?section=connectors',
  model: '/settings?section=ai-models',
  provider: '/settings?section=ai-models',
  skill: '/agents?section=skills',
  role: '/agents',
};
