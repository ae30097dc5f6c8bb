// Work folders for looking at the pages: every folder that somebody chooses is a new one.

import type { WorkFolder } from '../../src/bridge/requests/workFolders.ts';
import type { Conversation } from '../bridge.ts';
import type { Surroundings } from './windowServices.ts';

/**
 * change() merges some fields into one chat; the folders need it because a chat itself holds the
 * id of its folder.
 */
export interface FolderSurroundings extends Pick<Surroundings, 'hear' | 'push' | 'conversations'> {
  readonly change: (conversationId: string, changes: Partial<Conversation>) => void;
}

export function scriptedWorkFolders({ hear, push, conversations, change }: FolderSurroundings) {
  let folders: readonly WorkFolder[] = [];
  let activeId: string | null = null;
  // Changes to the list go through here. It is stored before the news goes out, so a listener that
  // calls list() at once gets the new state; the news itself carries nothing.
  const keep = (changed: readonly WorkFolder[]) => {
    folders = changed;
    push('work-folders', undefined);
  };
  return {
    onChanged: hear('work-folders'),
    list: async () => ({ folders, activeId }),
    pick: async () => {
      // The first folder is 'Offers 1'. This one text is its name, its id and the end of its path.
      const name = `Offers ${folders.length + 1}`;
      const folder = { id: name, name, path: `/home/ann/${name}`, createdAt: '', lastUsedAt: '' };
      keep([folder, ...folders]);
      return { ok: true, folder };
    },
    bind: async (id: string, workFolderId: string | null) => {
      // A chat without a folder has undefined here, while the answer keeps the caller's null. The
      // folders themselves don't change, so no news of them is sent.
      change(id, { workFolderId: workFolderId ?? undefined });
      return { ok: true, workFolderId };
    },
    setActive: async (id: string) => {
      // An empty id means that no folder is active, which list() gives as null.
      activeId = id || null;
      // The list is the same as before; this only tells the listeners to ask for the active folder
      // again.
      keep(folders);
      return null;
    },
    rename: async (id: string, name: string) => {
      // The id and the path stay, so chats that are bound to the folder keep it.
      keep(folders.map((folder) => (folder.id === id ? { ...folder, name } : folder)));
      return null;
    },
    remove: async (id: string) => {
      // The chats let go of the folder before it leaves the list, so by the time the news goes out
      // none of them points to a folder that is gone.
      for (const chat of conversations()) {
        if (chat.workFolderId === id) change(chat.id, { workFolderId: undefined });
      }
      keep(folders.filter((folder) => folder.id !== id));
      return { ok: true };
    },
    reveal: async () => ({ ok: true }),
    // Answers as if somebody had closed the choice of a folder, so nothing is bound anew.
    rebind: async () => ({ ok: false, canceled: true }),
    importFiles: async () => ({ ok: true, imported: ['/home/ann/report.txt'], failed: [] }),
  };
}
