// The first file of the main code: guards the process, opens the desktop with the splash, then starts everything else.
import './processGuards.ts';
import { join } from 'node:path';
import { applyBrandEarly } from '../base/brand/current.ts';
import { silentLog } from '../base/log/log.ts';
import { openDictionaries } from '../base/texts/dictionaries.ts';
import { initMainLocale, readSystemLocaleSignals } from '../base/texts/mainLocale.ts';
import { openHost } from '../host/index.ts';
import { dataFolder, projectRoot } from './installation.ts';
import { brandImageAddress, serveOwnPage } from './ownPages.ts';
import { createSplashWindow } from './splash.ts';

async function main(): Promise<void> {
  openDictionaries([join(projectRoot, 'src')]);
  initMainLocale(undefined, readSystemLocaleSignals({}));
  applyBrandEarly({ isPackaged: false, resourcesPath: '', env: process.env, repoRoot: projectRoot, addressOf: brandImageAddress, moveUserData: () => {} });
  const host = await openHost({
    browser: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
    profile: join(dataFolder('Quorvane'), 'windows'),
    headless: process.argv.includes('--headless'),
    serve: serveOwnPage,
    log: console.error,
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.prependListener(signal, () => host.quit().then(() => process.exit()));
  host.on('closed-all', () => host.quit().then(() => process.exit()));
  await createSplashWindow(host, silentLog);
  const { start } = await import('./start.ts');
  await start(host);
}

void main();
