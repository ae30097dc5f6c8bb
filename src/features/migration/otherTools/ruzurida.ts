// Sessions of RuzuRida: "agents" holds a folder for each agent, with a file for each of its sessions.

import { join } from 'node:path';
import { isRecord } from '../../../base/loose.ts';
import type { ForeignSession, SessionLimits, SessionRef } from './session.ts';
import { namesIn, newestFirst, readHead, recordsIn, sessionCwd, sessionFilesIn } from './sessionFiles.ts';
import { absolutePath, Turns, timeOf } from './turns.ts';

/** So many sessions, the newest, are asked where they worked. */
const FOLDER_SCAN_FILES = 400;

/**
 * The agent's name is part of the id, so equal file names of two agents stay apart: x.jsonl of
 * agent a becomes a/x.
 */
export function listRuzuRidaSessionFiles(root: string): readonly SessionRef[] {
  const agents = join(root, 'agents');
  const sessions = namesIn(agents).flatMap((agent) =>
    sessionFilesIn(join(agents, agent, 'sessions'), (name) => {
      const [, session] = /^(.+)\.jsonl$/.exec(name) ?? [];
      return session && `${agent}/${session}`;
    }),
  );
  return newestFirst(sessions);
}

/**
 * Cutting the list relies on its being sorted newest first; the sessions beyond the cut are not
 * opened.
 */
export const ruzuRidaFolders = (root: string): readonly string[] =>
  listRuzuRidaSessionFiles(root)
    .slice(0, FOLDER_SCAN_FILES)
    .map(({ path }) => sessionCwd(path));

/**
 * Each line is a record of its own, so the start of a clipped file is still of use. Turns is told
 * about the cut instead of the session being given up.
 */
export function readRuzuRidaSession({ id, path }: SessionRef, limits: SessionLimits): ForeignSession | undefined {
  const { text: content, clipped } = readHead(path, limits.maxFileBytes);
  const turns = new Turns(limits, clipped);
  let folder = '';
  for (const { cwd, message, timestamp, type } of recordsIn(content)) {
    // A later session record replaces the folder, unless it has no usable one.
    if (type === 'session') folder = absolutePath(cwd) || folder;
    if (type !== 'message' || !isRecord(message)) continue;
    // The message's own time goes before that of the record around it.
    turns.add({ role: message.role, content: message.content, at: timeOf(message.timestamp) ?? timeOf(timestamp) });
  }
  return turns.session(id, folder);
}
