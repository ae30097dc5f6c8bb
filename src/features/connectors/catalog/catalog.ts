// The connectors that the application knows: each can be used after a few values. `listConnectorCatalog` gives them in the
// reader's language.

import { i18nKey } from '../../../base/texts/translate.ts';
import type {
  CatalogField,
  ConnectorCatalogEntry,
  ConnectorProgramNeed,
} from '../../../bridge/requests/connectorMarket.ts';
import type { ConnectorTransport } from '../definition/connectorDef.ts';
import { officeRows } from './rows/office.ts';
import { osintSpecs } from './rows/research.ts';
import type { CatalogRow, FieldRow } from './rows/row.ts';
import { technicalRows } from './rows/technical.ts';
import { webRows } from './rows/web.ts';

export type { CatalogField, ConnectorCatalogEntry };

export type Translate = (text: string) => string;

const identity: Translate = (text) => text;

/** In the order in which people see them. */
const categories = {
  files: i18nKey('文件与表格'),
  code: i18nKey('代码与开发'),
  database: i18nKey('数据库'),
  web: i18nKey('网页抓取'),
  browser: i18nKey('浏览器自动化'),
  search: i18nKey('搜索'),
  docs: i18nKey('文档与知识库'),
  chat: i18nKey('沟通协作'),
  mail: i18nKey('邮件与日历'),
  cloud: i18nKey('云服务'),
  devops: i18nKey('运维监控'),
  business: i18nKey('业务系统'),
  utility: i18nKey('基础工具'),
} as const;

export type CatalogCategory = keyof typeof categories;

export const CATALOG_CATEGORY_ORDER: readonly string[] = Object.keys(categories);

/** Whatever has no place of its own is a basic tool. */
export const catalogCategoryLabel = (category: string, translate = identity): string =>
  translate(Object.hasOwn(categories, category) ? categories[category as CatalogCategory] : categories.utility);

/** Programs that come from a registry need what runs them; a service needs nothing here. */
export function requiresOf(transport: ConnectorTransport): ConnectorProgramNeed | undefined {
  if (transport.kind === 'http') return undefined;
  return transport.command === 'uvx' ? 'uv' : 'managed';
}

export function listConnectorCatalog(translate = identity): readonly ConnectorCatalogEntry[] {
  const withNote = (description: string) =>
    `${description}${translate(i18nKey('。仅限查询你有权了解的对象，并遵守当地法律'))}`;
  const rows = [...officeRows, ...technicalRows, ...webRows, ...osintSpecs(translate, withNote)];
  return rows.map((row) => entryOf(row, translate));
}

function entryOf({ fields = [], ...row }: CatalogRow, translate: Translate): ConnectorCatalogEntry {
  const requires = requiresOf(row.transport);
  return {
    auth: 'none',
    approval: 'ask',
    ...row,
    transport: structuredClone(row.transport),
    name: translate(row.name),
    description: translate(row.description),
    categoryLabel: catalogCategoryLabel(row.category, translate),
    fields: fields.map((field) => fieldOf(field, translate)),
    ...(requires && { requires }),
  };
}

const fieldOf = ({ hint, label, required, secret, ...field }: FieldRow, translate: Translate): CatalogField => ({
  ...field,
  label: translate(label),
  ...(hint && { hint: translate(hint) }),
  required: required === true,
  secret: secret === true,
});

const ID_RE = /^[a-z0-9][a-z0-9-]{0,40}$/;
const FIELD_KEY_RE = /^[A-Za-z_]\w{0,63}$/;
const SHELL_META_RE = /[;&|<>`$(){}\n\r\0]/;
const ARG_PLACEHOLDER_RE = /^\{\{[A-Z_][A-Z0-9_]*\}\}$/;
const ALLOWED_COMMANDS: readonly string[] = ['npx', 'uvx'];

/** What is wrong with them, in words for developers. */
export function validateConnectorCatalog(entries: readonly ConnectorCatalogEntry[]): readonly string[] {
  const ids = entries.map(({ id }) => id);
  return entries.flatMap(({ category, description, fields, id, name, transport }, at) => {
    const args = transport.kind === 'stdio' ? transport.args : [];
    const places = transport.kind === 'stdio' ? args.join(' ') : transport.url;
    return [
      ...(ID_RE.test(id) ? [] : ['its id is invalid']),
      ...(ids.indexOf(id) === at ? [] : ['its id stands twice']),
      ...(name && description ? [] : ['it lacks a name or a description']),
      ...(Object.hasOwn(categories, category) ? [] : [`there is no category "${category}"`]),
      ...(transport.kind === 'http' || ALLOWED_COMMANDS.includes(transport.command)
        ? []
        : ['it starts another program']),
      ...(transport.kind === 'stdio' || transport.url.startsWith('https://') ? [] : ['its address is not encrypted']),
      ...args
        .filter((argument) => SHELL_META_RE.test(argument) && !ARG_PLACEHOLDER_RE.test(argument))
        .map((argument) => `its argument "${argument}" means something to a shell`),
      ...fields.flatMap(({ key, target }) => [
        ...(FIELD_KEY_RE.test(key) ? [] : [`the key "${key}" is invalid`]),
        ...((target === 'arg' || target === 'url') && !places.includes(`{{${key}}}`) ? [`"${key}" has no place`] : []),
      ]),
    ].map((fault) => `${id}: ${fault}`);
  });
}
