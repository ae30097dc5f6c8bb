// What people can set, a row each: the store, the requests and the fields on the pages follow from it. A company decides
// about a setting by the same name.

import { i18nKey } from '../../base/texts/translate.ts';

export interface SettingRow {
  /** What people call it. A source text, as all texts here. */
  readonly title: string;
  readonly meaning?: string;
  /** What can be chosen, each with its name, the strictest first. Absent: on or off. */
  readonly choices?: Readonly<Record<string, string>>;
  /** Holds until somebody chooses. */
  readonly usual: string | boolean;
  /** A company may decide it; then people read this. Absent: nobody but the person decides. */
  readonly whenFixed?: string;
  /** Set, it stands above what the person chose. */
  readonly variable?: string;
  /** People are told that it may still change. */
  readonly stage?: 'experimental' | 'beta';
  /** Of the page "settings", where people find it. */
  readonly section: 'general' | 'memory' | 'notify' | 'experimental';
  /** The computer's settings hold whoever uses it. */
  readonly of: 'account' | 'device';
}

const experimentalFixed = i18nKey('这个实验功能由企业策略管理，不能在本机修改');

export const SETTINGS = {
  locale: {
    title: i18nKey('语言'),
    // Each in its own words, so that everybody finds theirs.
    choices: {
      'zh-CN': '简体中文',
      'en-US': 'English',
      ar: 'العربية',
      vi: 'Tiếng Việt',
      ms: 'Bahasa Melayu',
    },
    usual: 'zh-CN',
    of: 'account',
    section: 'general',
  },
  startAtLogin: {
    title: i18nKey('登录电脑时自动启动'),
    usual: false,
    of: 'device',
    section: 'general',
  },
  'notifications.enabled': {
    title: i18nKey('桌面通知'),
    meaning: i18nKey('你不在看这个窗口时，用系统通知告诉你。'),
    usual: true,
    of: 'account',
    section: 'notify',
  },
  'notifications.approvals': {
    title: i18nKey('AI 等你确认时通知'),
    usual: true,
    of: 'account',
    section: 'notify',
  },
  'notifications.questions': {
    title: i18nKey('AI 有问题问你时通知'),
    usual: true,
    of: 'account',
    section: 'notify',
  },
  'notifications.turnComplete': {
    title: i18nKey('AI 回复完成时通知'),
    usual: true,
    of: 'account',
    section: 'notify',
  },
  'notifications.attention': {
    title: i18nKey('在窗口标题上标出等你处理的事'),
    usual: true,
    of: 'account',
    section: 'notify',
  },
  'memory.remember': {
    title: i18nKey('记住对话要点'),
    meaning: i18nKey(
      'AI 员工从对话里记下你的习惯、要求和决定，以后的对话会参考。关闭后不再记录，也不再参考已经记下的。',
    ),
    usual: true,
    of: 'account',
    section: 'memory',
  },
  'projectInstructions.requireTrust': {
    title: i18nKey('只采用我确认过的项目说明'),
    meaning: i18nKey(
      '工作文件夹里的说明文件（例如 AGENTS.md）会告诉 AI 怎么做事。开启后，每个文件都要你先确认，内容变了再确认一次。',
    ),
    usual: false,
    of: 'account',
    section: 'general',
    whenFixed: i18nKey('该设置由企业策略管理，不能在本机修改'),
  },
  'experimental.exec_sandbox': {
    title: i18nKey('命令沙箱'),
    meaning: i18nKey(
      '默认关闭，标准执行可直接使用系统允许访问的文件和命令。开启后，命令只允许写所选工作目录及临时目录，网络照常可用；自动执行不使用命令沙箱，只读分析仍禁止写入。命令被沙箱拦下时，可在命令卡片中选择不带沙箱重跑。',
    ),
    usual: false,
    of: 'account',
    section: 'experimental',
    whenFixed: experimentalFixed,
    variable: 'QUORVANE_EXEC_SANDBOX',
    stage: 'beta',
  },
  'experimental.lifecycle_hooks': {
    title: i18nKey('对话钩子'),
    meaning: i18nKey(
      '开启后，「设置 → 钩子」里在对话开始、发送消息、一轮结束等时刻运行的钩子也会生效。工具调用前后的钩子不受影响。',
    ),
    usual: false,
    of: 'account',
    section: 'experimental',
    whenFixed: experimentalFixed,
    stage: 'experimental',
  },
} as const satisfies Readonly<Record<string, SettingRow>>;

export type SettingName = keyof typeof SETTINGS;
type ValueOf<Row> = Row extends { readonly choices: infer Choices } ? keyof Choices : boolean;
export type SettingValue<Name extends SettingName = SettingName> = ValueOf<(typeof SETTINGS)[Name]>;

export const isSettingName = (name: unknown): name is SettingName =>
  typeof name === 'string' && Object.hasOwn(SETTINGS, name);

export const settingsIn = (section: string): readonly SettingName[] =>
  (Object.keys(SETTINGS) as SettingName[]).filter((name) => SETTINGS[name].section === section);

/** All that can be chosen, in the order of the row. */
export const valuesOf = <Row extends SettingRow>({ choices }: Row): readonly ValueOf<Row>[] =>
  (choices ? Object.keys(choices) : [true, false]) as ValueOf<Row>[];
