// Finds what people can do or open, by a few letters of it.

export interface CommandPaletteRequests {
  /** The best few; without words the first ones. */
  COMMAND_SEARCH: { asks: string; gets: readonly PaletteCommand[] };
  /** Gives its action, which the window performs; nothing for an unknown id. */
  COMMAND_EXECUTE: { asks: { readonly id: string }; gets: { readonly action?: string } };
}

export interface PaletteCommand {
  readonly id: string;
  readonly label: string;
  readonly description?: string;
  /** The address of a place. */
  readonly action: string;
}
