// Paths of skills within their source: always with "/". A tree on disk may stand for a part of the source, its prefix, such
// as a single skill that is being installed.

import { join } from 'node:path';

export const normalSkillPath = (path: string): string => path.replaceAll('\\', '/').replace(/^\.\//, '');

/** Every path is under the empty one. */
export const isUnder = (path: string, prefix: string): boolean =>
  prefix === '' || path === prefix || path.startsWith(`${prefix}/`);

/** Where a path under the prefix lies on disk. */
export const folderOf = (root: string, path: string, prefix: string): string => join(root, path.slice(prefix.length));
