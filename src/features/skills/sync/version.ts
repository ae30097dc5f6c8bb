// Whether a library would come out the same if it were built again.

import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { SKILL_COMPETITOR_REVISION } from '../audit/competitors.ts';
import { SKILL_AUDIT_REVISION } from '../audit/findings.ts';
import { skillDirectoryDigest } from '../audit/folderDigest.ts';
import { ARCHIVE_SYNCED_MARK } from '../library/cleaning.ts';
import { TEMPLATE_RULES_REVISION } from '../routing/templates.ts';
import { SKILL_DOCTOR_RULES_VERSION } from '../scanner/rules/table.ts';
import { skillsRootOf } from '../source/discover.ts';
import { headOf } from '../source/repository.ts';

export interface VersionInputs {
  /** Nothing while the account's source couldn't be fetched. */
  readonly cache: string | undefined;
  /** Of the application. */
  readonly version: string;
  /** The skills that it brings. */
  readonly shipped: string;
}

/** Nothing for a cache that doesn't say what it holds. */
export async function computeSourceVersion({ cache, version, shipped }: VersionInputs): Promise<string | undefined> {
  const base = cache === undefined ? 'none' : await stateOf(cache);
  if (base === undefined) return undefined;
  return [
    base,
    version,
    `bundled-${(await skillDirectoryDigest(shipped).catch(() => '0')).slice(0, 8)}`,
    `audit-${SKILL_AUDIT_REVISION}`,
    `competitors-${SKILL_COMPETITOR_REVISION}`,
    `doctor-${SKILL_DOCTOR_RULES_VERSION}`,
    `routing-${cache === undefined ? 'none' : await routingOf(cache)}`,
    `gen-neutral-${TEMPLATE_RULES_REVISION}`,
  ].join(':');
}

async function stateOf(cache: string): Promise<string | undefined> {
  const mark = await readFile(join(cache, ARCHIVE_SYNCED_MARK), 'utf8').catch(() => '');
  return (await headOf(cache)) ?? (mark.trim() || undefined);
}

async function routingOf(cache: string): Promise<string> {
  const meta = await stat(join(await skillsRootOf(cache), '.routing', 'meta.jsonl')).catch(() => undefined);
  return meta ? `${meta.size}-${Math.trunc(meta.mtimeMs)}` : 'none';
}

/** Another one when the agent was updated; nothing for a command that the system looks up. */
export async function computeAgentStamp(executable: string | undefined): Promise<string | undefined> {
  if (executable === undefined || !/[\\/]/.test(executable)) return undefined;
  const stats = await stat(executable).catch(() => undefined);
  return stats && `${Math.trunc(stats.mtimeMs)}:${stats.size}`;
}
