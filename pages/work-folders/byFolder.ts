// The list of chats, put together by work folder: the last used folder first, chats without one at the end.

import type { WorkFolder } from '../../src/bridge/requests/workFolders.ts';
import { UNCLASSIFIED_SPACE_ID } from '../../src/bridge/vocabulary/workFolders.ts';
import type { Conversation } from '../bridge.ts';

export interface ChatGroup {
  readonly id: string;
  /** Absent for the chats without one. */
  readonly folder?: WorkFolder;
  readonly chats: readonly Conversation[];
}

/** At most `limit` chats. A folder without chats is there too. */
export function byFolder(
  chats: readonly Conversation[],
  folders: readonly WorkFolder[],
  limit: number,
): readonly ChatGroup[] {
  const known = new Set(folders.map(({ id }) => id));
  const groups = Map.groupBy(chats, ({ workFolderId = '' }) =>
    known.has(workFolderId) ? workFolderId : UNCLASSIFIED_SPACE_ID,
  );
  let left = limit;
  const take = (id: string) => {
    const taken = (groups.get(id) ?? []).slice(0, left);
    left -= taken.length;
    return taken;
  };
  const inFolders = folders.map((folder) => ({ id: folder.id, folder, chats: take(folder.id) }));
  const others = take(UNCLASSIFIED_SPACE_ID);
  return others.length > 0 || folders.length === 0
    ? [...inFolders, { id: UNCLASSIFIED_SPACE_ID, chats: others }]
    : inFolders;
}
