// What people are asked for so that something can be used, and the form that they get for it.

import type { Loose } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { DependencyAskDto } from '../../../bridge/requests/taskRuns.ts';

export interface AskField {
  readonly key: string;
  readonly label: string;
  readonly hint?: string | undefined;
  readonly placeholder?: string | undefined;
  readonly secret: boolean;
  readonly required: boolean;
}

export type { DependencyAskDto };

export interface DependencyAsk {
  readonly dto: DependencyAskDto;
  readonly fields: readonly AskField[];
  /** Does what the answer says. Gives what went wrong, for people. */
  readonly apply?: (values: Values) => Promise<string | undefined>;
  readonly actionLabel?: string;
  readonly busyText?: string;
}

export type Values = Readonly<Record<string, string>>;

export type RequirementCheck =
  | { readonly state: 'ok' }
  | { readonly state: 'ask'; readonly ask: DependencyAsk }
  /** It can be done without any input. `fix` gives what went wrong, for people. */
  | { readonly state: 'auto'; readonly fix: () => Promise<string | undefined> }
  /** Nobody can help here. */
  | { readonly state: 'none' };

/** The JSON schema of the form for all these. */
export function buildSchema(asks: readonly DependencyAsk[]): Loose {
  const fields = asks.flatMap(({ dto, fields }) =>
    fields.map((field) => ({ ...field, name: `${dto.key}|${field.key}`, title: dto.title })),
  );
  const properties = fields.map(({ hint, label, name, placeholder, secret, title }) => {
    const example = placeholder && t('例如 {p0}', { p0: placeholder });
    const description = [hint, example].filter(Boolean).join(t('；'));
    return [
      name,
      {
        type: 'string',
        title: asks.length > 1 ? `${title} · ${label}` : label,
        ...(description && { description }),
        ...(secret && { format: 'password', writeOnly: true }),
      },
    ];
  });
  const required = fields.filter((field) => field.required).map(({ name }) => name);
  return { type: 'object', properties: Object.fromEntries(properties), required };
}

/** The schema of a card under a reply: the form, and what its buttons say. */
export function cardSchema(ask: DependencyAsk, confirmLabel: string): Loose {
  const { actionLabel, busyText, dto, fields } = ask;
  const usual = dto.confirm ? confirmLabel : fields.length > 0 ? t('保存并继续') : t('重新检查并继续');
  return {
    ...buildSchema([ask]),
    ...(dto.links && dto.links.length > 0 && { 'x-qv-links': dto.links }),
    ...(dto.oauthConnectorId && { 'x-qv-oauth': dto.oauthConnectorId }),
    'x-qv-submit-label': actionLabel ?? usual,
    'x-qv-busy-text': busyText ?? (fields.length > 0 ? t('正在保存并检查能不能用…') : t('正在检查…')),
    'x-qv-decline-label': t('暂不配置'),
    'x-qv-hide-cancel': true,
    'x-qv-allow-remember': false,
  };
}

const TYPED: readonly string[] = ['string', 'number', 'boolean'];

/** What was typed, by the keys of the fields. */
export function valuesFor({ dto }: Pick<DependencyAsk, 'dto'>, content: Loose = {}): Values {
  const start = `${dto.key}|`;
  return Object.fromEntries(
    Object.entries(content)
      .filter(([, value]) => value !== null && value !== undefined)
      .map(([name, value]) => {
        const typed = TYPED.includes(typeof value) ? String(value) : '';
        return [name.startsWith(start) ? name.slice(start.length) : name, typed];
      }),
  );
}

export const messageOfAsk = ({ dto }: Pick<DependencyAsk, 'dto'>): string =>
  [dto.why, dto.where].filter(Boolean).join('\n');
