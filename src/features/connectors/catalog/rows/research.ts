// Research on companies from open sources. The scripts come with the skill that tells how to use them.

import { i18nKey } from '../../../../base/texts/translate.ts';
import { type CatalogRow, type FieldRow, uvx } from './row.ts';

type Translate = (text: string) => string;
type Research = Pick<CatalogRow, 'id' | 'icon' | 'name' | 'description'> & {
  readonly script: string;
  readonly fields?: readonly FieldRow[];
};

const FOLDER = '/…/ft-b2b-osint-research/scripts/mcp_servers/';

const research: readonly Research[] = [
  {
    id: 'ft-osint-web-check',
    icon: 'ri-global-line',
    name: i18nKey('网站情报检查'),
    script: 'web_check_mcp.py',
    description: i18nKey(
      '查域名的技术栈、DNS 与邮件安全记录、注册信息、网页存档与威胁情报，只访问公开接口，不需要密钥',
    ),
  },
  {
    id: 'ft-osint-trade-intel',
    icon: 'ri-ship-line',
    name: i18nKey('贸易情报检查'),
    script: 'trade_intel.py',
    description: i18nKey(
      '查进口记录线索、采购意向、付款风险与名单命中；部分兜底会抓搜索结果页，常被拦，正式名单筛查用「出口管制核查」或名单筛查技能',
    ),
  },
  {
    id: 'ft-osint-sales-intel',
    icon: 'ri-contacts-book-line',
    name: i18nKey('企业邮箱查询'),
    script: 'sales_intel.py',
    description: i18nKey('按公司域名查公开的企业邮箱与联系人，需自备 Hunter 密钥；查到的邮箱发信前仍要验证'),
    fields: [
      {
        key: 'HUNTER_API_KEY',
        target: 'env',
        label: i18nKey('Hunter 密钥'),
        applyUrl: 'https://hunter.io/api-keys',
        required: true,
        secret: true,
      },
    ],
  },
];

/** `withNote` adds to a description that whoever asks needs the right to. */
export const osintSpecs = (translate: Translate, withNote: Translate): readonly CatalogRow[] =>
  research.map(({ description, fields = [], script, ...row }) => ({
    ...row,
    description: withNote(translate(description)),
    category: 'web',
    approval: 'ask',
    transport: uvx('--from', 'fastmcp', '--with', 'certifi', 'fastmcp', 'run', '{{SCRIPT_PATH}}'),
    fields: [
      {
        key: 'SCRIPT_PATH',
        target: 'arg',
        label: i18nKey('脚本完整路径'),
        required: true,
        hint: i18nKey(
          '技能库 foreign-trade 分类里 ft-b2b-osint-research 目录下 scripts/mcp_servers 中对应脚本的完整路径',
        ),
        placeholder: `${FOLDER}${script}`,
      },
      ...fields,
    ],
  }));
