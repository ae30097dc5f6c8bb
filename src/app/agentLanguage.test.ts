/*
 * Drives AgentLanguage against a loopback server that answers with the agent's real setLanguage,
 * so the tests cover the whole way from the main process's locale state to what the agent keeps in
 * its home folder. An event emitter stands in for the service, and becomeReady fires its status
 * event, then waits until AgentLanguage has logged the outcome. The locale state outlives a single
 * test, so every test sets it before it starts its agent.
 */
import assert from 'node:assert/strict';
import { EventEmitter, once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { knownLanguage } from '../../agent/home/language.ts';
import { setLanguage } from '../../agent/service/language.ts';
import { Refusal } from '../../agent/service/refusal.ts';
import type { Log } from '../base/log/log.ts';
import { silentLog } from '../base/log/log.ts';
import { readJson, sendJson, startLoopbackServer } from '../base/loopbackServer.ts';
import { initMainLocale, markLocaleFromConfig, markPendingUserLocale } from '../base/texts/mainLocale.ts';
import type { YelvoApiProc } from '../core/runtime/service.ts';
import { AgentLanguage } from './agentLanguage.ts';

/** The agent's own answers. An older agent lacks some languages. */
async function startAgent(lacks: readonly string[] = []) {
  const home = mkdtempSync(join(tmpdir(), 'language-'));
  const server = await startLoopbackServer({
    async answer(request, response) {
      const body = await readJson(request);
      const refusal = new Refusal(400, 'locale_unsupported', 'Unknown');
      try {
        // Thrown inside the try, so it takes the same way out as a refusal by setLanguage: status
        // 400 with the code locale_unsupported.
        if (lacks.includes(String(body.locale))) throw refusal;
        sendJson(response, 200, setLanguage(home, body));
      } catch (error) {
        const { code, message, status } = Refusal.from(error);
        sendJson(response, status, { detail: message, code });
      }
    },
  });
  let status = 'starting';
  const events = new EventEmitter();
  const told = new EventEmitter();
  const tell = () => void told.emit('told');
  // Success ends in info and failure in warn. Both count, so a failed delivery reaches the
  // assertion instead of leaving becomeReady waiting.
  const log: Log = { ...silentLog, info: tell, warn: tell };
  const language = new AgentLanguage({ preferredLanguages: () => ['vi-VN'], log });
  language.follow(
    Object.assign(events, {
      getStatus: () => status,
      getBaseUrl: () => `http://127.0.0.1:${server.port}`,
      getBearerToken: () => server.token,
    }) as unknown as YelvoApiProc,
  );
  return {
    language,
    known: () => knownLanguage(home),
    async becomeReady() {
      status = 'ready';
      // Listens before the emit, so that the log line can't come too early.
      const heard = once(told, 'told');
      events.emit('status', { status });
      await heard;
    },
  };
}

test('the agent follows the system until people choose a language, also one that they chose while it was away', async () => {
  initMainLocale(undefined, 'en');
  const agent = await startAgent();
  // The status is still 'starting', so the answer is null and 'ar' leaves no trace: the next check
  // finds 'vi'.
  assert.equal(await agent.language.sync({ locale: 'ar', source: 'config' }), null);
  await agent.becomeReady();
  assert.deepEqual(agent.known(), { locale: 'vi', layer: 'os' });
  markPendingUserLocale('ar');
  await agent.becomeReady();
  assert.deepEqual(agent.known(), { locale: 'ar', layer: 'user' });
  // Another ready must not let the system's 'vi' replace what people chose.
  await agent.becomeReady();
  assert.deepEqual(agent.known(), { locale: 'ar', layer: 'user' });
});

test('a choice of an earlier run reaches an agent that never heard of it', async () => {
  // Must come before startAgent, since follow reads the state once and marks a locale from the
  // config as pending.
  markLocaleFromConfig('zh-CN');
  const agent = await startAgent();
  await agent.becomeReady();
  assert.deepEqual(agent.known(), { locale: 'zh-CN', layer: 'user' });
});

test('an older agent without the language takes English', async () => {
  initMainLocale(undefined, 'en');
  const agent = await startAgent(['ms']);
  await agent.becomeReady();
  const answer = await agent.language.sync({ locale: 'ms', source: 'config' });
  assert.partialDeepStrictEqual(answer, { requestedLocale: 'ms', effectiveLocale: 'en-US', pinned: true });
});
