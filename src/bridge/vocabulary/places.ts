// The places of the main window, one row each, as people find them: menus, search, voice and sentences that lead somewhere
// all read this table. A place is named by its address, a route text such as "/settings?section=ai-models". Whoever builds
// a page adds its row; what has no row is shown nowhere.

import { i18nKey } from '../../base/texts/translate.ts';
import { isReleaseHiddenPath, isReleaseHiddenSettingsLink } from './releaseHidden.ts';

export interface Place {
  readonly address: string;
  /** Source text of the name that stands at its row. */
  readonly name: string;
  /** Address of the place that it is a part of: sentences name that first, as in "设置 → AI 模型". */
  readonly within?: string;
  /** What sentences call it besides. */
  readonly furtherNames?: readonly string[];
  /** What people say when they want to go there, besides its names. */
  readonly spoken?: readonly string[];
}

export const NEW_CHAT = '/conversations';
export const APPROVALS_PLACE = '/approvals';
export const SUPER_TASKS_PLACE = '/dynamic-workflows';
/** Those that people keep and run again and again. */
export const WORKFLOWS_PLACE = '/workflows';
export const AGENTS_PLACE = '/agents';
export const PROMPTS_PLACE = '/prompts';
export const COUNCIL_PLACE = '/council';
export const KNOWLEDGE_PLACE = '/tools/knowledge';
export const USAGE_PLACE = '/data-board';
export const COMPANY_DATA_PLACE = '/tools/company-data';
export const SETTINGS_PLACE = '/settings';
/** Only under a brand with a model channel of its own. */
export const CONNECTION_PLACE = '/settings?section=connection';

