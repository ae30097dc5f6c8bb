// What pages ask about the company's data: where they are, who may use them, which models may see them, and who did.

import { CodedError } from '../../base/codedError.ts';
import type { Log } from '../../base/log/log.ts';
import { finiteNumber, type Loose, list, number, record, text } from '../../base/loose.ts';
import { t } from '../../base/texts/translate.ts';
import type { Registrar } from '../../bridge/handlers.ts';
import { oneOf } from '../../bridge/payloadChecks.ts';
import type { CompanyDatabase, DataAccessQuery, DataMasking } from '../../bridge/requests/companyData.ts';
import { DATABASE_TYPES, RESIDENCIES } from '../../bridge/vocabulary/companyData.ts';
import { isAccountOwner } from '../accounts/userRecord.ts';
import type { LocalDatabases } from '../governance/localDatabases.ts';
import {
  type DataMaskingNeeds,
  saveDataMaskingPreference,
  saveDataMaskingTerms,
} from '../models/agentHome/dataMasking.ts';
import { ensureReadyForDataQuery, ensureReadyOrThrow } from '../runtime/ready.ts';
import type { YelvoApiProc } from '../runtime/service.ts';
import type { DataAccessLog } from './accessLog.ts';
import { type DataSourceGrants, ownerGrantKeys, strList } from './grants.ts';
import type { ResidencyPolicies } from './residency.ts';
import { changeDbSourceShare, parseDbShareStatus } from './shares.ts';

/**
 * The handlers keep no state of their own; whatever they read or change is reached through these.
 */
export interface CompanyDataCommandNeeds {
  readonly accessLog: Pick<DataAccessLog, 'queryDataAccess'>;
  readonly grants: DataSourceGrants;
  readonly residency: ResidencyPolicies;
  readonly localDatabases: Pick<LocalDatabases, 'readDbLoopbackPolicy' | 'setDbLoopbackAllowed'>;
  /** Who is signed in. */
  readonly currentUser: () => unknown;
  /**
   * With null the loopback switch is still saved, and the answer says that nothing was restarted.
   */
  readonly yelvoApiProc: Pick<YelvoApiProc, 'getStatus' | 'getBaseUrl' | 'getBearerToken' | 'restart'> | null;
  /** Absent until there is a messaging gateway. */
  readonly quorvaneGatewayProc?: { restart(): Promise<unknown> };
  readonly masking: DataMaskingNeeds;
  readonly log: Log;
}

const USUAL_LIMIT = 200;
/**
 * Given to the connection test alone; the other requests name no limit.
 */
const TEST_TIMEOUT_MS = 70_000;

/**
 * The handlers registered directly here work on local stores and answer even while the service is
 * down. Those of registerSources all need the service to be ready, and those of registerMasking
 * work on the app's configuration.
 */
export function registerDataAccessAuditHandlers({ handle }: Registrar, needs: CompanyDataCommandNeeds): void {
  const { accessLog, currentUser, grants, localDatabases, quorvaneGatewayProc, residency, yelvoApiProc } = needs;

  handle('DATA_ACCESS_AUDIT_QUERY', (wanted) => accessLog.queryDataAccess(queryFrom(wanted)));

  handle('DATA_RESIDENCY_POLICY_GET', () => residency.readResidencyPolicy());
  handle('DATA_RESIDENCY_POLICY_SET', ({ noEgressSources, privateModelHosts }) => {
    // A field that is no array means "leave it as it is": sending only privateModelHosts keeps the
    // stored noEgressSources. An empty array is still an array and replaces the list.
    const before = residency.readResidencyPolicy();
    return residency.writeResidencyPolicy({
      noEgressSources: Array.isArray(noEgressSources) ? strList(noEgressSources) : before.noEgressSources,
      privateModelHosts: Array.isArray(privateModelHosts) ? strList(privateModelHosts) : before.privateModelHosts,
    });
  });

  handle('DATA_SOURCE_GRANTS_GET', () => {
    // The user is asked for at each call, so a change of account counts from the next one on.
    // Reading gives a sub-account an empty answer where setting throws.
    const master = masterKeys(currentUser());
    return master.length > 0
      ? { grants: grants.grantsOfMaster(master), canEdit: true }
      : { grants: {}, canEdit: false };
  });
  handle('DATA_SOURCE_GRANTS_SET', ({ subPhone, sources }) => {
    const master = masterKeys(currentUser());
    if (master.length === 0) throw new CodedError('OWNER_REQUIRED', t('只有主账号能设置子账号的数据源权限'));
    const phone = text(subPhone).trim();
    if (phone === '') throw new CodedError('PHONE_MISSING', t('缺少手机号'));
    return { sources: grants.setGrant(master, phone, sources) };
  });

  handle('DATA_DB_LOOPBACK_GET', () => localDatabases.readDbLoopbackPolicy());
  handle('DATA_DB_LOOPBACK_SET', async ({ allow }) => {
    // Only a literal true allows it; a missing or different value forbids it. If this throws,
    // nothing has been restarted yet.
    const outcome = localDatabases.setDbLoopbackAllowed(allow === true);
    if (!outcome.changed) return { ...outcome, restarted: false };
    // Both take the switch in when they start.
    const restarted = yelvoApiProc !== null && (await succeeds(() => yelvoApiProc.restart('config')));
    // The gateway follows once the service's restart has ended, well or not. Its own outcome isn't
    // reported: the answer speaks of the service alone.
    await succeeds(async () => quorvaneGatewayProc?.restart());
    return { ...outcome, restarted };
  });

  registerSources({ handle }, needs);
  registerMasking({ handle }, needs.masking);
}

