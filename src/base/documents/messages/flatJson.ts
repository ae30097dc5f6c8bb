// Writes a JSON value as lines that say where each value stands: "orders[2].price: 12".

import { t } from '../../texts/translate.ts';

/** One after the other, since a small file can hold very many long ones: whoever has enough stops. */
export function* flattenJson(value: unknown, path = ''): Generator<string> {
  if (value === null || value === undefined) {
    yield `${path}: ${t('（空）')}`;
  } else if (Array.isArray(value)) {
    if (value.length === 0) yield `${path}: ${t('（空列表）')}`;
    for (const [index, item] of value.entries()) yield* flattenJson(item, `${path}[${index + 1}]`);
  } else if (typeof value === 'object') {
    const members = Object.entries(value);
    if (members.length === 0) yield `${path}: ${t('（空）')}`;
    for (const [name, member] of members) yield* flattenJson(member, path ? `${path}.${name}` : name);
  } else {
    yield `${path}: ${value}`;
  }
}
