// The company's ERP, as far as agents may ask it: documents of one type, through the address that its administrators give
// out for that. The address gets { provider, doc_type, filters } with the key as bearer token, and answers with rows and
// its paging fields.

import { join } from 'node:path';
import { StateFile } from '../../src/base/files/stateFile.ts';
import {
  decryptLocalConfigString,
  encryptLocalConfigString,
  isLocalConfigEncEnvelope,
} from '../../src/base/localSeal.ts';
import { type Loose, record, text } from '../../src/base/loose.ts';
import { COMPANY_DATA_FILES } from '../contract.ts';
import { Refusal } from '../service/refusal.ts';

const LONGEST_MS = 110_000;

const fileOf = (home: string) => new StateFile(join(home, COMPANY_DATA_FILES.erp), record);

export function erpStatus(home: string): Loose {
  const { provider, address, key } = fileOf(home).read();
  return { configured: Boolean(address), provider: text(provider), address: text(address), has_key: Boolean(key) };
}

/** Without an address there is none any more. A key stays only for the address that it was given for. */
export function configureErp(home: string, body: Loose): Loose {
  const file = fileOf(home);
  const address = text(body.address).trim();
  if (address && !URL.parse(address)?.protocol.startsWith('http')) {
    throw new Refusal(400, 'erp_address_invalid', 'The address must begin with http');
  }
  const before = file.read();
  const given = text(body.key);
  const key = given ? encryptLocalConfigString(given, home) : address === before.address ? before.key : undefined;
  file.write(address ? { provider: text(body.provider).trim(), address, ...(key !== undefined && { key }) } : {});
  return erpStatus(home);
}

export async function queryErp(home: string, body: Loose, signal: AbortSignal): Promise<unknown> {
  const { provider, address, key } = fileOf(home).read();
  if (!address) throw new Refusal(404, 'erp_not_configured', 'The ERP is not configured');
  if (body.provider && body.provider !== provider) {
    throw new Refusal(404, 'erp_not_configured', `The ERP "${text(body.provider)}" is not configured`);
  }
  const token = isLocalConfigEncEnvelope(key) ? decryptLocalConfigString(key, home) : '';
  const response = await fetch(text(address), {
    method: 'POST',
    redirect: 'error',
    headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    body: JSON.stringify({ provider, doc_type: body.doc_type, filters: body.filters ?? {} }),
    signal: AbortSignal.any([signal, AbortSignal.timeout(LONGEST_MS)]),
  }).catch((error) => {
    throw new Refusal(502, 'erp_failed', `The ERP can't be reached: ${error.cause?.message ?? error.message}`);
  });
  if (!response.ok) throw new Refusal(502, 'erp_failed', `The ERP answers with status ${response.status}`);
  const answer = await response.json().catch(() => undefined);
  if (answer === undefined) throw new Refusal(502, 'erp_failed', 'The ERP answers with something else than JSON');
  return Array.isArray(answer) ? { provider, rows: answer } : { provider, ...record(answer) };
}
