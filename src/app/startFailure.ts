// Says on the screen why the application can't start, when there is no desktop to say it with: through the system's own
// question box, or else through a browser window that needs none of our folders.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../base/errors/messageOf.ts';
import { getLocale, t } from '../base/texts/translate.ts';
import { askBySystem, openHost, type Question } from '../host/index.ts';

export async function sayWhyNothingStarts(error: unknown): Promise<void> {
  const question: Question = {
    kind: 'choose',
    tone: 'error',
    title: t('Quorvane 启动异常'),
    message: t('Quorvane 启动异常'),
    detail: messageOf(error),
    buttons: [t('知道了')],
  };
  if ((await askBySystem(question)) !== undefined) return;
  const profile = mkdtempSync(join(tmpdir(), 'quorvane-'));
  const host = await openHost({
    browser: process.env.QUORVANE_BROWSER ?? '',
    profile,
    serve: () => new Response(null, { status: 404 }),
    language: getLocale,
  });
  await host.ask(question).finally(() => host.quit());
  rmSync(profile, { recursive: true, force: true, maxRetries: 3 });
}