export const places = [
  {
    address: NEW_CHAT,
    name: i18nKey('新对话'),
    spoken: ['首页', '主页', 'home', 'new chat', 'الصفحة الرئيسية'],
  },
  {
    address: APPROVALS_PLACE,
    name: i18nKey('审批'),
    furtherNames: ['审批中心'],
    spoken: ['待办', '待审批', 'approvals', 'الموافقات'],
  },
  {
    address: SUPER_TASKS_PLACE,
    name: i18nKey('超级任务'),
    spoken: ['任务', '任务列表', 'super tasks', 'tasks', 'المهام', 'nhiệm vụ', 'tugasan'],
  },
  {
    address: WORKFLOWS_PLACE,
    name: i18nKey('我的工作流'),
    furtherNames: ['工作流'],
    spoken: ['流程', 'my workflows', 'workflows', 'سير العمل'],
  },
  {
    address: AGENTS_PLACE,
    name: i18nKey('专家·技能·连接器'),
    spoken: ['专家', '技能', 'experts', 'skills', 'connectors', 'الموصلات'],
  },
  {
    address: '/agents?section=experts',
    within: AGENTS_PLACE,
    name: i18nKey('专家'),
    furtherNames: ['AI 员工'],
  },
  {
    address: '/agents?section=skills',
    within: AGENTS_PLACE,
    name: i18nKey('技能'),
  },
  {
    address: '/agents?section=connectors',
    within: AGENTS_PLACE,
    name: i18nKey('连接器'),
    furtherNames: ['连接器管理', '连接器市场'],
  },
  {
    address: PROMPTS_PLACE,
    name: i18nKey('提示词打磨'),
    spoken: ['提示词模板', '打磨提示词', 'prompts', 'prompt templates', 'الموجّهات'],
  },
  {
    address: COUNCIL_PLACE,
    name: i18nKey('专家议会'),
    furtherNames: ['议会'],
    spoken: ['几个模型一起讨论', '模型讨论', 'expert council', 'مجلس الخبراء'],
  },
  {
    address: KNOWLEDGE_PLACE,
    name: i18nKey('知识库'),
    furtherNames: ['公司资料'],
    spoken: ['资料库', '公司信息', 'knowledge', 'company papers', 'knowledge base', 'المعرفة', 'قاعدة المعرفة'],
  },
  {
    address: USAGE_PLACE,
    name: i18nKey('数据看板'),
    spoken: ['用量', '费用', '花费', '预算', 'usage', 'costs', 'budget', 'الاستخدام', 'التكلفة'],
  },
  {
    address: COMPANY_DATA_PLACE,
    name: i18nKey('企业数据'),
    spoken: ['数据库', '数据源', 'company data', 'databases', 'بيانات الشركة'],
  },
  {
    address: '/tools/company-data?section=sources',
    within: COMPANY_DATA_PLACE,
    name: i18nKey('数据库和 ERP'),
  },
  {
    address: '/tools/company-data?section=masking',
    within: COMPANY_DATA_PLACE,
    name: i18nKey('私有化 / 脱敏'),
    spoken: ['数据脱敏', 'data masking', 'إخفاء البيانات'],
  },
  {
    address: '/tools/company-data?section=grants',
    within: COMPANY_DATA_PLACE,
    name: i18nKey('数据源权限'),
  },
  {
    address: '/tools/company-data?section=access',
    within: COMPANY_DATA_PLACE,
    name: i18nKey('访问记录'),
  },
  {
    address: SETTINGS_PLACE,
    name: i18nKey('设置'),
    spoken: ['设置中心', 'settings', 'preferences', 'الإعدادات'],
  },
  {
    address: '/settings?section=account',
    within: SETTINGS_PLACE,
    name: i18nKey('账号'),
    spoken: ['我的账号', 'account', 'الحساب'],
  },
  {
    address: '/settings?section=team',
    within: SETTINGS_PLACE,
    name: i18nKey('团队账号'),
    furtherNames: ['子账号'],
    spoken: ['团队成员', '企业微信通讯录', '组织架构', 'team accounts', 'sub-accounts', 'حسابات الفريق'],
  },
  {
    address: '/settings?section=data-migration',
    within: SETTINGS_PLACE,
    name: i18nKey('数据迁移'),
    spoken: ['备份', '换电脑', '导出数据', 'backup', 'data migration', 'نقل البيانات'],
  },
  {
    address: '/settings?section=ai-models',
    within: SETTINGS_PLACE,
    name: i18nKey('AI 模型'),
    furtherNames: ['模型', '模型配置', '模型设置', '模型密钥', 'API 密钥', 'API key'],
    spoken: ['大模型', 'models', 'النماذج', 'النموذج', 'mô hình', 'model'],
  },
  {
    address: CONNECTION_PLACE,
    within: SETTINGS_PLACE,
    name: i18nKey('连接'),
    spoken: ['专用通道', 'connection', 'الاتصال'],
  },
  {
    address: '/settings?section=model-tiers',
    within: SETTINGS_PLACE,
    name: i18nKey('模型档位'),
    spoken: ['模型体检', 'model tiers', 'فئات النماذج'],
  },
  {
    address: '/settings?section=local-model',
    within: SETTINGS_PLACE,
    name: i18nKey('本机模型'),
    furtherNames: ['智脑'],
    spoken: ['离线模型', 'local model', 'النموذج المحلي', 'mô hình cục bộ', 'model setempat'],
  },
  {
    address: '/settings?section=engines',
    within: SETTINGS_PLACE,
    name: i18nKey('引擎'),
    furtherNames: ['AI 引擎'],
    spoken: ['智能引擎', 'engines', 'المحركات'],
  },
  {
    address: '/settings?section=connectors',
    within: SETTINGS_PLACE,
    name: i18nKey('连接器'),
  },
  {
    address: '/settings?section=hooks',
    within: SETTINGS_PLACE,
    name: i18nKey('钩子'),
    spoken: ['拦截脚本', 'hooks', 'الخطافات'],
  },
  {
    address: '/settings?section=memory',
    within: SETTINGS_PLACE,
    name: i18nKey('记忆'),
    spoken: ['对话要点', 'memory', 'الذاكرة'],
  },
  {
    address: '/settings?section=notify',
    within: SETTINGS_PLACE,
    name: i18nKey('通知与推送'),
    furtherNames: ['通知'],
    spoken: ['消息通知', 'notifications', 'الإشعارات'],
  },
  {
    address: '/settings?section=sending-mail',
    within: SETTINGS_PLACE,
    name: i18nKey('发信邮箱'),
    furtherNames: ['邮箱'],
    spoken: ['邮件发送', '邮件设置', 'mail account', 'email', 'البريد'],
  },
  {
    address: '/settings?section=rules',
    within: SETTINGS_PLACE,
    name: i18nKey('命令规则'),
    spoken: ['命令策略', 'command rules', 'قواعد الأوامر'],
  },
  {
    address: '/settings?section=audit',
    within: SETTINGS_PLACE,
    name: i18nKey('操作记录'),
    spoken: ['审计', '企业策略', 'audit trail', 'company policy', 'سجل العمليات'],
  },
  {
    address: '/settings?section=general',
    within: SETTINGS_PLACE,
    name: i18nKey('通用'),
    spoken: ['语言', '语言设置', 'language', 'اللغة'],
  },
  {
    address: '/settings?section=keys',
    within: SETTINGS_PLACE,
    name: i18nKey('快捷键'),
    spoken: ['键盘', 'keyboard', 'shortcuts', 'الاختصارات'],
  },
  {
    address: '/settings?section=experimental',
    within: SETTINGS_PLACE,
    name: i18nKey('实验功能'),
    spoken: ['实验', 'experiments', 'التجارب'],
  },
  {
    address: '/settings?section=system-permissions',
    within: SETTINGS_PLACE,
    name: i18nKey('系统权限'),
    furtherNames: ['权限'],
    spoken: ['系统要求', '电脑配置', 'permissions', 'system requirements', 'أذونات النظام'],
  },
  {
    address: '/settings?section=speech-models',
    within: SETTINGS_PLACE,
    name: i18nKey('语音模型'),
    furtherNames: ['本机组件'],
    spoken: ['听写模型', '语音唤醒', 'speech models', 'نماذج الكلام'],
  },
  {
    address: '/settings?section=updates',
    within: SETTINGS_PLACE,
    name: i18nKey('软件更新'),
    spoken: ['更新', '检查更新', '版本', 'updates', 'version', 'التحديثات'],
  },
  {
    address: '/settings?section=resources',
    within: SETTINGS_PLACE,
    name: i18nKey('本机资源'),
    furtherNames: ['资源'],
    spoken: ['可用资源', '数据库驱动', 'resources', 'database drivers', 'الموارد'],
  },
  {
    address: '/settings?section=operations',
    within: SETTINGS_PLACE,
    name: i18nKey('诊断与修复'),
    furtherNames: ['诊断'],
    spoken: [
      '修复引擎',
      '引擎修复',
      '任务记录',
      '验收',
      'diagnostics',
      'repair',
      'task records',
      'التشخيص',
      'إصلاح المحرك',
    ],
  },
] as const satisfies readonly Place[];

