// The company's organisation chart as WeCom has it, read with the company's own id and secret.

import { CodedError } from '../../../base/codedError.ts';
import { messageOf } from '../../../base/errors/messageOf.ts';
import { list, number, record, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';

const WECOM_API = 'https://qyapi.weixin.qq.com/cgi-bin';
/**
 * This holds for each request by itself, so a whole reading of three requests may take up to a
 * minute.
 */
const PATIENCE_MS = 20_000;
/** Everybody stands below the first department. */
const WHOLE_COMPANY = 1;

export interface WecomAccess {
  readonly corpId: string;
  readonly secret: string;
  readonly fetch: typeof fetch;
  /** Tests have a WeCom of their own. */
  readonly api?: string;
}

export interface OrganisationChart {
  readonly departments: readonly { readonly id: string; readonly name: string; readonly parentId: string }[];
  readonly people: readonly {
    readonly wecomUserId: string;
    readonly name: string;
    readonly phone: string;
    readonly deptIds: readonly string[];
  }[];
}

/**
 * Sends three requests in turn, because the token from the first must accompany the other two. If
 * one of them fails, the whole call fails, so nobody receives half a chart and takes the missing
 * people for gone.
 */
export async function readWecomOrganisation({
  corpId,
  secret,
  fetch: send,
  api = WECOM_API,
}: WecomAccess): Promise<OrganisationChart> {
  const ask = async (path: string, query: Readonly<Record<string, string>>) => {
    const address = `${api}/${path}?${new URLSearchParams(query)}`;
    // The time limit covers reading the body as well. A reply that isn't JSON ends in the same
    // catch as a broken connection and is reported as WECOM_UNREACHABLE.
    const reply = await send(address, { signal: AbortSignal.timeout(PATIENCE_MS) })
      .then((response) => response.json())
      .catch((error) => {
        // The address holds the secret; no message may.
        const reason = messageOf(error).replaceAll(secret, '***');
        throw new CodedError('WECOM_UNREACHABLE', t('连接企业微信失败：{reason}', { reason }));
      });
    const { errcode, errmsg } = record(reply);
    // WeCom reports a refusal inside the body, so a code such as 40001 must be caught here; 0 or
    // no code at all passes.
    if (number(errcode)) throw new CodedError('WECOM_REFUSED', t('企业微信拒绝了：{reason}', { reason: text(errmsg) }));
    return record(reply);
  };
  const token = text((await ask('gettoken', { corpid: corpId, corpsecret: secret })).access_token);
  const { department } = await ask('department/list', { access_token: token });
  // Without `fetch_child` the reply would hold only those who belong directly to the first
  // department.
  const whole = { access_token: token, department_id: String(WHOLE_COMPANY), fetch_child: '1' };
  const { userlist } = await ask('user/list', whole);
  // Department ids turn from numbers into text on both sides, so a person's `'2'` matches the
  // department `'2'`. A department without a parent gets an empty `parentId`.
  return {
    departments: list(department)
      .map(record)
      .map(({ id, name, parentid }) => ({ id: String(id), name: text(name), parentId: String(parentid ?? '') })),
    people: list(userlist)
      .map(record)
      .map((person) => ({
        wecomUserId: text(person.userid),
        name: text(person.name),
        phone: text(person.mobile),
        deptIds: list(person.department).map(String),
      })),
  };
}
