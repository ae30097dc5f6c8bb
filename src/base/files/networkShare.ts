// Windows signs in to a server with the user's account as soon as somebody looks at a path there. So whoever only judges a
// path must know such paths by their text.

import { normalizeWin32Input } from './insideRoot.ts';

/** The server and share of a network path, such as "\\nas\team"; nothing for paths on this computer. */
export function networkShare(path: string, platform: NodeJS.Platform = process.platform): string | undefined {
  if (platform !== 'win32' || !/^[\\/]{2}/.test(path)) return undefined;
  // A device's name may lead to a server, too.
  const plain = normalizeWin32Input(path) ?? path;
  return /^[\\/]{2}/.test(plain)
    ? plain
        .toLowerCase()
        .split(/[\\/]+/, 3)
        .join('\\')
    : undefined;
}

/** Whether the path lies on a server that none of the folders is on. */
export function isOnStrangeServer(
  path: string,
  folders: readonly string[],
  platform: NodeJS.Platform = process.platform,
): boolean {
  const share = networkShare(path, platform);
  return share !== undefined && folders.every((folder) => networkShare(folder, platform) !== share);
}
