// Whether nobody sits at this computer: then questions and results go where the user is, such as a messaging platform.

import type { Window } from '../../host/index.ts';

const AWAY_AFTER_MS = 180_000;

/** The browser knows how long nobody has touched the computer, whatever window they were in. */
const look = `(async () => {
  const end = new AbortController();
  const detector = new IdleDetector();
  await detector.start({ threshold: ${AWAY_AFTER_MS}, signal: end.signal });
  const { userState, screenState } = detector;
  end.abort();
  return userState === 'idle' || screenState === 'locked';
})()`;

/** Without a window they are away; when it can't be told, they are there. */
export async function isDesktopAway(mainWindow: () => Pick<Window, 'run'> | undefined): Promise<boolean> {
  const window = mainWindow();
  return !window || window.run<boolean>(look).catch(() => false);
}
