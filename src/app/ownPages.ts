// Answers the windows' requests for the application's own files: the built pages and the images of the brand.

import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { brandAssetPath } from '../base/brand/current.ts';
import { contentTypeOf } from '../base/contentTypes.ts';
import { isPathInside } from '../base/files/insideRoot.ts';
import { OWN_ORIGIN } from '../host/index.ts';
import { hotFolder, installedFolder } from './installation.ts';

/** The newest first. Windows that still show older pages find the rest of those behind them. */
let pages: readonly string[] = [hotFolder ? join(hotFolder, 'renderer') : join(installedFolder, 'dist', 'pages')];

/** Windows get them as soon as they load again. */
export function useNewerPages(folder: string): void {
  pages = [folder, ...pages];
}

const BRAND_PATH = '/brand/';
/** The build puts the hash of a file's content into its name here. */
const ASSETS_PATH = '/assets/';

/**
 * Pages show what models write. Should markup ever slip in there, it still runs no script and shows no other page. Whoever
 * first needs a frame allows just its source here, and gives it `sandbox="allow-scripts"`.
 */
const ONLY_OURS = "script-src 'self'; frame-src 'none'; object-src 'none'; base-uri 'none'";

export const brandImageAddress = (file: string): string => `${OWN_ORIGIN}${BRAND_PATH}${basename(file)}`;

export async function serveOwnPage(address: string): Promise<Response> {
  const notFound = new Response(null, { status: 404 });
  const { origin, pathname } = new URL(address);
  if (origin !== OWN_ORIGIN) return notFound;
  try {
    const path = decodeURIComponent(pathname);
    const headers = {
      'content-type': contentTypeOf(path),
      'content-security-policy': ONLY_OURS,
      'cache-control': path.startsWith(ASSETS_PATH) ? 'max-age=31536000, immutable' : 'no-cache',
    };
    return new Response(await readFile(fileAt(path)), { headers });
  } catch {
    return notFound;
  }
}

function fileAt(path: string): string {
  if (path.startsWith(BRAND_PATH)) return brandAssetPath(basename(path));
  for (const folder of pages) {
    const file = join(folder, path);
    if (isPathInside(folder, file) && existsSync(file)) return file;
  }
  return '';
}
