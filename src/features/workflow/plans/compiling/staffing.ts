// Which employees do the steps of a plan: those that it names, otherwise those whose description suits a step.

import type { RoleCatalogEntry } from '../../../conversations/roles/relevantRoles.ts';
import { fieldKind } from '../reading/fields.ts';
import { plain } from '../reading/markup.ts';
import type { ExplicitPlan } from '../reading/plan.ts';
import type { PlanNode } from '../reading/steps.ts';

export type PlanRole = Pick<RoleCatalogEntry, 'id' | 'name' | 'description'>;

const FEWEST_NAME_CHARS = 3;
/** How much of what a step says must stand in an employee's description. */
const ROLE_MATCH_MIN_COVERAGE = 0.12;
const MOST_MATCHES = 3;
const STEP_NUMBER = /(?<![\d.])\d+(?:\.\d+)+(?![\d.])/g;

export interface Staffing {
  /** Whom the plan names. */
  readonly named: readonly PlanRole[];
  /** The employee of a step, by its number. */
  readonly byNum: ReadonlyMap<string, string>;
}

/** Two Chinese characters beside each other, and words of three letters or more. */
export function gramsOf(text: string): ReadonlySet<string> {
  const lower = text.toLowerCase();
  const pairs = lower.replace(/\s+/g, '').matchAll(/(?=([\u4e00-\u9fff]{2}))/g);
  const words = lower.split(/[^a-z\d]+/).filter((word) => word.length >= 3);
  return new Set([...[...pairs].map(([, pair = '']) => pair), ...words]);
}

export interface RoleQuery {
  readonly name: string;
  readonly goal?: string;
  readonly tools?: string;
}

/** The best first. Rare words count more; without a word of its own name an employee isn't meant. */
export function rankRolesForText(
  catalog: readonly PlanRole[],
  query: string | RoleQuery,
  count = MOST_MATCHES,
): readonly string[] {
  const { name, goal = '', tools = '' } = typeof query === 'string' ? { name: query } : query;
  const texts = catalog.map((role) => `${role.name} ${role.description}`.toLowerCase());
  const known = texts.map(gramsOf);
  const rarity = (gram: string) =>
    Math.log((catalog.length + 1) / (known.filter((grams) => grams.has(gram)).length + 1));
  const weights = new Map<string, number>();
  for (const [text, share] of [
    [name, 3],
    [goal, 2],
    [tools, 0.5],
  ] as const) {
    for (const gram of gramsOf(text)) if (!weights.has(gram)) weights.set(gram, share * rarity(gram));
  }
  const total = weights.values().reduce((sum, weight) => sum + weight, 0);
  if (total === 0) return [];
  const wanted = gramsOf(`${name}\n${goal}`);
  const scores = catalog.map((role, at) => {
    if (
      !gramsOf(role.name)
        .values()
        .some((gram) => wanted.has(gram))
    )
      return 0;
    const found = weights.entries().filter(([gram]) => texts[at]?.includes(gram));
    return found.reduce((sum, [, weight]) => sum + weight, 0) / total;
  });
  return catalog
    .map(({ id }, at) => ({ id, score: scores[at] ?? 0 }))
    .filter(({ score }) => score >= ROLE_MATCH_MIN_COVERAGE)
    .toSorted((one, other) => other.score - one.score)
    .slice(0, count)
    .map(({ id }) => id);
}

/** A line that names one employee gives it the steps whose numbers stand there. */
export function planStaffing({ staffLines, tasks }: ExplicitPlan, catalog: readonly PlanRole[]): Staffing {
  const text = staffLines.join('\n');
  const nameOf = (role: PlanRole) => role.name.trim();
  const named = catalog.filter((role) => nameOf(role).length >= FEWEST_NAME_CHARS && text.includes(nameOf(role)));
  const numbers = new Set(tasks.flatMap(({ nodes }) => nodes.map(({ num }) => num)));
  const byNum = new Map<string, string>();
  for (const line of staffLines) {
    const inLine = named.filter((role) => line.includes(nameOf(role)));
    const isPart = (role: PlanRole) =>
      inLine.some((other) => nameOf(other).length > nameOf(role).length && nameOf(other).includes(nameOf(role)));
    const [role, ...others] = inLine.filter((one) => !isPart(one));
    if (!role || others.length > 0) continue;
    for (const num of line.match(STEP_NUMBER) ?? []) if (numbers.has(num) && !byNum.has(num)) byNum.set(num, role.id);
  }
  return { named, byNum };
}

/** Who is chosen comes first, whoever may stand in follows. */
export function rolesOfNode(
  { num, name, fields }: PlanNode,
  { named, byNum }: Staffing,
  catalog: readonly PlanRole[],
  fallback: string,
): readonly string[] {
  const valuesOf = (kind: string) =>
    fields.filter(({ key }) => fieldKind(key) === kind).map(({ value }) => plain(value));
  const owners = valuesOf('executor').map((owner) => owner.toLowerCase());
  const owner = catalog.find((role) => owners.includes(role.name.trim().toLowerCase()))?.id;
  const assigned = owner ?? byNum.get(num);
  if (assigned) return [...new Set([assigned, fallback])];
  const values = fields.map(({ value }) => value).join('\n');
  const mentioned = named.filter((role) => values.includes(role.name.trim())).map(({ id }) => id);
  if (mentioned.length > 0) return [...new Set([...mentioned, fallback])];
  if (named.length > 0) return [fallback];
  const query = { name, goal: valuesOf('goal').join(' '), tools: valuesOf('tools').join(' ') };
  const suited = rankRolesForText(catalog, query);
  return suited.length > 0 ? suited : [fallback];
}
