// What pages ask about the company's organisation: the user's own access, what administrators manage, and the connection to
// WeCom.

import { CodedError } from '../../../base/codedError.ts';
import { type Loose, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { Registrar } from '../../../bridge/handlers.ts';
import type { OrgAdminAction } from '../../../bridge/requests/company.ts';
import { AccountFile } from '../accountFile.ts';
import type { AccountScope } from '../accountScope.ts';
import type { SealedFields } from '../sealedFields.ts';
import type { LibraryClient } from '../service/libraryClient.ts';
import type { OrgAccess } from './orgAccess.ts';
import { readWecomOrganisation } from './wecom.ts';

const SYNC_TIMEOUT_MS = 60_000;
const MOST_CORP_ID = 64;
const MOST_SECRET = 200;

type Action = (payload: Loose) => readonly [method: string, path: string, body?: object];

/**
 * dataScopes is left out because the handler answers it on this computer, without a request to the
 * service.
 */
const ADMIN_ACTIONS: Readonly<Record<Exclude<OrgAdminAction, 'dataScopes'>, Action>> = {
  members: () => ['GET', '/org/members'],
  // The id is encoded to stay one path segment: "a/b" becomes "a%2Fb".
  setRole: ({ userId, companyRole }) => [
    'PATCH',
    `/org/members/${encodeURIComponent(text(userId))}`,
    { companyRole: text(companyRole) },
  ],
  simulate: (payload) => ['POST', '/org/simulate', payload],
};

export interface OrganisationNeeds {
  readonly access: OrgAccess;
  readonly client: () => Pick<LibraryClient, 'request'>;
  readonly scope: Pick<AccountScope, 'accountPath'>;
  readonly sealedFields: Pick<SealedFields, 'seal' | 'open'>;
  /** By the workbench's id: which data it asks the company to rule on. */
  readonly dataScopes: () => Readonly<Record<string, readonly string[]>>;
  readonly fetch: typeof fetch;
  readonly wecomApi?: string | undefined;
}

export function registerOrgAccessHandlers({ handle }: Registrar, needs: OrganisationNeeds): void {
  const { access, client, dataScopes, fetch, sealedFields, wecomApi: api } = needs;
  // The secret stays in the form in which it was sealed; it is opened only for a sync.
  const wecom = new AccountFile(needs.scope, 'org-access/wecom.json', (stored) => {
    const { corpId, secret } = record(stored);
    return { corpId: text(corpId), secret };
  });
  // Pages learn whether a secret is stored, never the secret itself.
  const wecomShown = () => {
    const { corpId, secret } = wecom.read();
    return { corpId, hasSecret: Boolean(secret) };
  };

  handle('ORG_ACCESS_ME', ({ refresh }) => access.fetchMine(refresh === true));

  handle('ORG_ACCESS_ADMIN', async ({ action, payload }) => {
    if (action === 'dataScopes') return dataScopes();
    const name = text(action);
    // The type of the action doesn't bind a page at run time. An own-property check also turns
    // down inherited names such as "toString", which a plain lookup would find.
    if (!Object.hasOwn(ADMIN_ACTIONS, name)) throw new CodedError('ORG_ACTION_UNKNOWN', t('操作不合法'));
    const [method, path, body] = ADMIN_ACTIONS[name as keyof typeof ADMIN_ACTIONS](record(payload));
    const answer = await client().request(method, path, body);
    // A changed role can change what the kept answers say, so they are marked out of date. Reading
    // and simulating leave them as they are.
    if (method !== 'GET' && name !== 'simulate') access.invalidate();
    return record(answer);
  });

  handle('ORG_WECOM_CONFIG', ({ save }) => {
    if (save === undefined) return wecomShown();
    const before = wecom.read();
    // A missing corpId keeps the stored one, while an empty string clears it.
    const { corpId = before.corpId, secret } = record(save);
    // Cut before it is checked: an ID of 70 valid characters is stored as its first 64, not
    // refused.
    const id = text(corpId).trim().slice(0, MOST_CORP_ID);
    if (/[^\w-]/.test(id)) throw new CodedError('CORP_ID_INVALID', t('CorpID 格式不对'));
    const typed = text(secret).trim().slice(0, MOST_SECRET);
    // A blank secret keeps the stored one, so a page can change the ID alone. If sealing fails,
    // nothing is written and the old settings stay.
    wecom.write({ corpId: id, secret: typed ? seal(typed) : before.secret });
    return wecomShown();
  });

  handle('ORG_WECOM_SYNC', async () => {
    const { corpId, secret: sealed } = wecom.read();
    if (!corpId || !sealed) {
      throw new CodedError('WECOM_NOT_CONFIGURED', t('请先填写企业微信 CorpID 和 Secret'));
    }
    const secret = sealedFields.open(sealed);
    if (!secret) throw new CodedError('WECOM_SECRET_LOST', t('保存的 Secret 读不出来了，请重新填写'));
    // Taken before WeCom is read: if there is no client, the sync fails at once, and the chart
    // goes to the client that was in use at the start.
    const service = client();
    const chart = await readWecomOrganisation({ corpId, secret, fetch, ...(api && { api }) });
    const answer = record(await service.request('POST', '/org/sync/wecom', chart, SYNC_TIMEOUT_MS));
    // Reached only when the service has taken the chart; after a failure the kept answers remain
    // current.
    access.invalidate();
    return { ...answer, read: { depts: chart.departments.length, people: chart.people.length } };
  });

  function seal(secret: string) {
    try {
      return sealedFields.seal(secret);
    } catch (error) {
      throw new CodedError('SECRET_NOT_SEALED', t('本机不能加密保存 Secret'), { cause: error });
    }
  }
}