/** Empty for everybody but a main account. */
const masterKeys = (user: unknown) => (isAccountOwner(user) ? ownerGrantKeys(user) : []);

/**
 * The work comes as a function and is awaited inside the try, so a throw at the call and a
 * rejected promise both give false.
 */
async function succeeds(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch {
    return false;
  }
}

/**
 * Fields of the wrong kind are dropped, not refused: { action: 'delete' } becomes { limit: 200 }
 * and asks for every action. The highest limit is applied later, by the log.
 */
function queryFrom(wanted: unknown): DataAccessQuery {
  const { source, action, workflowId, from, to, limit } = record(wanted);
  const [since, until] = [finiteNumber(from), finiteNumber(to)];
  return {
    ...(text(source) && { source: text(source) }),
    ...((action === 'read' || action === 'write') && { action }),
    ...(text(workflowId) && { workflowId: text(workflowId) }),
    ...(since !== undefined && { from: since }),
    ...(until !== undefined && { to: until }),
    limit: number(limit, USUAL_LIMIT),
  };
}

function registerSources({ handle }: Registrar, needs: CompanyDataCommandNeeds): void {
  const { currentUser, grants, log, yelvoApiProc } = needs;
  // Made anew for each command, since the service's state, address and token can change between
  // two of them. It throws before any request is sent when the service isn't ready.
  const client = (channel: string) => ensureReadyOrThrow(yelvoApiProc, channel, log);
  // The encoding keeps a name in one segment of the path: "a/b" becomes "a%2Fb".
  const pathOf = (name: string) => `/v1/db/sources/${encodeURIComponent(name)}`;

  handle('COMPANY_DATA_SOURCES', async () => {
    const api = client('company-data');
    const paths = ['/v1/db/sources', '/v1/db/status', '/v1/erp/status', '/v1/db/residency'];
    // Answers are matched to the paths by position, so both lists must change together. One failed
    // request fails the whole command.
    const [sources, status, erp, mode] = (await Promise.all(paths.map((path) => api.get(path)))).map(record);
    const { sharedSources } = parseDbShareStatus(status);
    // This makes the command more than a read: the shares that the service reports are handed on
    // to the grants.
    grants.noteSharedSources(sharedSources);
    // The page learns whether an ERP key is stored, not the key itself. A residency outside the
    // known ones is shown as "auto".
    return {
      databases: list(sources?.databases) as readonly CompanyDatabase[],
      shared: sharedSources,
      erp: { provider: text(erp?.provider), address: text(erp?.address), hasKey: erp?.hasKey === true },
      residency: RESIDENCIES.find((known) => known === mode?.residency) ?? 'auto',
    };
  });
  handle('COMPANY_DATABASE_SAVE', async (entry) => {
    const name = text(entry.name).trim();
    const type = oneOf(DATABASE_TYPES, entry.type);
    // Both checks come before the client is asked for, so an incomplete entry is told as such even
    // while the service is down.
    if (name === '') throw new CodedError('SOURCE_NAME_MISSING', t('缺少数据源名'));
    // SQLite lives in a file and the other types on a host, so { type: 'sqlite', host: 'x' } is
    // refused for its missing file.
    if (text(type === 'sqlite' ? entry.file : entry.host).trim() === '') {
      throw new CodedError('DATABASE_PLACE_MISSING', t('请填写数据库在哪里'));
    }
    await client('company-database-save').put(pathOf(name), entry);
    return { ok: true };
  });
  handle('COMPANY_DATABASE_REMOVE', async ({ name }) => {
    await client('company-database-remove').delete(pathOf(text(name)));
    return { ok: true };
  });
  handle('COMPANY_DATABASE_TEST', async ({ name }) => {
    const answer = record(
      await client('company-database-test').post(`${pathOf(text(name))}/test`, {}, TEST_TIMEOUT_MS),
    );
    // A database that can't be reached is an ordinary answer with a message for the page, not an
    // error.
    return answer.ok === true ? { ok: true } : { ok: false, message: unreachable(answer) };
  });
  handle('COMPANY_ERP_SAVE', async ({ provider, address, key }) => {
    const place = text(address).trim();
    // An empty address passes. URL.parse gives null for text that is no URL; the optional chain
    // then yields undefined, which is refused just like an ftp address.
    if (place && !URL.parse(place)?.protocol.startsWith('http')) {
      throw new CodedError('NOT_A_WEB_ADDRESS', t('请输入以 http 开头的网址'));
    }
    await client('company-erp-save').put('/v1/erp/status', { provider, address: place, key });
    return { ok: true };
  });

  handle('YELVO_API_DB_SHARE', async (wanted) => {
    const api = client('db-share');
    const answer = record(await changeDbSourceShare(api, currentUser(), record(wanted), grants));
    // Only an outright false counts as failure; an answer without the field is taken as success.
    return { ...answer, ok: answer.ok !== false };
  });
  handle('YELVO_API_DB_RESIDENCY_SET', async (payload) => {
    const wanted = assertResidencySetPayload(payload);
    const api = ensureReadyForDataQuery(yelvoApiProc, RESIDENCY_SET, log);
    return { ...record(await api.post('/v1/db/residency', wanted)), ok: true };
  });
}

