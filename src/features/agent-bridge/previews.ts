// Shows pages that a workflow has made: the folder of such a page, under an address that nobody can guess and that ends after
// a while. Hidden files stay hidden, since a page may have been written right into somebody's home.

import { randomBytes } from 'node:crypto';
import { createReadStream, realpathSync, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, dirname, extname, relative, sep } from 'node:path';
import { BoundedMap } from '../../base/boundedMap.ts';
import { CodedError } from '../../base/codedError.ts';
import { contentTypeOf } from '../../base/contentTypes.ts';
import { type RefusalReason, resolveWithinRoot } from '../../base/files/insideRoot.ts';
import { sendJson } from '../../base/loopbackServer.ts';
import { t } from '../../base/texts/translate.ts';

interface ArtifactPreviewRecord {
  /** The folder that is served. */
  readonly rootPath: string;
  /**
   * Served when the address ends after the token.
   */
  readonly entryName: string;
  /**
   * Set once on registering. Looking at a preview doesn't make it last longer.
   */
  readonly createdAt: number;
}

export interface ArtifactPreview {
  readonly url: string;
  readonly token: string;
  /**
   * The real path, with links already followed, so it can differ from the one that was passed in.
   */
  readonly entryPath: string;
}

const MOST_PREVIEWS = 100;
/**
 * 24 hours.
 */
const LIFETIME_MS = 24 * 60 * 60_000;
/**
 * The 48 hex digits are the 24 random bytes that `register` draws, so the two must change
 * together. The second group is what follows the token, still encoded. Adding a `g` flag would
 * make `test` and `exec` remember a position between calls.
 */
const PREVIEW_PATH = /^\/preview\/([\da-f]{48})(?:\/(.*))?$/i;

/**
 * `not-found` also answers for hidden files and for folders, so the reply doesn't give away that
 * they exist.
 */
const refusals: Readonly<Record<RefusalReason, readonly [status: number, error: string]>> = {
  outside: [403, 'preview_path_outside_root'],
  'symlink-escape': [403, 'preview_symlink_outside_root'],
  invalid: [400, 'invalid_preview_path'],
  'not-found': [404, 'preview_file_not_found'],
};

/**
 * Looks at the form only. A token that was never given out passes here too and gets its 404 from
 * `serveArtifactPreview`.
 */
export const isPreviewPath = (pathname: string): boolean => PREVIEW_PATH.test(pathname);

export class ArtifactPreviews {
  readonly #now: () => number;
  readonly #records = new BoundedMap<string, ArtifactPreviewRecord>(MOST_PREVIEWS);

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  register(entryPath: string, baseUrl: string): ArtifactPreview {
    // Follows links first, so the folder that gets served is the one where the page really lies. A
    // path that doesn't exist throws here, before anything is registered.
    const entry = realpathSync.native(entryPath.trim());
    const entryName = basename(entry);
    if (!statSync(entry).isFile()) {
      throw new CodedError(
        'PREVIEW_NOT_A_FILE',
        t('工作流预览入口不是文件：{resolvedEntry}', { resolvedEntry: entry }),
      );
    }
    if (!/^\.html?$/i.test(extname(entry))) {
      throw new CodedError('PREVIEW_NOT_HTML', t('工作流预览入口必须是 HTML 文件：{entryName}', { entryName }));
    }
    this.#prune();
    // Comes out in lower case, which is why a requested token is lowered before it is looked up.
    const token = randomBytes(24).toString('hex');
    this.#records.set(token, { rootPath: dirname(entry), entryName, createdAt: this.#now() });
    // Encoded because names may hold blanks and the like: `my page.html` becomes `my%20page.html`,
    // and `decoded` turns it back.
    return { url: `${baseUrl}/preview/${token}/${encodeURIComponent(entryName)}`, token, entryPath: entry };
  }

  forgetAll(): void {
    this.#records.clear();
  }

  /** False when the address is no preview's. */
  serveArtifactPreview(request: IncomingMessage, response: ServerResponse, pathname: string): boolean {
    const [, token = '', rest = ''] = PREVIEW_PATH.exec(pathname) ?? [];
    // With other methods the bridge goes on to look for a road instead.
    if (token === '' || (request.method !== 'GET' && request.method !== 'HEAD')) return false;
    const refuse = (status: number, error: string) => {
      sendJson(response, status, { ok: false, error });
      return true;
    };
    this.#prune();
    const preview = this.#records.get(token.toLowerCase());
    if (!preview) return refuse(404, 'preview_not_found_or_expired');
    // Decoded once and before the path is checked, so `..%2f` is judged as the `../` that it
    // means.
    const wanted = decoded(rest);
    if (wanted === undefined) return refuse(400, 'invalid_preview_path');
    const path = wanted || preview.entryName;
    const verdict = resolveWithinRoot(preview.rootPath, path, { mustExist: true });
    if (!verdict.ok) return refuse(...refusals[verdict.reason]);
    // Judged by the real path, so a link named `open` that leads to `.ssh` is hidden too. Only the
    // part below the served folder counts: a page in a folder that is itself hidden can still be
    // shown.
    const isShown = !isHidden(relative(preview.rootPath, verdict.realPath));
    const size = isShown ? sizeOf(verdict.realPath) : undefined;
    if (size === undefined) return refuse(...refusals['not-found']);
    // `no-store` keeps browsers from showing an older copy after the page was written anew or its
    // preview has ended. `nosniff` makes them keep to the type given here.
    const headers = {
      'content-type': contentTypeOf(verdict.realPath),
      'content-length': size,
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
    };
    if (request.method === 'HEAD') response.writeHead(200, headers).end();
    else sendFile(response, verdict.realPath, headers);
    return true;
  }

  /**
   * Runs on registering and on serving; there is no timer. A preview of exactly 24 hours still
   * stands, and a millisecond later it goes.
   */
  #prune(): void {
    const oldest = this.#now() - LIFETIME_MS;
    for (const [token, { createdAt }] of this.#records) if (createdAt < oldest) this.#records.delete(token);
  }
}

function decoded(path: string): string | undefined {
  // `decodeURIComponent` throws on broken escapes such as `%zz`. Undefined keeps that apart from
  // an empty path, which asks for the entry page.
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}

/**
 * One name with a leading dot anywhere on the way is enough, so `.ssh/id` is hidden though `id` is
 * not.
 */
const isHidden = (path: string) => path.split(sep).some((name) => name.startsWith('.'));

/**
 * Undefined for what is missing and for what isn't a plain file, so a folder is never listed or
 * sent.
 */
function sizeOf(path: string): number | undefined {
  const found = statSync(path, { throwIfNoEntry: false });
  return found?.isFile() ? found.size : undefined;
}

function sendFile(response: ServerResponse, path: string, headers: Readonly<Record<string, string | number>>): void {
  const file = createReadStream(path);
  // The header waits until the file is open. If opening fails, a proper 404 can still be sent.
  file.once('open', () => {
    response.writeHead(200, headers);
    file.pipe(response);
  });
  file.once('error', () => {
    // Once the header is out, the status can't be changed and the promised length won't be
    // reached. Cutting the connection is then the way to show that the content is incomplete.
    if (response.headersSent) response.destroy();
    else sendJson(response, 404, { ok: false, error: 'preview_file_not_found' });
  });
  // `pipe` doesn't close the file when the viewer leaves early, so it would stay open without
  // this.
  response.once('close', () => file.destroy());
}
