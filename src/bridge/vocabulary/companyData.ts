// How company data may be read, and by whom.

import { i18nKey } from '../../base/texts/translate.ts';

/** Whether models count as the company's own. */
export const RESIDENCIES = ['auto', 'private', 'public'] as const;
export type Residency = (typeof RESIDENCIES)[number];

export const RESIDENCY_NAMES: Readonly<Record<Residency, string>> = {
  auto: i18nKey('按每个模型的地址判断'),
  private: i18nKey('内网里的模型都算私有部署'),
  public: i18nKey('只有本机和登记过的主机算私有部署'),
};

export const DATABASE_TYPES = ['postgresql', 'mysql', 'oracle', 'sqlite'] as const;
export type DatabaseType = (typeof DATABASE_TYPES)[number];
export const DATABASE_TYPE_NAMES: Readonly<Record<DatabaseType, string>> = {
  postgresql: 'PostgreSQL',
  mysql: 'MySQL / MariaDB',
  oracle: 'Oracle',
  sqlite: 'SQLite',
};
