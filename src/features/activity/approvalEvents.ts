// Approvals hold up the work that asked for them; those that nobody's work asked for stand by themselves.

import { type Loose, record, text } from '../../base/loose.ts';
import type { PushName } from '../../bridge/requests/index.ts';
import type { ActivityBoard, EventReader } from './board.ts';
import { chatKey } from './chatEvents.ts';
import { sanitizeSessionName } from './names.ts';
import type { ActivitySession } from './session.ts';

/** `headline`: what people read of an approval. */
export function approvalEvents(
  board: ActivityBoard,
  headline: (request: Loose) => string,
): Partial<Record<PushName, EventReader>> {
  /** By the approval's id, the key of the work. */
  const owners = new Map<string, string>();

  function ownerOf(id: string, payload: Loose, now: number): ActivitySession {
    const { conversationId } = payload;
    const known = board.sessions.get(owners.get(id) ?? '');
    if (known) return known;
    if (text(conversationId)) return board.ensure(chatKey(payload), 'conv', now, { conversationId });
    const run = board.sessions.get(`run:${text(payload.runId)}`);
    return run ?? ownerless(id, payload, now);
  }

  /** Several about the same thing stand together. */
  function ownerless(id: string, payload: Loose, now: number): ActivitySession {
    const { title, connector, toolName, subject } = payload;
    const saysMore = text(toolName) || text(subject);
    const name = sanitizeSessionName(text(title) || text(record(connector).name) || (saysMore && headline(payload)));
    const same = [...board.sessions.values()].find(
      (session) => session.source === 'approval' && session.name === name && session.waits.size > 0,
    );
    if (same && name) return same;
    const session = board.ensure(`approval:${id}`, 'approval', now, payload);
    session.name = name;
    return session;
  }

  return {
    APPROVAL_REQUESTED(payload, now) {
      const id = text(payload.id) || text(payload.requestId);
      if (!id) return;
      const owner = ownerOf(id, payload, now);
      owners.set(id, owner.key);
      owner.wait(`appr:${id}`, now);
    },
    /** Without an id nothing waits any more. */
    APPROVAL_SETTLED(payload) {
      const id = text(payload.id);
      for (const session of [...board.sessions.values()]) {
        for (const wait of session.waits.keys()) if (!id || wait.endsWith(`:${id}`)) session.waits.delete(wait);
        if (id && owners.get(id) === session.key) session.endWaits('perm:');
        board.dropIfOver(session);
      }
      if (id) owners.delete(id);
      else owners.clear();
    },
  };
}