export type PlaceAddress = (typeof places)[number]['address'];

export interface ChatPart {
  /** Of the card that waits for an answer. */
  readonly at?: string | undefined;
  /** Of the line in the transcript. */
  readonly line?: string | undefined;
  readonly run?: string | undefined;
}

/** Of a chat, or by the ids of something in it. */
export function chatAddress(conversationId: string, { at, line, run }: ChatPart = {}): string {
  const parts = Object.entries({ id: conversationId, at, line, run }).filter(([, value]) => value);
  return `${NEW_CHAT}?${parts.map(([name, value]) => `${name}=${encodeURIComponent(value ?? '')}`).join('&')}`;
}

/** Of one of the account's own workflows, and of a run of it. */
export const ownWorkflowAddress = (workflowId: string, runId = ''): string =>
  `${WORKFLOWS_PLACE}?workflow=${encodeURIComponent(workflowId)}${runId && `&run=${encodeURIComponent(runId)}`}`;

/** Where an address that names a place in another form leads; any other address is itself. */
export function placeMeant(address: string): string {
  const { pathname, searchParams } = parsed(address);
  if (pathname === '/manage') {
    const [kind, id] = (searchParams.get('sel') ?? '').split(/:(.*)/);
    if (searchParams.get('mode') === 'office' && kind === 'conv' && id) return chatAddress(id);
    if (searchParams.get('mode') === 'super') return SUPER_TASKS_PLACE;
  }
  if (pathname === SETTINGS_PLACE && searchParams.get('section') === 'cron') return '/scheduled';
  return address;
}

/** The row of the place that an address opens; nothing when there is no such place, or this release hides it. */
export function placeAt(address: string): Place | undefined {
  const { pathname, searchParams } = parsed(placeMeant(address));
  const hasSections = [AGENTS_PLACE, COMPANY_DATA_PLACE, SETTINGS_PLACE].includes(pathname);
  const section = hasSections ? searchParams.get('section') : null;
  const wanted = section ? `${pathname}?section=${section}` : pathname;
  if (isReleaseHiddenPath(pathname) || isReleaseHiddenSettingsLink(wanted)) return undefined;
  return places.find((place) => place.address === wanted);
}

const parsed = (address: string) => new URL(address, 'place://window');
