// New versions of the application's code, published as the vendor does.

import { cpSync, existsSync, globSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Group } from '../src/app/boot/hotVersions.ts';
import { ABI, groupOf, keys, PRESET, publishVersion } from '../src/app/updates/testing/publishVersion.ts';

/** Parts of what was built, and where they lie in a version. */
const parts = { app: 'main/app', packages: 'main/packages', bridge: 'main/bridge', pages: 'renderer' };

/** The installation in this folder takes new code from then on. */
export function acceptNewCode(installed: string): void {
  const resources = join(installed, 'resources');
  writeFileSync(join(resources, 'build-manifest.json'), JSON.stringify({ preset: PRESET, shellAbi: ABI }));
  writeFileSync(join(resources, 'hot-update-ed25519.pub'), keys.publicKey.export({ type: 'spki', format: 'pem' }));
}

/** Offers the code in the cloud of this folder: as it was built, but for these files. */
export async function publishCode(
  cloud: string,
  version: string,
  changes: Partial<Record<Group, Record<string, string>>> = {},
): Promise<void> {
  const built = join(cloud, 'built');
  // All versions are of the same code, whoever builds meanwhile.
  for (const [part, place] of existsSync(built) ? [] : Object.entries(parts)) {
    cpSync(join(dirname(import.meta.dirname), 'dist', part), join(built, place), { recursive: true });
  }
  const changed = join(cloud, 'versions', version);
  cpSync(built, changed, { recursive: true });
  const groupWith = (group: Group) => {
    const folder = join(changed, group);
    groupOf(folder, changes[group] ?? {});
    const files = globSync('**/*.{cjs,json,html,js,css,svg,woff2}', { cwd: folder });
    return { folder, files: files.map((path) => path.replaceAll('\\', '/')) };
  };
  await publishVersion(join(cloud, 'updates'), {
    version,
    groups: { main: groupWith('main'), renderer: groupWith('renderer'), manifests: groupWith('manifests') },
  });
}
