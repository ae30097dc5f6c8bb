// The columns that a desk looks for in an imported sheet.

export interface Column<Key extends string = string> {
  readonly key: Key;
  /** Without it the sheet can't be used. */
  readonly required: boolean;
}

export const required = <Key extends string>(key: Key): Column<Key> => ({ key, required: true });
export const optional = <Key extends string>(key: Key): Column<Key> => ({ key, required: false });
