// Keeps the offline edition within the company's network: requests of this process to any other host are refused, and a
// file of their own has a line for each. Sockets and child processes are not watched.

import { appendFileSync, mkdirSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import { syncBuiltinESMExports } from 'node:module';
import { isIPv6 } from 'node:net';
import { dirname } from 'node:path';
import { CodedError } from './codedError.ts';
import type { Log } from './log/log.ts';
import { record, text } from './loose.ts';
import { OFFLINE_EGRESS_BLOCKED } from './machineOffline.ts';

export interface EgressGuardOptions {
  /** A line for each refusal: when, by which function, to which host. */
  readonly logFile: string;
  /** Hosts that count as the company's own, asked anew at each request. */
  readonly privateHosts: () => readonly string[];
  readonly logger: Pick<Log, 'warn'>;
}

type Call = (this: unknown, ...args: never[]) => unknown;
let isInstalled = false;

/** Once in a process. Gives the function that takes it away again. */
export function installOfflineEgressGuard(options: EgressGuardOptions): () => void {
  if (isInstalled) return () => {};
  isInstalled = true;
  const undo: (() => void)[] = [];
  const guard = (holder: object, name: string, via: string, refuse: (error: Error) => unknown) => {
    const functions = holder as Record<string, Call>;
    const replaced = functions[name];
    if (!replaced) return;
    functions[name] = function (...args) {
      const host = hostOfTarget(args[0]);
      if (host && !isPrivateHost(host, options.privateHosts())) return refuse(refusal(options, host, via));
      return replaced.apply(this, args);
    };
    undo.push(() => {
      functions[name] = replaced;
    });
  };
  guard(globalThis, 'fetch', 'fetch', (error) => Promise.reject(error));
  for (const [scheme, client] of Object.entries({ http, https })) {
    for (const name of ['request', 'get']) {
      guard(client, name, `${scheme}.${name}`, (error) => {
        throw error;
      });
    }
  }
  // Whoever imported these functions by name has them, too.
  syncBuiltinESMExports();
  return () => {
    for (const restore of undo) restore();
    syncBuiltinESMExports();
    isInstalled = false;
  };
}

function refusal({ logFile, logger }: EgressGuardOptions, host: string, via: string): Error {
  try {
    mkdirSync(dirname(logFile), { recursive: true });
    appendFileSync(logFile, `${new Date().toISOString()}\t${via}\t${host}\n`);
  } catch {
    // The refusal holds all the same.
  }
  logger.warn('offline', '离线版拦下一次对外请求', { host, via });
  return new CodedError(OFFLINE_EGRESS_BLOCKED, `offline edition: outbound request to ${host} blocked`);
}

/** Empty when the target names none, which means this machine. */
export function hostOfTarget(target: unknown): string {
  if (typeof target === 'string') return URL.parse(target)?.hostname ?? '';
  if (target instanceof URL) return target.hostname;
  const { url, hostname, host } = record(target);
  if (url) return hostOfTarget(String(url));
  const name = text(hostname) || text(host);
  // An IPv6 address has colons of its own.
  if (isIPv6(name)) return name;
  return /^\[[^\]]*\]/.exec(name)?.[0] ?? name.split(':')[0] ?? '';
}

export function isPrivateHost(host: string, extraHosts: readonly string[] = []): boolean {
  const name = host.trim().toLowerCase().replace(/^\[/, '').replace(/\]$/, '');
  if (['', 'localhost', '::1', '0.0.0.0'].includes(name) || /\.(?:localhost|local)$/.test(name)) return true;
  if (/^\d{1,3}(?:\.\d{1,3}){3}$/.test(name)) {
    return /^(?:127\.|10\.|172\.(?:1[6-9]|2\d|3[01])\.|192\.168\.|169\.254\.)/.test(name);
  }
  if (/^f[cd][0-9a-f]{2}:|^fe80:/.test(name)) return true;
  return extraHosts.some((extra) => extra !== '' && (name === extra || name.endsWith(`.${extra}`)));
}
