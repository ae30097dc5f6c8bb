// The JSON schema of the data that a step must hand in, for models that submit them in a form of their own.

import { list, record, text } from '../../../base/loose.ts';
import type { NodeConfig, OutputField } from '../document/definition.ts';
import { DATA_LABELS_KEY } from './dataBlock.ts';

export type JsonSchema = Readonly<Record<string, unknown>>;

const JSON_TYPES: ReadonlyMap<unknown, string> = new Map([
  ['string', 'string'],
  ['number', 'number'],
  ['integer', 'integer'],
  ['boolean', 'boolean'],
  ['date', 'string'],
  ['array', 'array'],
  ['object', 'object'],
]);

const RESERVED: readonly (readonly [name: string, schema: Shape])[] = [
  ['data_unavailable', { type: 'boolean', description: 'true only when the real data cannot be obtained' }],
  ['reason', { type: 'string', description: 'what is missing, when data_unavailable is true' }],
  [
    DATA_LABELS_KEY,
    {
      type: 'object',
      description:
        'display name for each field key above, written in the same language as your reply; keys stay unchanged',
    },
  ],
];

/** A schema while it grows. Names come from workflows, so they are kept apart from the object's own. */
interface Shape {
  type?: string;
  description?: string;
  properties?: Map<string, Shape>;
  required?: Set<string>;
  items?: Shape;
}

/** Nothing when a field's path is no path: then no such form is asked for. */
export function dataContractOutputSchema(config: NodeConfig | undefined): JsonSchema | undefined {
  const fields = new Map(outputFields(config).map((field) => [field.name.trim(), field]));
  const required = requiredPaths(config);
  const properties = new Map<string, Shape>();
  const root: Shape = { type: 'object', properties };
  for (const path of new Set([...fields.keys(), ...required])) {
    const segments = path.split('.');
    if (segments.some((segment) => nameIn(segment) === '')) return undefined;
    const last = grow(root, segments, required.has(path));
    describe(last, fields.get(path));
  }
  const table: Shape = { type: 'array', items: { type: 'object' } };
  const reserved = record(config?.outputSchema).type === 'table' ? [['rows', table] as const, ...RESERVED] : RESERVED;
  for (const [name, shape] of reserved) if (!properties.has(name)) properties.set(name, shape);
  return schemaOf(root);
}

export const outputFields = (config: NodeConfig | undefined): readonly OutputField[] =>
  list(record(config?.outputSchema).fields).filter(
    (field): field is OutputField => text(record(field).name).trim() !== '',
  );

/** What the data must hold, by the fields' own mark and by the rules. */
export const requiredPaths = (config: NodeConfig | undefined): ReadonlySet<string> =>
  new Set([
    ...outputFields(config).flatMap(({ name, required }) => (required === true ? [name.trim()] : [])),
    ...list(config?.acceptance)
      .map(record)
      .filter(({ kind }) => kind === 'required_fields')
      .flatMap(({ fields }) => list(fields).map((field) => text(field).trim()))
      .filter((path) => path !== ''),
  ]);

const nameIn = (segment: string): string => segment.replace(/\[\]$/, '');

/** The shape at the path, made where it is missing. The root requires nothing, or nobody could say that data are missing. */
function grow(root: Shape, segments: readonly string[], isRequired: boolean): Shape {
  let place = root;
  for (const [index, segment] of segments.entries()) {
    const name = nameIn(segment);
    if (index > 0) {
      place.type = 'object';
      place.properties ??= new Map();
      if (isRequired) place.required = (place.required ?? new Set()).add(name);
    }
    const property = place.properties?.get(name) ?? {};
    place.properties?.set(name, property);
    if (segment.endsWith('[]')) {
      property.type = 'array';
      property.items ??= {};
      place = property.items;
    } else {
      place = property;
    }
  }
  return place;
}

function describe(shape: Shape, field: OutputField | undefined): void {
  const type = JSON_TYPES.get(field?.type);
  if (!type || shape.properties || shape.items) return;
  shape.type = type;
  const description = [text(field?.description), field?.unit && `unit: ${field.unit}`].filter(Boolean).join('; ');
  if (description) shape.description = description;
}

const schemaOf = ({ properties, required, items, ...plain }: Shape): JsonSchema => ({
  ...plain,
  ...(properties && { properties: Object.fromEntries([...properties].map(([name, one]) => [name, schemaOf(one)])) }),
  ...(required && { required: [...required] }),
  ...(items && { items: schemaOf(items) }),
});
