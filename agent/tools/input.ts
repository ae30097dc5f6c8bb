// Reads what a model calls a tool with. A call that doesn't fit the tool's description gets an answer that lets the model
// repair it; what lies deeper than the fields themselves, the tool judges.

import { isRecord, type Loose, list, record, text } from '../../src/base/loose.ts';
import type { ToolDescription } from '../model/message.ts';

const kinds: Readonly<Record<string, (value: unknown) => boolean>> = {
  array: Array.isArray,
  boolean: (value) => typeof value === 'boolean',
  integer: Number.isInteger,
  null: (value) => value === null,
  number: (value) => typeof value === 'number',
  object: isRecord,
  string: (value) => typeof value === 'string',
};

/** Throws what the model has to mend. */
export function readInput(written: string, { name, parameters }: ToolDescription): Loose {
  const input = parsed(written, name);
  const required = list(parameters.required);
  for (const [field, schema] of Object.entries(record(parameters.properties))) {
    const { type } = record(schema);
    const types = (Array.isArray(type) ? type : [type]).map((kind) => text(kind)).filter((kind) => kinds[kind]);
    const value = input[field];
    // Some models write null for what they leave out.
    const isMissing = value === undefined || (value === null && !types.includes('null'));
    const isRequired = required.includes(field);
    if (isMissing ? isRequired : types.length > 0 && !types.some((kind) => kinds[kind]?.(value))) {
      const wanted = types.length > 0 ? ` as a ${types.join(' or ')}` : '';
      throw new Error(`${name} needs "${field}"${wanted}. Call it again with all required fields.`);
    }
  }
  return input;
}

function parsed(written: string, name: string): Loose {
  try {
    return record(JSON.parse(written || '{}'));
  } catch (error) {
    const reason = error instanceof Error ? error.message : error;
    throw new Error(
      `The input of ${name} is not valid JSON (${reason}). Nothing was done. Call it again with complete, valid JSON; write long files in several steps.`,
    );
  }
}
