// A packaged application sends passwords and keys only over connections that nobody can read. For its tests the local cloud
// gets one, with a certificate that this process and whatever it starts trust.

import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { request } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { getCACertificates, setDefaultCACertificates } from 'node:tls';
import { oneRequestEach } from '../src/base/loopbackServer.ts';

/** Gives the cloud's secure address. `folder` keeps the certificate. */
export async function secured(cloudUrl: string, folder: string) {
  const [key, certificate] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')];
  execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-nodes', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-days', '2'],
      ...['-subj', '/CN=localhost', '-addext', 'subjectAltName=DNS:localhost', '-keyout', key, '-out', certificate],
    ],
    { stdio: 'ignore' },
  );
  const cert = readFileSync(certificate, 'utf8');
  process.env.NODE_EXTRA_CA_CERTS = certificate;
  setDefaultCACertificates([...getCACertificates('default'), cert]);

  const { pathname, port } = new URL(cloudUrl);
  const server = createServer({ ...oneRequestEach, key: readFileSync(key), cert }, (asked, reply) => {
    const { headers, method, url } = asked;
    const passed = request({ host: '127.0.0.1', port, path: url, method, headers }, (answer) => {
      reply.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(reply);
      answer.on('error', () => reply.destroy());
    });
    passed.on('error', () => reply.destroy());
    reply.on('close', () => passed.destroy());
    asked.pipe(passed);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `https://localhost:${(server.address() as AddressInfo).port}${pathname}`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
