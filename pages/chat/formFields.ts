// The fields of a form that somebody is asked to fill in, as its schema describes them, and the answer as the schema wants it.

import { type Loose, list, record, text } from '../../src/base/loose.ts';

export interface FormField {
  readonly name: string;
  readonly label: string;
  readonly hint: string;
  /** Of an `input`; "choice" has `choices`. */
  readonly type: 'text' | 'password' | 'email' | 'url' | 'date' | 'datetime-local' | 'number' | 'checkbox' | 'choice';
  readonly required: boolean;
  readonly choices: readonly { readonly value: string; readonly label: string }[];
  readonly usual: string | boolean;
}

/** By the format of a text. */
const TYPES: Readonly<Record<string, FormField['type']>> = {
  password: 'password',
  email: 'email',
  uri: 'url',
  date: 'date',
  'date-time': 'datetime-local',
};

export function fieldsOf(schema: Loose): readonly FormField[] {
  const required = list(schema.required);
  return Object.entries(record(schema.properties)).map(([name, described]) => {
    const property = record(described);
    const choices = choicesOf(property);
    const type = choices.length > 0 ? 'choice' : typeOf(property);
    const usual = property.default;
    return {
      name,
      label: text(property.title) || name,
      hint: text(property.description),
      type,
      // A tick that is missing says no.
      required: required.includes(name) && type !== 'checkbox',
      choices,
      usual: type === 'checkbox' ? usual === true : usual === undefined || usual === null ? '' : String(usual),
    };
  });
}

function typeOf({ format, type }: Loose): FormField['type'] {
  if (type === 'boolean') return 'checkbox';
  if (type === 'number' || type === 'integer') return 'number';
  return TYPES[text(format)] ?? 'text';
}

function choicesOf({ enum: values, enumNames, oneOf }: Loose): FormField['choices'] {
  const names = list(enumNames);
  const titled = list(oneOf).map((one) => ({ value: text(record(one).const), label: text(record(one).title) }));
  const plain = list(values).map((value, at) => ({ value: text(value), label: text(names[at]) }));
  return [...titled, ...plain]
    .filter(({ value }) => value !== '')
    .map(({ label, value }) => ({ value, label: label || value }));
}

/** What was left empty is left out. */
export function answerOf(fields: readonly FormField[], entered: Loose): Loose {
  const answers = fields.flatMap(({ name, type }): [string, unknown][] => {
    const value = entered[name];
    if (type === 'checkbox') return [[name, value === true]];
    const typed = String(value ?? '');
    if (typed === '') return [];
    if (type === 'number') return [[name, Number(typed)]];
    return [[name, type === 'datetime-local' ? new Date(typed).toISOString() : typed]];
  });
  return Object.fromEntries(answers);
}
