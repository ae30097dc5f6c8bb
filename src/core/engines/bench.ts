// Measures how long the application's event loop is held up while many agents speak at once.

import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { QuorvaneAgentSession } from './child/childSession.ts';
import { programOf } from './child/testing/fakeAgent.ts';

const SESSIONS = 50;
const MEASURED_MS = 4000;

/** Says fifty words a second, as a fast model does. `read` waits without starting another process. */
const speaker = `
echo '{"type":"ready","capabilities":["turn_ids"]}'
read -r turn
echo '{"type":"turnStarted","turn_id":"t","turn_kind":"user"}'
while ! read -r -t 0.02 stop || [[ $stop != *close* ]]; do
  echo '{"type":"token","turn_id":"t","text":"The next words of a long reply"}'
done`;

export async function benchStreaming() {
  const program = programOf({ exe: '/bin/bash', argsPrefix: ['-c', speaker] });
  const sessions = Array.from({ length: SESSIONS }, () => new QuorvaneAgentSession({}, program));
  let words = 0;
  const speaking = sessions.map((session) => {
    session.sendMessage('Speak').catch(() => {}); // Closing ends it.
    session.on('token', () => {
      words += 1;
    });
    return new Promise((resolve) => session.on('token', resolve));
  });
  await Promise.all(speaking);

  const delay = monitorEventLoopDelay({ resolution: 1 });
  words = 0;
  delay.enable();
  await wait(MEASURED_MS);
  delay.disable();
  if (words < SESSIONS * 20) throw new Error(`The agents said only ${words} words`);
  await Promise.all(sessions.map((session) => session.closeAndWait()));
  const value = delay.percentile(99) / 1e6;
  return { name: `event loop delay while ${SESSIONS} agents speak`, value, unit: 'ms', atMost: 20 };
}
