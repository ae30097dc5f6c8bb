// Plugin bundles: packages that bring skills, connectors and hooks together.

export interface PluginRequests {
  PLUGIN_BUNDLES_LIST: { gets: readonly PluginBundle[] };
  /** Asks for a zip file or a folder. Nothing is installed when the user cancels. */
  SETTINGS_PLUGIN_BUNDLES_INSTALL: { gets: readonly PluginBundle[] };
  SETTINGS_PLUGIN_BUNDLES_UNINSTALL: { asks: { readonly id: string }; gets: readonly PluginBundle[] };
  /** What can be put into a bundle. */
  PLUGIN_BUNDLES_CONTENTS: { gets: BundleContents };
  /** Asks where to save it. */
  SETTINGS_PLUGIN_BUNDLES_EXPORT: { asks: BundleExport; gets: BundleSaved };
}

export interface PluginBundle {
  readonly id: string;
  readonly name: string;
  readonly version: string;
  readonly description: string;
  readonly skills: readonly string[];
  /** Ids, as those of hooks. */
  readonly connectors: readonly string[];
  readonly hooks: readonly string[];
  /** Milliseconds since 1970. */
  readonly installedAt: number;
}

interface BundlePart {
  readonly id: string;
  readonly name: string;
}

export interface BundleContents {
  /** By "category/name". */
  readonly skills: readonly BundlePart[];
  readonly connectors: readonly BundlePart[];
  readonly hooks: readonly BundlePart[];
}

export interface BundleExport {
  readonly name: string;
  readonly skills: readonly string[];
  readonly connectors: readonly string[];
  readonly hooks: readonly string[];
}

export type BundleSaved =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly canceled: true };
