/*
 * Walks through one chat in expert mode and prints what happens, for a person to read; it asserts
 * nothing. It looks up how the mode is set, times two harmless requests, then asks for a deletion
 * and denies it.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startApplication } from './application.ts';
import { Person } from './person.ts';
const application = await startApplication({ cloud: { pace: 1 } });
const { page, cloud, folder, stop } = application;
try {
  const person = new Person(application);
  await person.signIn('ann@example.com');
  const id = await person.openNewChat();
  console.log(await page.run(`Object.keys(quorvane).filter((k) => /conv|mode/i.test(k)) + ''`), await page.run(`Object.entries(quorvane).filter(([k, v]) => v && typeof v === 'object' && 'setMode' in v).map(([k]) => k) + ''`));
  // The name found here is pasted into the calls below, so they depend on some member of quorvane
  // having setMode.
  const where = await page.run(`Object.entries(quorvane).filter(([k, v]) => v && typeof v === 'object' && 'setMode' in v).map(([k]) => k)[0]`);
  // Tries both forms of argument; a rejection is turned into its message, so neither ends the run.
  console.log(await page.run(`quorvane.${where}.setMode({ conversationId: '${id}', mode: 'expert' }).catch((e) => e.message)`), await page.run(`quorvane.${where}.setMode('${id}', 'expert').catch((e) => e.message)`));
  // The time covers sending and reading the lines back, and only the last line is printed.
  const say = async (t: string) => { const s = performance.now(); await person.say(t); const lines = await person.linesOf(id); console.log(Math.round(performance.now() - s), 'ms', lines.slice(-1)); };
  await say('write a file notes.txt with the words hello team, then run ls -la');
  await say('运行 `git --version`，然后列出文件');
  const file = join(folder, 'precious.txt'); writeFileSync(file, 'x');
  await person.say('run `rm -rf ' + file + '`');
  await page.until(`document.querySelector('.approval')`);
  // Printed while the approval is open: true means that the file hasn't been deleted yet.
  console.log('asked in expert mode:', existsSync(file), await page.run(`document.querySelector('.approval').innerText`));
  await page.click('.approval [name=deny]');
  console.log(await person.linesOf(id));
  console.log(await page.run(`document.querySelector('main').innerText`));
} finally { await stop(); }
