// The service names its fields in snake_case, the application in camelCase. Objects whose keys are data, such as names of
// variables or columns, are skipped: their content arrives as it was sent.

import { types } from 'node:util';

/** Fields, by their name in the application, that hold such objects wherever they occur. */
export const DEFAULT_SKIP_KEYS: ReadonlySet<string> = new Set(['combinations', 'rows']);

interface ConversionOptions {
  readonly skipKeys?: ReadonlySet<string>;
}

/** A copy for the service. Absent members are left out. */
export function camelToSnake(value: unknown, { skipKeys = DEFAULT_SKIP_KEYS }: ConversionOptions = {}): unknown {
  return converted(value, ([key, member]) => {
    if (member === undefined) return [];
    return [[camelToSnakeKey(key), skipKeys.has(key) ? member : camelToSnake(member, { skipKeys })]];
  });
}

/** A copy for the application. */
export function snakeToCamel(value: unknown, { skipKeys = DEFAULT_SKIP_KEYS }: ConversionOptions = {}): unknown {
  return converted(value, ([key, member]) => {
    const name = key.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
    return [[name, skipKeys.has(name) ? member : snakeToCamel(member, { skipKeys })]];
  });
}

type Entry = [key: string, member: unknown];

function converted(value: unknown, convert: (entry: Entry) => Entry[]): unknown {
  if (Array.isArray(value)) return value.map((item) => converted(item, convert));
  if (typeof value !== 'object' || value === null || types.isDate(value) || ArrayBuffer.isView(value)) return value;
  return Object.fromEntries(Object.entries(value).flatMap(convert));
}

/** "apiKey" and "APIKey" are both "api_key". */
const camelToSnakeKey = (key: string) =>
  key
    .replaceAll(/([a-z\d])([A-Z])/g, '$1_$2')
    .replaceAll(/([A-Z])([A-Z][a-z])/g, '$1_$2')
    .toLowerCase();
