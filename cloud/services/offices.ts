// The small offices beside accounts and billing. Nothing leaves this machine: mails are only logged, and what people write is
// kept in the cloud's folder.

import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { list, text } from '../../src/base/loose.ts';
import type { Call, Service } from '../http.ts';
import type { Sessions } from '../sessions.ts';

/**
 * Answers for mail, feedback, installs and notifications with as little as the application needs.
 * Sending counts mails by account in memory, and the quota route reads the same count. What people
 * write goes through one function into one file, while events and notifications are always empty
 * lists.
 */
const MAILS_A_DAY = 50;

export function officeService(folder: string, sessions: Sessions, log: (line: string) => void): Service {
  const sent = new Map<string, number>();

  // Appends one JSON object a line. JSON escapes line breaks inside texts, so a record never
  // spreads over two lines.
  const keep = async ({ body, path }: Call) => {
    const line = JSON.stringify({ at: new Date().toISOString(), path, ...body });
    await appendFile(join(folder, 'received.jsonl'), `${line}\n`);
    return { ok: true };
  };
  // `caller` throws without a valid token, so nothing is written then; feedback goes to `keep`
  // directly and needs no sign-in.
  const keepFromUser = (call: Call) => sessions.caller(call) && keep(call);

  const quotaOf = (id: string) => {
    const used = sent.get(id) ?? 0;
    return { used, limit: MAILS_A_DAY, remaining: Math.max(MAILS_A_DAY - used, 0) };
  };
  // A call counts as one mail however many people it names. A used-up quota is an ordinary reply
  // with `ok: false`, not a Refusal.
  function send(call: Call) {
    const { id } = sessions.caller(call);
    if (quotaOf(id).remaining === 0) return { ok: false, message: '今天的发信额度已用完' };
    sent.set(id, quotaOf(id).used + 1);
    const to = list(call.body.to).map(String);
    log(`mail to ${to.join(', ')}: ${text(call.body.subject)}`);
    return { ok: true, accepted: to };
  }

  return {
    routes: [
      ['POST', '/api/mail/send', send],
      ['GET', '/api/mail/relay-quota', (call) => quotaOf(sessions.caller(call).id)],
      ['GET', '/api/solutions/events', (call) => sessions.caller(call) && { events: [], hasMore: false }],
      ['POST', '/api/solutions/installs', keepFromUser],
      ['POST', '/api/feedback', keep],
      ['POST', '/api/growth/:what', keepFromUser],
      ['GET', '/api/notifications', (call) => sessions.caller(call) && { items: [] }],
      ['POST', '/api/notifications/read', (call) => sessions.caller(call) && { ok: true }],
    ],
  };
}
