// The pages in a real browser, with the preview's scripted main process behind them. Whoever imports this gets a browser of
// their own until their tests have ended.

import { globSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after } from 'node:test';
import puppeteer from 'puppeteer-core';
import { contentTypeOf } from '../src/base/contentTypes.ts';
import { number, record } from '../src/base/loose.ts';
import { builtPreview } from '../tools/pages.ts';
import { PATIENCE_MS } from './until.ts';

/** Whoever runs tests builds it first. Kept in memory, since others may build anew meanwhile. */
const files = new Map(
  globSync('**/*.*', { cwd: builtPreview }).map((path) => [`/${path}`, readFileSync(join(builtPreview, path))]),
);
const server = createServer(({ url = '' }, response) => {
  const path = url.replace(/\?.*/, '');
  const file = files.get(path);
  response.writeHead(file ? 200 : 404, { 'content-type': contentTypeOf(path) }).end(file);
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const address = `http://127.0.0.1:${number(record(server.address()).port)}/preview/index.html`;

// Without tabs around the page the browser has half the work.
const args = ['--kiosk', '--disable-gpu', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])];
const browser = await puppeteer.launch({
  executablePath: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium',
  args,
  timeout: PATIENCE_MS,
  protocolTimeout: PATIENCE_MS,
});
after(async () => {
  await browser.close();
  server.close();
});

export const page = await browser.newPage();
page.setDefaultTimeout(PATIENCE_MS);
/** Errors that nobody has caught. */
export const failures: unknown[] = [];
page.on('pageerror', (error) => failures.push(error));

/** `wishes` are the preview's; a place may follow, as "#/settings". */
export async function open(wishes = ''): Promise<void> {
  // Nothing stays of the page before, such as its language; and another place alone would not load it anew.
  if (page.url().startsWith('http')) await page.evaluate(() => sessionStorage.clear());
  await page.goto('about:blank');
  await page.goto(`${address}?${wishes}`);
  await page.waitForSelector('main > *, form');
}

export const say = async (text: string) => {
  await page.locator('[name=message]').fill(text);
  await page.keyboard.press('Enter');
};
export const shows = (text: string, selector = 'body') =>
  page.waitForFunction(
    (wanted, within) => [...document.querySelectorAll(within)].some((one) => one.textContent?.includes(wanted)),
    {},
    text,
    selector,
  );
export const texts = (selector: string) =>
  page.$$eval(selector, (found) => found.map((one) => one.textContent?.trim()));
export const typed = () => page.$eval('[name=message]', (box) => (box as HTMLTextAreaElement).value);
