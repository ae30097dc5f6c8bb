// The sections of settings, in the order in which people see them. Each has its row in the table of places, which names it;
// a feature that people can set something about adds both.

import type { Component } from 'vue';
import { i18nKey, t } from '../../src/base/texts/translate.ts';
import { KEY_ACTIONS_IN_USE, KEYMAP_ACTIONS } from '../../src/bridge/vocabulary/keys.ts';
import { placeAt } from '../../src/bridge/vocabulary/places.ts';
import { SETTINGS, settingsIn } from '../../src/bridge/vocabulary/settings.ts';
import { hasOwnModels } from '../brand.ts';
import ConnectorSettings from '../connectors/ConnectorSettings.vue';
import DataMoves from '../data-moves/DataMoves.vue';
import HookSettings from '../hooks/HookSettings.vue';
import OperationsPage from '../operations/OperationsPage.vue';
import ResourceBoard from '../resources/ResourceBoard.vue';
import TeamAccounts from '../team/TeamAccounts.vue';
import UpdateSettings from '../updates/UpdateSettings.vue';
import AccountSettings from './AccountSettings.vue';
import AuditSettings from './AuditSettings.vue';
import ConnectionSettings from './ConnectionSettings.vue';
import EngineSettings from './EngineSettings.vue';
import KeySettings from './KeySettings.vue';
import LocalComponents from './LocalComponents.vue';
import LocalModel from './LocalModel.vue';
import MemoryList from './MemoryList.vue';
import ModelSettings from './ModelSettings.vue';
import ModelTierSettings from './ModelTierSettings.vue';
import RuleSettings from './RuleSettings.vue';
import SendingMail from './SendingMail.vue';
import SystemPermissions from './SystemPermissions.vue';

/**
 * The id does three jobs: `sectionAt` finds the section by it, `addressOf` puts it into the
 * address, and `settingsIn` gets it to find the settings that belong here. Changing one means
 * changing the places and settings that refer to it. Sections such as 'general' have no page of
 * their own and consist of setting fields alone.
 */
export interface Section {
  readonly id: string;
  /** Stands above the fields of the settings that name this section. */
  readonly page?: Component;
  /** What people look for on it: the names of its fields and buttons. Source texts. */
  readonly holds?: readonly string[];
}

/**
 * The name is a source text, and `groupsFor` hands it on untranslated, so whoever shows a group
 * translates it. A search result has the same shape, with fewer sections.
 */
export interface SectionGroup {
  readonly name: string;
  readonly sections: readonly Section[];
}

/**
 * Lets a search for the name of an action find the section for keys. The list is built once, but
 * holds source texts, which are translated at each search.
 */
const keyActions = KEY_ACTIONS_IN_USE.map((action) => KEYMAP_ACTIONS[action].name);

/** A brand with models of its own leaves nothing of this to choose. */
const modelChoices: readonly Section[] = [
  {
    id: 'ai-models',
    page: ModelSettings,
    holds: [i18nKey('服务商'), i18nKey('接口地址'), i18nKey('API Key（密钥）'), i18nKey('模型')],
  },
  { id: 'model-tiers', page: ModelTierSettings, holds: [i18nKey('模型体检')] },
  { id: 'local-model', page: LocalModel, holds: [i18nKey('智脑')] },
];

/**
 * Built once when the module loads, so `hasOwnModels` is settled from then on: either 'connection'
 * stands here or the three sections of `modelChoices`, never both. Names such as 'SMTP' are plain
 * strings because they read the same in every language.
 */
