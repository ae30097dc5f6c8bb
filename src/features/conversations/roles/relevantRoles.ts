// Which employees a model is offered where it may choose some: with hundreds of them, those that suit the request and a few
// of every direction.

import { isRecord, text } from '../../../base/loose.ts';

export interface RoleCatalogEntry {
  readonly id: string;
  readonly name: string;
  /** One line. */
  readonly description: string;
  readonly department: string;
}

const ROLE_DESC_MAX_CHARS = 80;
const DEFAULT_DEPARTMENT = 'general';
const MAX_CATALOG_ROLES = 60;

export const buildRoleCatalog = (roles: readonly unknown[]): RoleCatalogEntry[] =>
  roles.flatMap((role) => {
    const { id, name, description, department } = isRecord(role) ? role : {};
    if (typeof id !== 'string' || id === '') return [];
    return {
      id,
      name: text(name, id),
      description: text(description).replace(/\s+/g, ' ').slice(0, ROLE_DESC_MAX_CHARS),
      department: text(department, DEFAULT_DEPARTMENT),
    };
  });

/** Words of the request, and each two characters beside each other for languages that write no spaces. */
function termsOf(requirement: string): ReadonlySet<string> {
  const lower = requirement.toLowerCase();
  const characters = lower.replace(/\s+/g, '');
  const pairs = Array.from({ length: Math.max(characters.length - 1, 0) }, (_, at) => characters.slice(at, at + 2));
  return new Set([...pairs, ...lower.split(/[^a-z\d]+/).filter((word) => word.length >= 3)]);
}

/** Half of them by how well they suit, the others in turn from each department, the largest first. The best come first. */
export function pickRelevantRoles<Role extends RoleCatalogEntry>(
  catalog: readonly Role[] | undefined,
  requirement: string,
  max = MAX_CATALOG_ROLES,
): readonly Role[] {
  if (!Array.isArray(catalog) || catalog.length <= max) return catalog ?? [];
  const terms = [...termsOf(requirement)];
  const rated = catalog.map((role: Role) => {
    const words = [role.id, role.name, role.department, role.description].join(' ').toLowerCase();
    return { role, score: terms.filter((term) => words.includes(term)).length };
  });
  // Sorting keeps the order of the catalogue among equals.
  const best = rated.toSorted((one, other) => other.score - one.score);
  const taken = new Set(best.filter(({ score }) => score > 0).slice(0, Math.floor(max / 2)));
  const placeOf = ([first]: typeof rated) => (first ? rated.indexOf(first) : 0);
  const departments = [...Map.groupBy(best, ({ role }) => role.department).values()]
    .toSorted((one, other) => other.length - one.length || placeOf(one) - placeOf(other))
    .map((members) => members.filter((one) => !taken.has(one)));
  for (let round = 0; taken.size < max; round++) {
    for (const members of departments) {
      const next = members[round];
      if (next && taken.size < max) taken.add(next);
    }
  }
  return best.filter((one) => taken.has(one)).map(({ role }) => role);
}
