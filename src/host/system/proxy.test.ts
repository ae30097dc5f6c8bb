/*
 * Checks the way from a system's proxy settings to a request. Sample outputs of the three systems
 * go through their parsers, and a list of exceptions is tried on many hosts. Last, `systemFetch`
 * sends real requests through a proxy on this computer, with settings and clock handed in, so that
 * a change of network needs no waiting.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import {
  type ProxySettings,
  parseGnomeSettings,
  parseMacSettings,
  parseWindowsSettings,
  reachedDirectly,
  systemFetch,
} from './proxy.ts';

/**
 * What remains when no proxy applies. The proxy keys must be absent, as the strict comparison
 * tells a missing key from an undefined one.
 */
const direct = { noProxy: 'localhost,127.0.0.1,::1' };
/**
 * The carriage return at the end must not become part of the last host.
 */
const windows = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.corp.example;<local>\r
`;
/**
 * HTTP is switched off but still has an address, so "old.example" must not turn up in the result.
 */
const mac = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.corp.example
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPPort : 80
  HTTPProxy : old.example
  HTTPSEnable : 1
  HTTPSPort : 8443
  HTTPSProxy : proxy.example
}`;
/**
 * The empty host for HTTPS counts as no proxy. "localhost" is among the loopback names already and
 * must appear once only.
 */
const gnome = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '*.corp.example']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'proxy.example'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0`;

// The parsers run while this table is built, before any test starts.
for (const [what, settings, expected] of [
  ['Windows without one', parseWindowsSettings(windows(0, 'proxy.example:80')), direct],
  [
    'Windows with one for all',
    parseWindowsSettings(windows(1, 'proxy.example:80')),
    {
      httpProxy: 'http://proxy.example:80',
      httpsProxy: 'http://proxy.example:80',
      noProxy: `${direct.noProxy},*.corp.example,<local>`,
    },
  ],
  [
    'Windows with one a scheme',
    parseWindowsSettings(windows(1, 'ftp=f:1;https=proxy.example:80')),
    { httpsProxy: 'http://proxy.example:80', noProxy: `${direct.noProxy},*.corp.example,<local>` },
  ],
  [
    'Windows with a SOCKS one',
    parseWindowsSettings(windows(1, 'http=socks5h://proxy.example:1080;https=socks://proxy.example:1080')),
    {
      httpProxy: 'socks5://proxy.example:1080',
      httpsProxy: 'socks5://proxy.example:1080',
      noProxy: `${direct.noProxy},*.corp.example,<local>`,
    },
  ],
  ['macOS with one that has no address', parseMacSettings('  HTTPEnable : 1'), direct],
  [
    'macOS',
    parseMacSettings(mac),
    { httpsProxy: 'http://proxy.example:8443', noProxy: `${direct.noProxy},*.corp.example,169.254/16` },
  ],
  [
    'GNOME',
    parseGnomeSettings(gnome('manual')),
    { httpProxy: 'http://proxy.example:8080', noProxy: `${direct.noProxy},*.corp.example` },
  ],
  ['GNOME switched off', parseGnomeSettings(gnome('none')), direct],
] as const) {
  test(`reads the proxy of ${what}`, () => assert.deepEqual(settings, expected));
}

test('knows the hosts that need no proxy, however a system writes them', () => {
  const isDirect = reachedDirectly('localhost,*.corp.example,.lan.example,10.*,169.254/16,build.example:8080,<local>');
  const direct = ['a.corp.example', 'x.y.lan.example', '10.1.2.3', '169.254.7.7', 'build.example:8080', 'printer'];
  const others = ['corp.example.net', 'acorp.example', '110.1.2.3', '169.25.7.7', 'build.example', 'example.com'];
  for (const host of direct) assert.equal(isDirect(`http://${host}`), true, host);
  for (const host of others) assert.equal(isDirect(`https://${host}`), false, host);
});

test('requests pass the proxy, except those to this computer, and follow a change of network', async (t) => {
  // Echoes host and path, which shows that the request arrived unchanged.
  const site = createServer((request, response) => response.end(`${request.headers.host}${request.url}`));
  const tunnels: string[] = [];
  // Notes the wanted address, then hands the connection to `site` instead of dialling, so the
  // made-up host needs no DNS entry.
  const proxy = createServer().on('connect', (request, socket) => {
    tunnels.push(request.url ?? '');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    site.emit('connection', socket);
  });
  for (const server of [site, proxy]) {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // Connections kept alive would otherwise hold the servers open after the test.
    t.after(() => server.close().closeAllConnections());
  }
  const portOf = (server: typeof site) => (server.address() as AddressInfo).port;
  let clock = 0;
  let settings: ProxySettings = {
    noProxy: `${direct.noProxy},127.0.0.*`,
    httpProxy: `http://127.0.0.1:${portOf(proxy)}`,
  };
  const fetchOver = systemFetch(
    async () => settings,
    () => clock,
  );
  const read = async (address: string) => (await fetchOver(address)).text();

  assert.equal(await read('http://intranet.example/a'), 'intranet.example/a');
  const here = `127.0.0.1:${portOf(site)}/b`;
  // Loopback goes straight to `fetch`, so it leaves no entry in `tunnels`.
  assert.equal(await read(`http://${here}`), here);
  const onNetwork = `127.0.0.2:${portOf(site)}/c`;
  if (process.platform === 'linux') await assert.rejects(read(`http://${onNetwork}`)); // nobody listens there
  assert.deepEqual(tunnels, ['intranet.example:80']);

  settings = direct;
  // Just past the 60,000 ms for which settings are kept, so the next request reads them again.
  clock += 61_000;
  // Names under "invalid" never resolve, so without a proxy the request fails and the count of
  // tunnels stays at one.
  await assert.rejects(read('http://intranet.invalid/'));
  assert.equal(tunnels.length, 1);
});