/**
 * This one code gets its own text because the user can settle it with the loopback switch;
 * otherwise the service's error is shown.
 */
function unreachable({ code, error }: Loose): string {
  if (code === 'db_loopback_forbidden') {
    return t('这是本机上的数据库：要先打开「允许连接本机数据库」');
  }
  return t('连不上这个数据库：{p0}', { p0: text(error) });
}

/**
 * Read only while a command runs, which is why it may stand below the handler that uses it.
 */
const RESIDENCY_SET = 'yelvo-api:db-residency-set';

/** The values themselves are the service's to judge. */
export function assertResidencySetPayload(payload: unknown): Loose {
  const channel = RESIDENCY_SET;
  const refuse = (message: string): never => {
    throw new CodedError('INVALID_PAYLOAD', message);
  };
  // Arrays need their own test, since typeof calls them objects too.
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) {
    return refuse(t('{channel}: payload 必须为对象', { channel }));
  }
  const { privateVisionEndpoints: endpoints, residency } = record(payload);
  // This is false for a missing list as well, so the next check also asks whether one was given.
  // An empty list passes.
  const areTexts = Array.isArray(endpoints) && endpoints.every((one) => typeof one === 'string');
  if ((endpoints ?? null) !== null && !areTexts) {
    return refuse(t('{channel}: privateVisionEndpoints 必须是字符串数组', { channel }));
  }
  // Endpoints alone are enough. With neither field, as in {}, the message names the residency as
  // missing.
  if ((residency ?? null) === null) {
    return areTexts ? record(payload) : refuse(t('{channel}: 缺少必填字段 "residency"', { channel }));
  }
  return typeof residency === 'string'
    ? record(payload)
    : refuse(t('{channel}: 字段 "residency" 应为 string', { channel }));
}

function registerMasking({ handle }: Registrar, needs: DataMaskingNeeds): void {
  // Read anew for each answer, so after a save the page gets what the configuration then holds,
  // not an echo of what it sent.
  const state = (): DataMasking => ({
    enabled: needs.appConfig.dataMaskingEnabled === true,
    terms: strList(needs.appConfig.dataMaskingTerms),
  });
  handle('DATA_MASKING_GET', state);
  handle('DATA_MASKING_SET', ({ enabled }) => {
    saveDataMaskingPreference(needs, enabled === true);
    return state();
  });
  handle('MASKING_TERMS_SET', ({ terms }) => {
    // Saving terms takes the switch along, so the present one is passed and the page needn't send
    // it.
    saveDataMaskingTerms(needs, state().enabled, strList(terms));
    return state();
  });
}
