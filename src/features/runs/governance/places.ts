// Where paths in a run's folder really lead. Employees can put links there.

import { homedir } from 'node:os';
import { dirname, join, parse, posix, relative, resolve, sep } from 'node:path';
import { isPathInside, resolveWithinRoot } from '../../../base/files/insideRoot.ts';

/** Where a path within the folder really is. Nothing when it isn't plain, leads out, or a link stands in its way. */
export function ownPlace(root: string, path: string): string | undefined {
  const plain = path.replace(/^\.\//, '');
  if (plain === '' || posix.normalize(plain) !== plain || /^(?:\/|\.\.?(?:\/|$))/.test(plain)) return undefined;
  const folder = dirname(plain);
  const found = resolveWithinRoot(root, folder);
  const realRoot = realPlaceOf(root);
  return realRoot && found.ok && found.realPath === join(realRoot, folder) ? join(realRoot, plain) : undefined;
}

function realPlaceOf(path: string): string | undefined {
  const found = resolveWithinRoot(parse(path).root, path);
  return found.ok ? found.realPath : undefined;
}

/** Nothing for a path outside, also when it only leads there by a link. */
export function relativeToRoot(root: string, path: string): string | undefined {
  if (path.trim() === '') return undefined;
  const place = realPlaceOf(
    resolve(
      root,
      path.replace(/^~(?=[/\\]|$)/, () => homedir()),
    ),
  );
  const realRoot = realPlaceOf(root);
  if (!place || !realRoot || !isPathInside(realRoot, place)) return undefined;
  return relative(realRoot, place).split(sep).join('/');
}
