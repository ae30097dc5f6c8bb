// How many of the installed skills can be found by themselves.

import { access, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { jsonIn, list, record, text } from '../../../base/loose.ts';
import { metaFile } from './libraryIndex.ts';
import { parseMetaJsonl } from './metadata.ts';

export interface RoutedSkills {
  readonly ready: number;
  /** Their source doesn't say what they are for. */
  readonly pending: number;
  /** How well the search did in a test of the source. */
  readonly evalReportPath?: string;
}

export async function routedSkills(library: string): Promise<RoutedSkills> {
  const manifest = record(jsonIn(await readFile(join(library, '__manifest.json'), 'utf8').catch(() => '')));
  const installed = list(manifest.skills).map(record);
  const rows = [...parseMetaJsonl(await readFile(metaFile(library), 'utf8').catch(() => ''))];
  const known = new Set(rows.map(({ path, name }) => path ?? name));
  const ready = installed.filter(
    ({ category, name }) => known.has(`${text(category)}/${text(name)}`) || known.has(text(name)),
  ).length;
  const evalReportPath = join(library, '.routing', 'eval-report.md');
  const hasReport = await access(evalReportPath).then(
    () => true,
    () => false,
  );
  return { ready, pending: installed.length - ready, ...(hasReport && { evalReportPath }) };
}
