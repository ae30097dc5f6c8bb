/*
 * Checks how the proxy settings of three systems are read and how `systemFetch` follows them.
 * Samples of what each system prints go through the parsers, and a table holds the expected
 * results. The last test runs a site and a proxy on local ports; the settings and the clock are
 * variables read through callbacks, so a change of network needs no waiting.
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
  systemFetch,
} from './systemProxy.ts';

/**
 * Each expected result begins with these hosts, whether or not a proxy is set.
 */
const direct = { noProxy: 'localhost,127.0.0.1,::1' };
/**
 * The override line ends in a carriage return and names `<local>`; neither may turn up in
 * `noProxy`.
 */
const windows = (enabled: number, server: string) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${enabled}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.corp.example;<local>\r
`;
/**
 * HTTP is switched off but still has a host and port, so the flag has to decide: just the HTTPS
 * proxy is expected.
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
 * An empty host with port 0 means no proxy for that scheme, even in manual mode.
 */
const gnome = (mode: string) => `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', '*.corp.example']
org.gnome.system.proxy mode '${mode}'
org.gnome.system.proxy.http host 'proxy.example'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0`;

for (const [what, settings, expected] of [
  ['Windows without one', parseWindowsSettings(windows(0, 'proxy.example:80')), direct],
  [
    'Windows with one for all',
    parseWindowsSettings(windows(1, 'proxy.example:80')),
    {
      httpProxy: 'http://proxy.example:80',
      httpsProxy: 'http://proxy.example:80',
      noProxy: `${direct.noProxy},*.corp.example`,
    },
  ],
  [
    'Windows with one a scheme',
    parseWindowsSettings(windows(1, 'ftp=f:1;https=proxy.example:80')),
    { httpsProxy: 'http://proxy.example:80', noProxy: `${direct.noProxy},*.corp.example` },
  ],
  [
    'Windows with a SOCKS one',
    parseWindowsSettings(windows(1, 'http=socks5h://proxy.example:1080;https=socks://proxy.example:1080')),
    {
      httpProxy: 'socks5://proxy.example:1080',
      httpsProxy: 'socks5://proxy.example:1080',
      noProxy: `${direct.noProxy},*.corp.example`,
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
  // The parsers have already run while the table was built; these tests just compare.
  test(`reads the proxy of ${what}`, () => assert.deepEqual(settings, expected));
}

test('requests pass the proxy, except those to this computer, and follow a change of network', async (t) => {
  const site = createServer((request, response) => response.end(`${request.headers.host}${request.url}`));
  const tunnels: string[] = [];
  // Grants each tunnel without connecting anywhere, then hands the raw socket to `site` as a new
  // connection. So `intranet.example` gets an answer although no such host exists.
  const proxy = createServer().on('connect', (request, socket) => {
    tunnels.push(request.url ?? '');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    site.emit('connection', socket);
  });
  for (const server of [site, proxy]) {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    t.after(() => server.close().closeAllConnections());
  }
  const portOf = (server: typeof site) => (server.address() as AddressInfo).port;
  let clock = 0;
  let settings: ProxySettings = { ...direct, httpProxy: `http://127.0.0.1:${portOf(proxy)}` };
  const fetchOver = systemFetch(
    async () => settings,
    () => clock,
  );
  const read = async (address: string) => (await fetchOver(address)).text();

  assert.equal(await read('http://intranet.example/a'), 'intranet.example/a');
  const here = `127.0.0.1:${portOf(site)}/b`;
  assert.equal(await read(`http://${here}`), here);
  assert.deepEqual(tunnels, ['intranet.example:80']);

  settings = direct;
  // Moves the clock on by 61 seconds, enough for the new settings to count.
  clock += 61_000;
  // Names under `.invalid` never resolve, so without the proxy this has to fail.
  await assert.rejects(read('http://intranet.invalid/'));
  assert.equal(tunnels.length, 1);
});
