// The pages in a real browser, with the preview's scripted main process behind them. Whoever imports this gets a browser of
// their own until their tests have ended.

import { after } from 'node:test';
import puppeteer from 'puppeteer-core';
import { servePreview } from '../tools/preview.ts';

const { address, close } = await servePreview();
const args = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
const browser = await puppeteer.launch({ executablePath: process.env.QUORVANE_BROWSER ?? '/usr/bin/chromium', args });
after(async () => {
  await browser.close();
  await close();
});

export const page = await browser.newPage();
// The first look makes every page ready, which takes its time on a busy computer.
page.setDefaultNavigationTimeout(120_000);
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
