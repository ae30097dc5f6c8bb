// Names an entry whose source may have no name for it.

import { isRecord, type Loose } from '../../base/loose.ts';

/** The first of these fields that says something; else a name made from all that the record holds. */
export function idOf(source: unknown, ...fields: readonly string[]): string {
  const given: Loose = isRecord(source) ? source : {};
  const named = fields.map((field) => given[field] ?? '').find((value) => value !== '');
  if (named !== undefined) return String(named);
  return typeof source === 'string' ? source : `anon_${hashOf(JSON.stringify(source) ?? '')}`;
}

function hashOf(content: string): string {
  let hash = 5381;
  for (let at = 0; at < content.length; at++) hash = (hash * 33 + content.charCodeAt(at)) | 0;
  return (hash >>> 0).toString(36);
}
