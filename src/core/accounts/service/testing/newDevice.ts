// For tests: a client as on a computer where nobody ever signed in, and a hand in the cloud that it talks to.

import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { silentLog } from '../../../../base/log/log.ts';
import type { Loose } from '../../../../base/loose.ts';
import { SealedFields } from '../../sealedFields.ts';
import { type AuthConfig, createServiceAuth } from '../serviceAuth.ts';

const noKeychain = {
  available: () => false,
  seal: () => Buffer.alloc(0),
  unseal: () => '',
};

export interface Device {
  readonly client: ReturnType<typeof createServiceAuth>;
  /** Signs in and waits until the full user record is there. */
  signIn(identifier: string): Promise<Loose>;
  /** Happens once, after the service answered and before the client hears of it. */
  beforeNextReply(happens: () => unknown): void;
}

export function newDevice(baseUrl: string, more: Partial<AuthConfig> = {}): Device {
  const folder = mkdtempSync(join(tmpdir(), 'device-'));
  let meanwhile: () => unknown = () => {};
  const client = createServiceAuth({
    baseUrl,
    sessionDirResolver: () => folder,
    sealedFields: new SealedFields({ folder, secrets: noKeychain, log: silentLog }),
    fetch: async (...request) => {
      const reply = await fetch(...request);
      const happens = meanwhile;
      meanwhile = () => {};
      await happens();
      return reply;
    },
    ...more,
  });
  return {
    client,
    signIn: async (identifier) => {
      await client.loginByIdentifier(identifier, 'secret');
      return (await client.tryRefreshAndMe())?.user ?? {};
    },
    beforeNextReply: (happens) => {
      meanwhile = happens;
    },
  };
}

/** The cloud's next answers on paths with this end. */
export async function play(url: string, path: string, ...replies: { reply: unknown; status?: number }[]) {
  for (const reply of replies) {
    const body = JSON.stringify({ path, times: 1, ...reply });
    await fetch(`${url}/_cloud/scenario`, { method: 'POST', body });
  }
}

export interface SeenRequest {
  readonly method: string;
  /** With the query. */
  readonly path: string;
  readonly body: Loose;
}

export async function requestsTo(url: string, end: string): Promise<SeenRequest[]> {
  const seen = (await (await fetch(`${url}/_cloud/requests`)).json()) as { method: string; url: string; body: Loose }[];
  return seen
    .map(({ method, url: address, body }) => ({ method, path: address.slice(url.length), body }))
    .filter(({ path }) => path.replace(/\?.*/, '').endsWith(end));
}

export async function codeFor(url: string, target: string): Promise<string> {
  const codes = (await (await fetch(`${url}/_cloud/codes`)).json()) as { target: string; code: string }[];
  return codes.findLast((sent) => sent.target === target)?.code ?? '';
}
