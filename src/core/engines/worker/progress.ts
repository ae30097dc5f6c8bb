// Tells those who wait that a turn is at work, for as long as it says nothing.

import type { EngineSession } from '../session.ts';

const PULSE_MS = 5000;
const QUIET_MS = 12_000;

/** As the detail of the session's state: the seconds without a word, and the last tool that was used. */
export function showProgress(session: EngineSession): Disposable {
  let spokeAt = performance.now();
  let tool = '';
  let isWaitingForNetwork = false;
  const watches = [
    session.on('token', ({ autonomous }) => {
      if (!autonomous) spokeAt = performance.now();
    }),
    session.on('toolUse', ({ toolName, autonomous }) => {
      if (!autonomous) tool = toolName;
    }),
    session.on('runtimeEvent', ({ kind }) => {
      isWaitingForNetwork = kind === 'waiting-network';
    }),
  ];
  const timer = setInterval(() => {
    const quietMs = performance.now() - spokeAt;
    const state = session.getState();
    if (quietMs <= QUIET_MS || state === 'idle' || isWaitingForNetwork) return;
    session.emit('stateChange', { state, detail: `working:${Math.round(quietMs / 1000)}:${tool}` });
  }, PULSE_MS);
  return {
    [Symbol.dispose]() {
      clearInterval(timer);
      for (const end of watches) end();
    },
  };
}
