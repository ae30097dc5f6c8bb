// What was planned for a goal, so that the same goal needs no model again, and how far an unfinished plan has come. Each text
// has a file; the newest are kept. Nothing here is missed when it is gone.

import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../base/digest.ts';
import { writeFileAtomicSync } from '../../../base/files/atomicWrite.ts';
import { isRecord, jsonIn } from '../../../base/loose.ts';
import { getLocale } from '../../../base/texts/translate.ts';
import type { AccountScope } from '../../../core/accounts/accountScope.ts';
import type { LlmNeeds } from '../../../core/models/calls/llmOnce.ts';
import { usualBrain } from '../../../core/models/settings/roleBrain.ts';
import type { GenerationCheckpoint } from './fromRequirement.ts';
import type { PlainPlan } from './plainGeneration.ts';

const FILES_MAX = 50;

/** Which way a text went: as a written plan, in the form that `normalizePlan` gives it, or as an ordinary goal. */
export type PlanRoute = { readonly spec: unknown } | { readonly plan: CachedPlan };

export type CachedPlan = Pick<PlainPlan, 'tasks' | 'checklist'>;

interface PlanRecord {
  readonly route?: PlanRoute;
  readonly progress?: GenerationCheckpoint;
}

export interface PlannedText {
  /** With all that was added to it and the texts of its files. */
  readonly text: string;
  /** How many employees may work on it. */
  readonly quota: number;
  /** Says what the department does. */
  readonly department: string;
}

/** The folder of the account in use. Ask once for each request: another account may follow. */
export const planCacheAt = (scope: Pick<AccountScope, 'accountPath'>): string => scope.accountPath('plan-cache');

export function plainPlanKey(
  { resolveBrainForRole }: Pick<LlmNeeds, 'resolveBrainForRole'>,
  { text, quota, department }: PlannedText,
): string {
  const { provider = '', model = '' } = usualBrain(resolveBrainForRole) ?? {};
  return sha256Hex(JSON.stringify([text, quota, department, provider, model, getLocale()]));
}

export const readRoute = (at: string, key: string): PlanRoute | undefined => read(at, key).route;
export const readProgress = (at: string, key: string): GenerationCheckpoint | undefined => read(at, key).progress;

/** Without a route the next request plans anew. */
export function keepRoute(at: string, key: string, route: PlanRoute | undefined): void {
  write(at, key, { ...read(at, key), route });
}

export function keepProgress(at: string, key: string, progress: GenerationCheckpoint | undefined): void {
  write(at, key, { ...read(at, key), progress });
}

const pathOf = (at: string, key: string) => join(at, `${key}.json`);

function read(at: string, key: string): PlanRecord {
  try {
    const found = jsonIn(readFileSync(pathOf(at, key), 'utf8'));
    return isRecord(found) ? found : {};
  } catch {
    return {}; // nothing was planned yet
  }
}

/** A plan counts all the same when it can't be kept. */
function write(
  at: string,
  key: string,
  { route, progress }: { readonly [Field in keyof PlanRecord]: PlanRecord[Field] | undefined },
): void {
  try {
    if (!route && !progress) {
      rmSync(pathOf(at, key), { force: true });
      return;
    }
    writeFileAtomicSync(pathOf(at, key), JSON.stringify({ route, progress }), { fsync: false });
    const files = readdirSync(at).map((name) => ({ path: join(at, name), changed: statSync(join(at, name)).mtimeMs }));
    const old = files.sort((one, other) => other.changed - one.changed).slice(FILES_MAX);
    for (const { path } of old) rmSync(path, { force: true });
  } catch {
    // The disk may be full.
  }
}
