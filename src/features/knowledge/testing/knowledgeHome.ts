// An account's home with a knowledge base in it, for tests.

import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { silentLog } from '../../../base/log/log.ts';
import type { KnowledgeEvent } from '../../../bridge/requests/knowledge.ts';
import { importDocs } from '../library/documents.ts';
import { KnowledgeService, type KnowledgeServiceNeeds } from '../service.ts';

/**
 * Makes a fresh temporary home and starts a service on it at once. `needs` replaces the defaults
 * key by key, so a test that passes `scope` must give the whole of it. Calling `start` again gives
 * a second service on the same files, with empty caches, as after a restart.
 */
export function openHome(needs: Partial<KnowledgeServiceNeeds> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'knowledge-'));
  const events: KnowledgeEvent[] = [];
  // Stands in for the model and both embedders: a test that needs an answer passes its own.
  const nobody = () => Promise.reject(new Error('No service'));
  const start = () =>
    new KnowledgeService({
      scope: {
        accountPath: (...parts) => join(home, ...parts),
        beforeAccountKeyChange: () => () => {},
        onAccountKeyChange: () => () => {},
      },
      log: silentLog,
      askModel: nobody,
      embedders: { embed: nobody, embedQuery: nobody },
      onEvent: (event) => events.push(event),
      ...needs,
    });
  return {
    home,
    events,
    start,
    service: start(),
    /** A file somewhere outside of the knowledge folder. */
    file(name: string, content: string | Uint8Array): string {
      // `desk` lies beside the knowledge folder; `name` may hold subfolders, which are made first.
      const path = join(home, 'desk', name);
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, content);
      return path;
    },
  };
}

/** Puts a text in and gives its id. */
export async function addPaper(
  { service, file }: ReturnType<typeof openHome>,
  name: string,
  text: string,
): Promise<string> {
  const { imported } = await importDocs(await service.open(), [file(name, text)]);
  // An import that took nothing in gives an empty id instead of failing here.
  return imported[0]?.id ?? '';
}

/** Reads papers into the current graph, to the end. */
export async function read(
  { service }: ReturnType<typeof openHome>,
  ids: readonly string[],
  force = false,
): Promise<void> {
  const folder = await service.open();
  // Queuing returns before the papers are read; waiting for `idle` is what makes the results ready
  // for the caller.
  service.builder.enqueue(folder, folder.currentGraphId(), ids, force);
  await service.builder.idle();
}
