// Brings the Python package that an error asks for: one of ours into our own folder, any other to the user's scripts. Whoever
// wrote the error isn't known, so that other one is installed only after a person agreed to it, and asked for only once.

import type { PythonPackage } from './catalogue.ts';
import { SAFE_PIP_SPEC } from './packageTool.ts';

const nameOf = (spec: string) => spec.split(/[=<>!~\s[]/)[0]?.toLowerCase() ?? '';

/** In whichever of its spellings the text names it. */
export function findPackageForError(packages: readonly PythonPackage[], error: string): PythonPackage | undefined {
  const said = error.toLowerCase();
  return packages.find(({ spec, module }) => {
    const name = nameOf(spec);
    return [name, name.replaceAll('-', '_'), module.toLowerCase()].some((spelling) => said.includes(spelling));
  });
}

export function extractPipSpec(error: string): string | undefined {
  const [, advised, missing] =
    /\bpip3? install\s+["'`]?([^\s"'`]+)|No module named\s+["'`]?([\w-]+)/i.exec(error) ?? [];
  const spec = (advised ?? missing ?? '').replace(/[.,;:)]+$/, '');
  return SAFE_PIP_SPEC.test(spec) ? spec : undefined;
}

export interface HealingNeeds {
  /** Of ours; undefined when the error names none of them. */
  readonly installer: { ensureForError(error: string): Promise<boolean | undefined> };
  readonly confirm: (spec: string) => Promise<boolean>;
  /** Gives what went wrong. */
  readonly installForScripts: (spec: string) => Promise<string | undefined>;
}

/** Says of each error whether what lacked is there now. */
export function dependencyHealer({ installer, confirm, installForScripts }: HealingNeeds) {
  const asked = new Set<string>();
  return async (error: string): Promise<boolean> => {
    const healed = await installer.ensureForError(error);
    if (healed !== undefined) return healed;
    const spec = extractPipSpec(error);
    if (!spec || asked.has(spec)) return false;
    asked.add(spec);
    return (await confirm(spec)) && (await installForScripts(spec)) === undefined;
  };
}
