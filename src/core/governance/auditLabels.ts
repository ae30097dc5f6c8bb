// The entries of the audit trail in people's words.

import { i18nKey, t } from '../../base/texts/translate.ts';
import { isSettingName, SETTINGS } from '../../bridge/vocabulary/settings.ts';

const NOTHING = '—';

const actionLabels: Readonly<Record<string, string>> = {
  'approval.decision': i18nKey('审批决定'),
  'config.change': i18nKey('修改设置'),
  'experimental.change': i18nKey('开关实验功能'),
  'keymap.change': i18nKey('修改快捷键'),
  'execPolicy.save': i18nKey('修改命令规则'),
  'execPolicy.appendPrefix': i18nKey('设为以后都允许的命令'),
  'execPolicy.projectTrust': i18nKey('信任项目的命令规则'),
  'agent.tool-output-cap.set': i18nKey('修改工具输出上限'),
  'audit.export': i18nKey('导出操作记录'),
  'secret.view': i18nKey('查看密钥'),
  'auth.login': i18nKey('登录模型网关'),
  'auth.logout': i18nKey('退出模型网关'),
  'agent.exec.denied': i18nKey('被拒绝的 AI 操作'),
  'admin-gate.localAutomation.pause': i18nKey('按企业策略暂停定时任务'),
  'admin-gate.localAutomation.resume': i18nKey('恢复按企业策略暂停的定时任务'),
  'connector.add': i18nKey('添加连接器'),
  'connector.update': i18nKey('修改连接器'),
  'connector.delete': i18nKey('删除连接器'),
  'connector.tool.approval.set': i18nKey('修改连接器工具的审批方式'),
  'assistant-import.run': i18nKey('从其他助手导入'),
  'hook.save': i18nKey('保存钩子'),
  'hook.delete': i18nKey('删除钩子'),
  'hook.trust': i18nKey('信任钩子'),
  'plugin-bundle.install': i18nKey('安装插件包'),
  'plugin-bundle.uninstall': i18nKey('卸载插件包'),
  删除单条消息: i18nKey('删除单条消息'),
  白板自建员工: i18nKey('新建 AI 员工'),
  编辑自建专家: i18nKey('修改 AI 员工'),
  删除自建专家: i18nKey('删除 AI 员工'),
};

/** By their beginning, for all other actions. */
const actionGroups: readonly (readonly [beginning: string, label: string])[] = [
  ['admin-gate.', i18nKey('被企业策略拦下的操作')],
  ['browser.', i18nKey('网页操作')],
  ['hook.run.', i18nKey('钩子运行')],
  ['agent.exec.', i18nKey('AI 执行操作')],
  ['connector.', i18nKey('修改连接器')],
  ['model.combination.', i18nKey('修改多模型组合')],
];

/** What a company or people decide beside the settings, which have names of their own. */
const configKeyLabels: readonly (readonly [key: string, label: string])[] = [
  ['brain', i18nKey('AI 模型')],
  ['brain.profiles', i18nKey('AI 模型')],
  ['globalModel', i18nKey('AI 模型')],
  ['globalApiKey', i18nKey('模型密钥')],
  ['workerApiKeys', i18nKey('模型密钥')],
  ['serviceKeyMarks', i18nKey('模型密钥')],
  ['workerBaseUrls', i18nKey('模型接口地址')],
  ['workerModels', i18nKey('AI 模型')],
  ['customLlmChannels', i18nKey('自定义模型通道')],
  ['activeCustomLlm', i18nKey('自定义模型通道')],
  ['dataMaskingEnabled', i18nKey('数据脱敏')],
  ['dataMaskingTerms', i18nKey('数据脱敏')],
  ['locale', i18nKey('语言')],
  ['engines', i18nKey('引擎')],
  ['auth', i18nKey('账号')],
  ['approval', i18nKey('审批')],
  ['approval.execPolicy', i18nKey('命令规则')],
  ['approval.execPolicyAdditions', i18nKey('命令规则')],
  ['approval.ignoreLocalExecRules', i18nKey('命令规则')],
  ['approval.autoReview', i18nKey('自动审查')],
  ['approval.toolOutputMaxChars', i18nKey('工具输出上限')],
  ['audit', i18nKey('操作记录')],
  ['browser', i18nKey('网站权限')],
  ['computerUse', i18nKey('电脑操作')],
  ['connectors', i18nKey('连接器')],
  ['experimental', i18nKey('实验功能')],
  ['hooks', i18nKey('钩子')],
  ['keymap', i18nKey('快捷键')],
  ['pluginBundles', i18nKey('插件包')],
];

const ruleKinds: Readonly<Record<string, string>> = {
  forbidden: i18nKey('禁止'),
  prompt: i18nKey('询问'),
  allow: i18nKey('允许'),
};
const RULE_ID_RE = /^(forbidden|prompt|allow):(\S+)$/;
const RULES_IN_TEXT = /\b(forbidden|prompt|allow):([^\s)）,，]+)/g;

const ruleLabel = (kind: string, id: string): string => `${t(ruleKinds[kind] ?? kind)}${t('规则「{p0}」', { p0: id })}`;

export function auditActionLabel(action: string): string {
  if (action === '') return NOTHING;
  const label = Object.hasOwn(actionLabels, action) ? actionLabels[action] : undefined;
  const group = actionGroups.find(([beginning]) => action.startsWith(beginning))?.[1];
  return t(label ?? group ?? i18nKey('其它操作'));
}

/** The most exact name that is known. */
export function configKeyLabel(given: string): string {
  const key = given.trim();
  if (key === '') return '';
  if (isSettingName(key)) return t(SETTINGS[key].title);
  const [closest] = configKeyLabels
    .filter(([known]) => key === known || key.startsWith(`${known}.`))
    .sort(([a], [b]) => b.length - a.length);
  return t(closest?.[1] ?? i18nKey('其它设置'));
}

export function auditSubjectLabel(action: string, given: string): string {
  const subject = given.trim();
  if (subject === '') return NOTHING;
  if (action === 'config.change') {
    // Some say what was chosen: "locale=ar".
    const keys = subject.split(',').map((part) => configKeyLabel(part.split('=', 1)[0] ?? ''));
    return [...new Set(keys.filter((label) => label !== ''))].join(t('、')) || subject;
  }
  const [, kind, id] = RULE_ID_RE.exec(subject) ?? [];
  return kind && id ? ruleLabel(kind, id) : subject;
}

export const auditReasonLabel = (reason: string): string =>
  reason === '' ? NOTHING : reason.replace(RULES_IN_TEXT, (_, kind: string, id: string) => ruleLabel(kind, id));
