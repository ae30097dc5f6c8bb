// Code, databases and the watch over what runs.

import { i18nKey } from '../../../../base/texts/translate.ts';
import { type CatalogRow, npx, remote, uvx } from './row.ts';
import { tokenField } from './tokenField.ts';

export const technicalRows: readonly CatalogRow[] = [
  {
    id: 'github',
    name: 'GitHub',
    description: i18nKey('查看和管理 GitHub 仓库：代码、议题、合并请求与流水线'),
    category: 'code',
    icon: 'ri-github-line',
    transport: remote('https://api.githubcopilot.com/mcp/'),
    fields: [
      tokenField(
        i18nKey('在 GitHub 的开发者设置里生成，只勾选要用到的仓库权限'),
        'https://github.com/settings/personal-access-tokens',
      ),
    ],
    approval: 'ask_write',
    homepage: 'https://github.com/github/github-mcp-server',
  },
  {
    id: 'gitlab',
    name: 'GitLab',
    description: i18nKey('查看和管理 GitLab 项目：代码、议题、合并请求与流水线，也支持公司自建的 GitLab'),
    category: 'code',
    icon: 'ri-gitlab-line',
    transport: npx('@zereight/mcp-gitlab'),
    fields: [
      {
        key: 'GITLAB_PERSONAL_ACCESS_TOKEN',
        target: 'env',
        label: i18nKey('访问令牌'),
        applyUrl: 'https://gitlab.com/-/user_settings/personal_access_tokens',
        required: true,
        secret: true,
      },
      {
        key: 'GITLAB_API_URL',
        target: 'env',
        label: i18nKey('接口网址'),
        hint: i18nKey('公司自建的 GitLab 才要改'),
        defaultValue: 'https://gitlab.com/api/v4',
      },
    ],
    approval: 'ask_write',
    homepage: 'https://github.com/zereight/gitlab-mcp',
  },
  {
    id: 'postgres',
    name: 'PostgreSQL',
    description: i18nKey('查询 PostgreSQL 数据库、查看表结构、分析慢查询；只读，不改数据'),
    category: 'database',
    icon: 'ri-database-2-line',
    transport: uvx('postgres-mcp', '--access-mode=restricted'),
    fields: [
      {
        key: 'DATABASE_URI',
        target: 'env',
        label: i18nKey('连接地址'),
        placeholder: 'postgresql://user:password@host:5432/database',
        required: true,
        secret: true,
      },
    ],
    approval: 'ask_write',
    homepage: 'https://github.com/crystaldba/postgres-mcp',
  },
  {
    id: 'mysql',
    name: 'MySQL',
    description: i18nKey('查询 MySQL 数据库和查看表结构；默认只读，不改数据'),
    category: 'database',
    icon: 'ri-database-2-line',
    // Otherwise it ends without a word when the database can't be reached.
    transport: { ...npx('@benborla29/mcp-server-mysql'), env: { ENABLE_LOGGING: '1' } },
    fields: [
      { key: 'MYSQL_HOST', target: 'env', label: i18nKey('服务器'), placeholder: 'db.company.com', required: true },
      { key: 'MYSQL_PORT', target: 'env', label: i18nKey('端口'), defaultValue: '3306' },
      { key: 'MYSQL_USER', target: 'env', label: i18nKey('用户名'), required: true },
      { key: 'MYSQL_PASS', target: 'env', label: i18nKey('密码'), required: true, secret: true },
      { key: 'MYSQL_DB', target: 'env', label: i18nKey('数据库名称') },
    ],
    approval: 'ask_write',
    homepage: 'https://github.com/benborla/mcp-server-mysql',
  },
  {
    id: 'mongodb',
    name: 'MongoDB',
    description: i18nKey('查询 MongoDB 数据库、统计和查看索引；只读，不改数据'),
    category: 'database',
    icon: 'ri-database-2-line',
    transport: { ...npx('mongodb-mcp-server@2', '--readOnly'), env: { MDB_MCP_TELEMETRY: 'disabled' } },
    fields: [
      {
        key: 'MDB_MCP_CONNECTION_STRING',
        target: 'env',
        label: i18nKey('连接地址'),
        placeholder: 'mongodb://user:password@host:27017/database',
        required: true,
        secret: true,
      },
    ],
    approval: 'ask_write',
    homepage: 'https://github.com/mongodb-js/mongodb-mcp-server',
  },
  {
    id: 'sentry',
    name: 'Sentry',
    description: i18nKey('查看 Sentry 里的报错、发生经过和影响范围'),
    category: 'devops',
    icon: 'ri-bug-line',
    transport: remote('https://mcp.sentry.dev/mcp'),
    auth: 'oauth',
    approval: 'ask_write',
    homepage: 'https://docs.sentry.io/product/sentry-mcp/',
  },
];
