// What the scripted main process remembers of chats.

import type { MemoryFragment } from '../../src/bridge/requests/memory.ts';

const HOUR = 3_600_000;
const remembered = [
  ['requirement', 'Reports begin with the result, then three reasons, on one page.'],
  ['fact', 'The sales figures lie in "Sales 2026.xlsx"; the sheet "East" counts returns twice.'],
  ['decision', 'The price list for the trade fair goes out in English and Arabic.'],
] as const;

/**
 * Makes a new id at each call. The age moves only createdAt back; the last access is always now.
 */
const fragmentOf = (type: string, content: string, distillLevel = 1, age = 0): MemoryFragment => ({
  ...{ id: crypto.randomUUID(), type, content, distillLevel, distilled: true },
  ...{ importance: 0.8, referenceCount: 0, tags: [], createdAt: Date.now() - age, lastAccessedAt: Date.now() },
});

export function scriptedMemory() {
  // Twelve fragments out of three texts, taken in turn by the remainder: index 4 gets the second
  // one, a fact.
  let fragments = Array.from({ length: 12 }, (_, index) => {
    const [type, content] = remembered[index % remembered.length] ?? ['', ''];
    // The oldest comes first: index 0 is 84 hours old, index 11 only 7.
    return fragmentOf(type, content, 1, (12 - index) * 7 * HOUR);
  });
  return {
    getMemoryFragments: async () => fragments,
    saveMemoryFragment: async ({ id = '', content }: { readonly id?: string; readonly content: string }) => {
      // A given id replaces the random one; an empty id spreads nothing, so the random one stays.
      const saved = { ...fragmentOf('fact', content, 0), ...(id && { id }) };
      // An edited fragment keeps its place but becomes a fact of level 0 with new times. An id
      // that isn't in the list adds nothing, though the fragment is still returned.
      fragments = id ? fragments.map((one) => (one.id === id ? saved : one)) : [...fragments, saved];
      return saved;
    },
    deleteMemoryFragment: async (id: string) => {
      fragments = fragments.filter((one) => one.id !== id);
      return { ok: true };
    },
    // Never calls back, but returns a function, so that a caller can unsubscribe as usual.
    onMemoryDistillCompleted: () => () => {},
  };
}
