// Runs downloaded code from the bytes that were checked. The packages that it needs are those of the installed application.

import { lstatSync, readlinkSync, realpathSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import Module from 'node:module';
import { dirname, join, resolve } from 'node:path';

/** What Node's own loader does, and its types leave out. */
interface NodeModule extends NodeJS.Module {
  filename: string;
  _compile(code: string, path: string): void;
}
const internals = Module as unknown as {
  new (id: string, parent?: NodeJS.Module): NodeModule;
  readonly _cache: Record<string, NodeModule | undefined>;
  _nodeModulePaths(folder: string): string[];
};

/**
 * Code below `root` finds packages here and nowhere nearer. A link serves worker threads too, which know nothing of what
 * this thread changes in its own loader.
 */
export function linkPackages(root: string, packages: string): void {
  const link = join(root, 'node_modules');
  if (leadsTo(link, packages)) return;
  // In one step, since another start may be reading through it.
  const fresh = join(root, `node_modules-${process.pid}.tmp`);
  rmSync(fresh, { force: true });
  symlinkSync(packages, fresh, 'junction');
  try {
    renameSync(fresh, link);
  } catch {
    // Some systems don't rename over what is there.
    rmSync(link, { recursive: true, force: true });
    renameSync(fresh, link);
  }
}

function leadsTo(link: string, target: string): boolean {
  try {
    return lstatSync(link).isSymbolicLink() && resolve(readlinkSync(link)) === resolve(target);
  } catch {
    return false;
  }
}

export function runModuleFromBuffer(path: string, code: Uint8Array, parent?: NodeJS.Module): void {
  const name = realpathSync(path);
  const module = new internals(name, parent);
  module.filename = name;
  module.paths = internals._nodeModulePaths(dirname(name));
  internals._cache[name] = module;
  try {
    module._compile(Buffer.from(code).toString('utf8'), name);
    module.loaded = true;
  } catch (error) {
    delete internals._cache[name];
    throw error;
  }
}
