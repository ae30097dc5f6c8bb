/*
 * Checks how the files that the agent leaves about its connectors are read: parked servers,
 * sign-in tokens and pending login pages. `homeWith` writes each case as JSON into a fresh home,
 * and the readers get `NOW` as an argument, so results don't depend on the clock. The files may
 * give times in seconds, while `NOW` is in milliseconds.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { readOauthAccessToken, readPendingOauthLoginPage } from './connectorSignIn.ts';
import { clearAgentParked, describeAgentParked, readAgentParked } from './parkedServers.ts';
import { agentHome } from './testing/homes.ts';

const NOW = 1_800_000_000_000;
const later = NOW / 1000 + 60;

function homeWith(files: Readonly<Record<string, unknown>>): string {
  const home = agentHome();
  // Created up front because some cases write files below it.
  mkdirSync(join(home, 'mcp-tokens'));
  for (const [name, content] of Object.entries(files)) writeFileSync(join(home, name), JSON.stringify(content));
  return home;
}

test('connectors that the agent leaves alone are known until they are tried again', () => {
  // One entry covers several limits: 900 characters of reason are cut to 500, a count of 0 reads
  // as 1, and `until` comes back in milliseconds.
  const parked = { kind: 'failed', reason: 'x'.repeat(900), error_type: '', count: 0, until: later };
  const home = homeWith({
    'mcp-parked.json': { version: 1, servers: { crm: parked, mail: { ...parked, until: 1 }, odd: { until: 'soon' } } },
  });
  const { count, reason, until } = readAgentParked(home, 'crm', NOW) ?? {};
  assert.deepEqual([count, reason?.length, until], [1, 500, later * 1000]);
  // "mail" is over, "odd" has no usable time, and "constructor" would be found on any plain object
  // if inherited names counted.
  for (const id of ['mail', 'odd', 'constructor']) assert.equal(readAgentParked(home, id, NOW), undefined);
  assert.equal(clearAgentParked(home, ['unknown']), false);
  assert.equal(clearAgentParked(home, ['crm']), true);
  assert.equal(readAgentParked(home, 'crm', NOW), undefined);
  // Entries that no longer count as parked can still be cleared, and the file goes with the last
  // of them.
  assert.equal(clearAgentParked(home, ['mail', 'odd']), true);
  assert.equal(existsSync(join(home, 'mcp-parked.json')), false);
});

// "14012" contains the digits 401 but must not be taken for that HTTP status. The last row matches
// no known cause and gets the general sentence.
for (const [reason, kind, told] of [
  ["An executable named 'crm' is not provided by package `crm-mcp`", 'failed', /包 crm-mcp 里没有叫 crm 的程序/],
  ['Registration failed: 400', 'failed', /client_id/],
  ['spawn npx ENOENT', 'failed', /找不到/],
  ['HTTP 401', 'failed', /服务方拒绝了连接/],
  ['port 14012 closed', 'exhausted', /一启动就退出/],
  ['closed', 'failed', /^连不上这个连接器。已暂停/],
] as const) {
  test(`tells people what "${reason}" means`, () => {
    assert.match(describeAgentParked({ kind, reason, errorType: '', count: 1, until: NOW }), told);
  });
}

// A refresh token outweighs an end that has passed. `NOW - 1` is in milliseconds; taken as seconds
// it would lie far ahead and the token would seem valid.
for (const [what, token, state] of [
  ['a token that is over but can be renewed', { access_token: ' a ', refresh_token: 'r', expires_at: 1 }, 'logged_in'],
  ['a token that is over', { access_token: 'a', expires_at: NOW - 1 }, 'expired'],
  ['a token without an end', { access_token: 'a' }, 'logged_in'],
  ['no token', [], 'logged_out'],
] as const) {
  test(`${what} counts as ${state}`, () => {
    const home = homeWith({ 'mcp-tokens/crm.json': token });
    assert.equal(readOauthAccessToken(home, 'crm', NOW).status.state, state);
  });
}

for (const [what, page, isOpen] of [
  ['a page of the service', {}, true],
  ['a page of this computer', { url: 'http://127.0.0.1:80/' }, true],
  ['an unprotected page elsewhere', { url: 'http://crm.example/' }, false],
  ['a page that is over', { expires_at: 1 }, false],
  ['a page of an agent that is gone', { pid: 2 }, false],
] as const) {
  test(`${what} is ${isOpen ? '' : 'not '}shown to people`, () => {
    // `page` is spread last, so each row replaces just the field it tests in a login that is
    // otherwise valid.
    const login = { url: 'https://crm.example/', expires_at: later, pid: 1, ...page };
    const home = homeWith({ 'mcp-tokens/crm.login.json': login });
    // The callback stands in for the check of running processes: only process 1 counts as alive.
    assert.equal(readPendingOauthLoginPage(home, 'crm', NOW, (pid) => pid === 1) !== undefined, isOpen);
  });
}
