// Installed skills follow their catalog: when an id changes there, the folder that is named after it moves.

export interface InstalledRef {
  readonly id: string;
  /** Of its folder. */
  readonly name: string;
  readonly catalogPath?: string;
}

export interface MigrationPlan {
  readonly moves: readonly {
    readonly from: string;
    readonly to: string;
    readonly id: string;
    readonly catalogPath: string;
  }[];
  /** Skills that don't yet note from where in the catalog they come. */
  readonly backfill: readonly { readonly name: string; readonly catalogPath: string }[];
}

interface CatalogRef {
  readonly id: string;
  readonly path: string;
  readonly originalId?: string;
}

export function planSkillIdMigration(
  installed: readonly InstalledRef[],
  catalogItems: readonly CatalogRef[],
): MigrationPlan {
  const byPath = new Map(catalogItems.map((item) => [item.path, item]));
  const byId = new Map(catalogItems.map((item) => [item.id, item]));
  const byOriginalId = new Map(catalogItems.map((item) => [item.originalId, item]));
  const moves: MigrationPlan['moves'][number][] = [];
  const backfill: MigrationPlan['backfill'][number][] = [];
  for (const { id, name, catalogPath } of installed) {
    const item = catalogPath ? byPath.get(catalogPath) : (byId.get(id) ?? byOriginalId.get(id));
    if (!item) continue;
    if (item.id !== name) moves.push({ from: name, to: item.id, id, catalogPath: item.path });
    else if (!catalogPath) backfill.push({ name, catalogPath: item.path });
  }
  return { moves, backfill };
}
