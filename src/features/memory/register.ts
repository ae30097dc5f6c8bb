// What pages ask of the memory.

import { CodedError } from '../../base/codedError.ts';
import { number, text } from '../../base/loose.ts';
import { headOf } from '../../base/texts/clip.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { broadcast } from '../../bridge/pushes.ts';
import type { MemoryDistiller } from './distiller.ts';

/**
 * `memory` raises the events and answers most commands; `distillNow` comes from outside because a
 * distillation on request needs the rounds of a chat, which pages name just by its id.
 */
export interface MemoryCommandNeeds {
  readonly memory: MemoryDistiller;
  /** Looks the last rounds of a chat through now. */
  readonly distillNow: (conversationId: string) => Promise<{ readonly knowledgeCount: number }>;
  /** The user has deleted something. */
  readonly onDeleted?: () => void;
}

/**
 * Counted after trimming, so blanks around a text don't use it up. A longer text is shortened, not
 * refused.
 */
const MAX_CONTENT = 4000;

export function registerMemoryHandlers(
  { handle }: Registrar,
  { memory, distillNow, onDeleted }: MemoryCommandNeeds,
): void {
  memory.on('distill:completed', ({ knowledgeCount }) => broadcast('MEMORY_DISTILL_COMPLETED', { knowledgeCount }));
  // This event carries its number as `count`, the one above as `knowledgeCount`. Both go out as
  // the same push with the same field, so pages have one shape to handle.
  memory.on('distill:engine_completed', ({ count }) =>
    broadcast('MEMORY_DISTILL_COMPLETED', { knowledgeCount: count }),
  );
  memory.on('fragment:saved', (fragment) => broadcast('MEMORY_FRAGMENT_ADDED', fragment));

  handle('MEMORY_DISTILL', async ({ conversationId }) => {
    const { knowledgeCount } = await distillNow(text(conversationId));
    return { knowledgeCount };
  });
  handle('MEMORY_GET_FRAGMENTS', () => memory.getAllFragments());
  // A limit of 0 or NaN is falsy and goes on as undefined, so it never arrives as a request for no
  // memories.
  handle('MEMORY_GET_RELEVANT', ({ roleId, workspaceId, limit }) =>
    memory.getRelevantMemories(text(roleId), text(workspaceId), number(limit) || undefined),
  );
  handle('MEMORY_SAVE_FRAGMENT', ({ id, content, type, workspaceId }) => {
    const written = headOf(text(content).trim(), MAX_CONTENT);
    // Blanks alone end up as '' here and are refused before anything is saved.
    if (written === '') throw new CodedError('MEMORY_EMPTY', t('请先写下要记住的内容'));
    // Fields whose text is empty are left out altogether instead of being saved as ''. Spreading
    // '' adds nothing.
    return memory.saveFragment({
      content: written,
      ...(text(id) && { id: text(id) }),
      ...(text(type) && { type: text(type) }),
      ...(text(workspaceId) && { workspaceId: text(workspaceId) }),
    });
  });
  handle('MEMORY_DELETE_FRAGMENT', ({ id }) => {
    const ok = memory.deleteFragment(text(id));
    // Runs only when a fragment was really deleted, so an unknown id sets nothing else in motion.
    if (ok) onDeleted?.();
    return { ok };
  });
  handle('MEMORY_STATS', () => memory.getStats());
}
