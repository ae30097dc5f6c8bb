/*
 * Tests SignIn against a local service, whose log shows whether a renewal reached it. Two tests
 * play another agent by rewriting the token file in the home, and the last plays the browser.
 * There token must come before onUnauthorized: it remembers which token was sent, and a stored one
 * that differs counts as renewed.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { emptyFolder } from '../testing/agentProcess.ts';
import { startConnectorService } from '../testing/connectorService.ts';
import { SignIn } from './signIn.ts';

const refused = () => ({ response: new Response('', { status: 401 }) });

/** A home in which somebody signed in some time ago. */
function signedIn(address: string) {
  const home = emptyFolder();
  const file = join(home, 'mcp-tokens', 'web.json');
  // Without refresh_token, onUnauthorized would throw SignInNeeded before it asks the service;
  // without client, the renewal would give up.
  const store = (access_token: string) =>
    writeFileSync(file, JSON.stringify({ access_token, refresh_token: 'r', client: { client_id: 'quorvane-test' } }));
  mkdirSync(join(home, 'mcp-tokens'), { recursive: true });
  store('old');
  return { signIn: new SignIn(home, 'web', address), store };
}

test('what another agent has renewed is used, not renewed again', async () => {
  await using service = await startConnectorService();
  const { signIn, store } = signedIn(service.address);
  assert.equal(await signIn.token(), 'old');
  store('new');
  await signIn.onUnauthorized(refused());
  assert.deepEqual([await signIn.token(), service.log], ['new', []]);
});

test('nobody is signed out because two agents renewed at once', async () => {
  let meanwhile = () => {};
  // The arrow looks up meanwhile at each call, because store exists only once the service has an
  // address.
  await using service = await startConnectorService({ beforeRefusal: () => meanwhile() });
  const { signIn, store } = signedIn(service.address);
  meanwhile = () => store('new');
  await signIn.token();
  // The renewal with r fails, but by then the file holds new instead of old, so SignIn returns and
  // doesn't delete it.
  await signIn.onUnauthorized(refused());
  assert.deepEqual([await signIn.token(), service.log], ['new', ['refresh_token']]);
});

test('only the page that we opened can end a sign-in', { skip: process.platform !== 'linux' }, async () => {
  await using service = await startConnectorService();
  // In place of a browser: another page comes first, which knows where we listen but not the state.
  const browser = emptyFolder();
  mkdirSync(browser, { recursive: true });
  const answered = join(browser, 'answered');
  // Redirects aren't followed, so the script can read the address with the true state and call a
  // forged one first. Were that taken, access_denied would make ask reject.
  const code = `
    const { headers } = await fetch(process.argv[2], { redirect: 'manual' });
    const forged = new URL(headers.get('location'));
    forged.searchParams.set('state', 'guessed');
    forged.searchParams.set('error', 'access_denied');
    const { status } = await fetch(forged);
    require('node:fs').writeFileSync(${JSON.stringify(answered)}, String(status));
    await fetch(headers.get('location'));`;
  writeFileSync(join(browser, 'xdg-open'), `#!${process.execPath}\n(async () => {${code}})();\n`, { mode: 0o755 });
  process.env.PATH = [browser, process.env.PATH].join(delimiter);
  const signIn = new SignIn(emptyFolder(), 'web', service.address);
  await signIn.ask();
  // Written before the true address is fetched, so it exists once ask returns.
  assert.equal(readFileSync(answered, 'utf8'), '404');
  assert.equal(await signIn.token(), 'token-3');
});