export const groups: readonly SectionGroup[] = [
  {
    name: i18nKey('账号'),
    sections: [
      { id: 'account', page: AccountSettings, holds: [i18nKey('退出登录')] },
      { id: 'team', page: TeamAccounts, holds: [i18nKey('添加子账号'), i18nKey('企业微信通讯录')] },
      {
        id: 'data-migration',
        page: DataMoves,
        holds: [i18nKey('导出我的数据'), i18nKey('导入数据'), i18nKey('从其他 AI 助手带过来')],
      },
    ],
  },
  {
    name: i18nKey('模型'),
    sections: [
      ...(hasOwnModels
        ? [{ id: 'connection', page: ConnectionSettings, holds: [i18nKey('重新连接'), i18nKey('模型')] }]
        : modelChoices),
      { id: 'speech-models', page: LocalComponents, holds: [i18nKey('下载来源'), 'Whisper'] },
      { id: 'engines', page: EngineSettings, holds: ['RuzuRida', 'Hermes', 'Claude Code', 'Node.js'] },
    ],
  },
  {
    name: i18nKey('能力'),
    sections: [
      { id: 'connectors', page: ConnectorSettings, holds: ['MCP', i18nKey('从其他助手导入')] },
      { id: 'memory', page: MemoryList, holds: [i18nKey('记住的内容')] },
      { id: 'hooks', page: HookSettings, holds: [i18nKey('最近的运行')] },
      { id: 'resources', page: ResourceBoard, holds: [i18nKey('数据库驱动'), 'Python'] },
    ],
  },
  {
    name: i18nKey('消息与通知'),
    sections: [{ id: 'notify' }, { id: 'sending-mail', page: SendingMail, holds: ['SMTP', 'IMAP'] }],
  },
  {
    name: i18nKey('安全'),
    sections: [
      { id: 'rules', page: RuleSettings, holds: [i18nKey('自动审查'), i18nKey('工具输出上限')] },
      { id: 'audit', page: AuditSettings, holds: [i18nKey('企业策略')] },
    ],
  },
  {
    name: i18nKey('本机'),
    sections: [
      { id: 'general' },
      { id: 'keys', page: KeySettings, holds: keyActions },
      { id: 'experimental' },
      { id: 'system-permissions', page: SystemPermissions, holds: [i18nKey('麦克风'), i18nKey('操作电脑')] },
      { id: 'updates', page: UpdateSettings, holds: [i18nKey('检查更新')] },
      {
        id: 'operations',
        page: OperationsPage,
        holds: [i18nKey('修复引擎'), i18nKey('智能体服务'), i18nKey('后台进程'), i18nKey('任务记录')],
      },
    ],
  },
];

/** Many sentences send people to the choice of models; where there is none, they mean the connection. */
export function sectionAt(id: string): Section | undefined {
  // With models of the brand's own, 'ai-models', 'model-tiers' and 'local-model' all lead to
  // 'connection', while 'memory' stays as it is. The ids are looked up in `modelChoices` because
  // `groups` doesn't contain them in that case.
  const isChoice = hasOwnModels && modelChoices.some((section) => section.id === id);
  // An id that no section has gives undefined, and so does 'connection' where the brand has no
  // models of its own.
  return groups.flatMap(({ sections }) => sections).find((section) => section.id === (isChoice ? 'connection' : id));
}

/**
 * Also the key under which `placeAt` finds the section's name, so it must match the table of
 * places to the letter: 'memory' gives '/settings?section=memory'. The id goes in unescaped and
 * has to be fit for an address.
 */
export const addressOf = ({ id }: Section): string => `/settings?section=${id}`;
/**
 * Translated at each call instead of being kept. An address that has no place falls back to the
 * empty text.
 */
export const nameOf = (section: Section): string => t(placeAt(addressOf(section))?.name ?? '');

/**
 * Source texts that a search looks through besides the names. The titles of settings are included
 * so that a section without `holds`, such as 'notify', can be found by its fields.
 */
const textsOn = ({ id, holds = [] }: Section): readonly string[] => [
  ...holds,
  ...settingsIn(id).map((setting) => SETTINGS[setting].title),
];

/** The groups with those sections that have to do with what somebody looks for. */
export function groupsFor(sought: string): readonly SectionGroup[] {
  // Blank input becomes the empty string, which every text includes, so all groups come back
  // whole.
  const wanted = sought.trim().toLowerCase();
  const hits = (text: string) => text.toLowerCase().includes(wanted);
  return groups.flatMap(({ name, sections }) => {
    // The section's name is translated already and stays outside the `map`; the others are source
    // texts and pass through `t` first. The group's name is among them, so a search that hits it
    // keeps all of the group's sections.
    const found = sections.filter((section) =>
      [nameOf(section), ...[name, ...textsOn(section)].map((text) => t(text))].some(hits),
    );
    // A group without a hit disappears instead of leaving an empty heading. The others are new
    // objects, and `groups` itself stays unchanged.
    return found.length > 0 ? [{ name, sections: found }] : [];
  });
}
