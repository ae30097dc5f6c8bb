// Sessions of Hermes: in its database, older ones in a file each.

import { basename, dirname, join } from 'node:path';
import { isRecord, jsonIn, list, record } from '../../../base/loose.ts';
import { HERMES_DB, listHermesDbSessions, readHermesDbSession } from './hermesDatabase.ts';
import type { ForeignSession, SessionLimits, SessionRef } from './session.ts';
import { newestFirst, readHead, sessionFilesIn } from './sessionFiles.ts';
import { Turns, timeOf } from './turns.ts';

/**
 * Joins sessions from the database and from single JSON files into one list, newest first. A file
 * is dropped when the database knows its id at all, even if the database's own list leaves that
 * session out, so it can't come back through its file. Reading goes by the ref's path: if it ends
 * in the database's name, the database is asked, otherwise the file is parsed.
 */
export function listHermesSessionFiles(root: string): readonly SessionRef[] {
  const { ids, refs } = listHermesDbSessions(root);
  const files = sessionFilesIn(join(root, 'sessions'), (name) => /^session_(.+)\.json$/.exec(name)?.[1]);
  return newestFirst([...refs, ...files.filter(({ id }) => !ids.has(id))]);
}

export function readHermesSession(ref: SessionRef, limits: SessionLimits): ForeignSession | undefined {
  return basename(ref.path) === HERMES_DB
    ? readHermesDbSession(dirname(ref.path), ref.id, limits)
    : readSessionFile(ref, limits);
}

function readSessionFile({ id, path }: SessionRef, limits: SessionLimits): ForeignSession | undefined {
  const { text: content, clipped } = readHead(path, limits.maxFileBytes);
  // Half a document says nothing.
  if (clipped) return undefined;
  const { last_updated, messages, session_start } = record(jsonIn(content));
  const turns = new Turns(limits);
  for (const message of list(messages).filter(isRecord)) {
    turns.add({ role: message.role, content: message.content, at: timeOf(message.timestamp) });
  }
  // The file yields no folder, hence the empty second argument.
  const session = turns.session(id, '');
  // Times found in the turns win, and the file's own fields fill gaps. Without last_updated the
  // session's start serves as its last change.
  return (
    session && {
      ...session,
      startedAt: session.startedAt ?? timeOf(session_start),
      updatedAt: session.updatedAt ?? timeOf(last_updated) ?? timeOf(session_start),
    }
  );
}
