/*
 * Joins a real Logger to a LogPush and a fake main window: a logged line goes through onEntry to
 * the window's send, which keeps its message in pushed. Subscriptions come in through the
 * registry, as from a page.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { Logger } from '../base/log/logger.ts';
import { openRegistry } from '../bridge/testing/askAsPage.ts';
import type { Window, WindowEvents } from '../host/index.ts';
import { LogPush } from './logPush.ts';

test('lines reach the main window while its page listens, and none once it has left', () => {
  const logPush = new LogPush();
  const log = new Logger({ logDir: mkdtempSync(join(tmpdir(), 'log-push-')), onEntry: logPush.onEntry });
  const pushed: string[] = [];
  const listeners = new Map<keyof WindowEvents, () => void>();
  const window = {
    on: (event: keyof WindowEvents, listener: () => void) => listeners.set(event, listener),
    send: (_channel: string, { message }: { message: string }) => {
      pushed.push(message);
      // Logs while a push is under way. LogPush has to drop this line, or each push would start
      // another.
      log.info('test', 'logged by the push');
    },
  } as unknown as Window;
  const { registry, ask } = openRegistry();
  logPush.open(registry, () => window);
  const subscribe = (isListening: boolean) => void ask('LOGS_SET_SUBSCRIBED', isListening, window);

  log.info('test', 'unheard');
  subscribe(true);
  // The count is now 2, so the first unsubscribe leaves 1 and 'one listens' still arrives.
  subscribe(true);
  log.info('test', 'both listen');
  subscribe(false);
  log.info('test', 'one listens');
  subscribe(false);
  log.info('test', 'unheard');
  for (const end of ['navigated', 'closed'] as const) {
    subscribe(true);
    log.info('test', end);
    // Ends the page without an unsubscribe; this listener alone has to clear the count.
    listeners.get(end)?.();
    log.info('test', 'unheard');
  }
  assert.deepEqual(pushed, ['both listen', 'one listens', 'navigated', 'closed']);
});
