// The vendor's market of connectors: an index over the manifests in `catalogue/connectors`, and these files themselves.

import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { parse } from 'yaml';
import { sha256Hex } from '../../../src/base/digest.ts';
import { record } from '../../../src/base/loose.ts';
import { Refusal, type Service } from '../../http.ts';

/**
 * Builds the index anew from the manifests on each request and serves single manifests as text.
 * Both routes read through manifestOf, so the digest in the index covers the same text that a
 * download sends.
 */
const MANIFEST = 'mcp.yaml';
/**
 * Without dots or slashes a name from the address can't lead out of the folder: my-tool passes,
 * ".." doesn't.
 */
const NAME = /^[a-z0-9][a-z0-9-]*$/;

/** `folder` holds a folder for each connector. */
export const connectorFeed = (folder: string): Service => ({
  routes: [
    ['GET', '/cdn/mcp/registry.json', async () => ({ servers: await servers(folder) })],
    [
      'GET',
      `/cdn/mcp/:name/${MANIFEST}`,
      async ({ params }) => new Response(await manifestOf(folder, params.name ?? '')),
    ],
  ],
});

async function servers(folder: string): Promise<readonly unknown[]> {
  const names = (await readdir(folder)).filter((name) => NAME.test(name)).sort();
  // One folder with a fitting name but no readable manifest makes the whole index fail.
  const records = await Promise.all(
    names.map(async (name) => {
      const manifest = await manifestOf(folder, name);
      const server = record(parse(manifest));
      // These fields follow the spread, so they win over a manifest's own path or files.
      return { ...server, path: name, files: [{ path: MANIFEST, sha256: sha256Hex(manifest) }] };
    }),
  );
  // Highest score first; the sort is stable, so equal scores stay in name order.
  return records.sort((one, other) => scoreOf(other) - scoreOf(one));
}

/**
 * A missing or non-numeric score counts as 0, since NaN would upset the sorting.
 */
const scoreOf = (server: object) => Number(record(record(server).popularity).score) || 0;

async function manifestOf(folder: string, name: string): Promise<string> {
  const content = NAME.test(name)
    ? await readFile(join(folder, name, MANIFEST), 'utf8').catch(() => undefined)
    : undefined;
  if (content === undefined) throw new Refusal(404, 'NO_SUCH_CONNECTOR', `There is no connector ${name}`);
  return content;
}
