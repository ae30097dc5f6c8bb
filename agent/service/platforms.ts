// Accounts on chat programs, as the messaging gateway reads them when it starts.

import { type Loose, text } from '../../src/base/loose.ts';
import { editSettings, editVariables, partOf } from '../home/editHome.ts';
import { Refusal } from './refusal.ts';

/** It stands among the variables, with these names. */
const WECOM = { id: 'wecom', variables: { bot_id: 'WECOM_BOT_ID', secret: 'WECOM_SECRET' } } as const;
const platformId = /^[a-z][a-z_]{0,40}$/;
const fieldName = /^[a-z][a-z\d_]{0,60}$/;

/** With `dry_run` nothing is written. */
export function configurePlatform(home: string, id: string, { dry_run, ...body }: Loose): Loose {
  const fields = Object.entries(body).filter(
    ([name, value]) => fieldName.test(name) && ['string', 'number', 'boolean'].includes(typeof value) && value !== '',
  );
  if (!platformId.test(id)) throw new Refusal(404, 'platform_unknown', `There is no chat program "${id}"`);
  if (fields.length === 0) throw new Refusal(400, 'credentials_missing', 'The account is missing');
  const isTrial = dry_run === true;
  if (id === WECOM.id) {
    const values = Object.entries(WECOM.variables).map(([field, name]) => [name, text(body[field]).trim()] as const);
    if (values.some(([, value]) => value === '')) throw new Refusal(400, 'credentials_missing', 'bot_id and secret');
    if (!isTrial) editVariables(home, { set: Object.fromEntries(values) });
  } else if (!isTrial) {
    editSettings(home, (settings) => {
      Object.assign(partOf(settings, 'gateway', 'platforms', id), Object.fromEntries(fields), { enabled: true });
    });
  }
  return { platform: id, configured: true, dry_run: isTrial };
}

/** Nobody begins such a sign-in here yet. */
export function qrSignInStatus(): never {
  throw new Refusal(404, 'session_unknown', 'This sign-in is not known');
}
