// The agent's local HTTP service: health, the models it can reach, single completions, turns of sessions, and corrections of
// their histories.
// Every request carries the token that the desktop made for this process.

import { timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { parseArgs } from 'node:util';
import { sha256Hex } from '../../src/base/digest.ts';
import { hangUpOf, oneRequestEach, sendJson } from '../../src/base/loopbackServer.ts';
import { type Loose, record, text } from '../../src/base/loose.ts';
import { planPackage } from '../connectors/packagePlan.ts';
import { CAPABILITIES, ENVIRONMENT, SERVICE_PATHS } from '../contract.ts';
import { driverStatus, ensureDrivers, probePython } from '../data/drivers.ts';
import { configureErp, erpStatus, queryErp } from '../data/erp.ts';
import { sandboxReport } from '../tools/sandbox.ts';
import { dropBoard, readBoard, writeOnBoard } from '../workflows/boards.ts';
import { changeAuxiliary, listAuxiliary, resetAuxiliary } from './auxiliary.ts';
import { changeMoaSettings, listCombinations, moaState, replaceCombinations } from './combinations.ts';
import {
  answerQuery,
  changeResidency,
  databaseStatus,
  deleteDatabase,
  listDatabases,
  mask,
  putDatabase,
  residencyOf,
  restore,
  shareDatabase,
  testDatabase,
} from './companyData.ts';
import { complete, providers } from './completions.ts';
import {
  compactConversation,
  deleteConversation,
  deleteMessages,
  forkConversation,
  goalOf,
  replaceHistory,
  setGoal,
  takeBackTurns,
} from './conversations.ts';
import { HelperProcesses } from './helperProcesses.ts';
import { setLanguage } from './language.ts';
import { deleteCredentials, setActiveModel, setCredentials } from './modelSettings.ts';
import { configurePlatform, qrSignInStatus } from './platforms.ts';
import { Refusal } from './refusal.ts';
import { chatProviders, modelCatalog, sandboxPolicy, skillIndex, toolDirectory, toolsetStatus } from './resources.ts';
import {
  answerClarify,
  answerElicitation,
  beginTurn,
  cancelTurn,
  controlSubagents,
  dropAgent,
  resolveApproval,
  resumeTurn,
  startAgent,
  steerTurn,
  tellAgent,
} from './turns.ts';
import { Workers } from './workers.ts';

const LOOK_EVERY_MS = 250;
/**
 * This is 67,108,864 bytes, compared with what really arrives and not with a length that the
 * caller announces.
 */
const MAX_BODY_BYTES = 64 * 1024 * 1024;

/**
 * What a handler gets. The home, the workers and the helpers are the same for all requests of this
 * process, while id, body and signal belong to one request.
 */
interface Call {
  readonly home: string;
  readonly workers: Workers;
  readonly helpers: HelperProcesses;
  /** What the path holds in place of "{id}". */
  readonly id: string;
  /**
   * An empty object when the request has no body, so handlers can take fields from it without
   * asking first.
   */
  readonly body: Loose;
  /** Fires when the caller hangs up. */
  readonly signal: AbortSignal;
}

/** What a handler gives is sent as JSON, unless it is a function that writes the answer. */
type Route = readonly [method: string, path: string, answer: (call: Call) => unknown];

/**
 * The paths come from the contract, so a path changed there changes here without further edits.
 */
const { approval, combinations, completions, conversation, health, locale, moa, pool } = SERVICE_PATHS;
const { providers: providerList } = SERVICE_PATHS;
/**
 * The "{id}" is no syntax of a library: answer() puts a group in its place that fits one segment
 * of the path.
 */
const session = `${conversation}/{id}`;

const { databases, erp, masking } = SERVICE_PATHS;
/**
 * Since an id holds no slash and the whole path must fit, a path that goes on with "/test" is
 * never taken for the database itself.
 */
const database = `${databases}/sources/{id}`;

const companyData: readonly Route[] = [
  ['GET', `${databases}/sources`, ({ home }) => listDatabases(home)],
  ['POST', `${databases}/sources`, ({ home, body }) => shareDatabase(home, body)],
  ['PUT', database, ({ home, id, body }) => putDatabase(home, id, body)],
  ['DELETE', database, ({ home, id }) => deleteDatabase(home, id)],
  ['POST', `${database}/test`, ({ home, id, signal }) => testDatabase(home, id, signal)],
  ['GET', `${databases}/status`, () => databaseStatus()],
  ['POST', `${databases}/query`, ({ home, body, signal }) => answerQuery(home, body, signal)],
  ['GET', `${databases}/residency`, ({ home }) => residencyOf(home)],
  ['POST', `${databases}/residency`, ({ home, body }) => changeResidency(home, body)],
  ['GET', `${databases}/drivers/status`, ({ home }) => driverStatus(home)],
  ['POST', `${databases}/drivers/ensure`, ({ home, body }) => ensureDrivers(home, body)],
  ['POST', `${databases}/sidecar`, ({ body }) => probePython(body)],
  ['GET', `${erp}/status`, ({ home }) => erpStatus(home)],
  ['PUT', `${erp}/status`, ({ home, body }) => configureErp(home, body)],
  ['POST', `${erp}/query`, ({ home, body, signal }) => queryErp(home, body, signal)],
  ['POST', `${masking}/mask`, ({ home, body }) => mask(home, body)],
  ['POST', `${masking}/restore`, ({ body }) => restore(body)],
];

const { boards, workflowCancel, workflowJournal, workflowRun, workflowStatus } = SERVICE_PATHS;
const board = `${boards}/{id}`;

/**
 * The request that starts a run stays open until the run is over, and hanging up cancels it. That
 * is why status, journal and cancel are requests of their own, which find the run by its id.
 */
const sharedWork: readonly Route[] = [
  ['POST', workflowRun, ({ helpers, body, signal }) => helpers.run(body, signal)],
  ['GET', `${workflowStatus}/{id}`, ({ helpers, id }) => helpers.status(id)],
  ['GET', `${workflowJournal}/{id}`, ({ helpers, id }) => helpers.journal(id)],
  ['POST', `${workflowCancel}/{id}`, ({ helpers, id }) => helpers.cancel(id)],
  ['GET', board, ({ home, id }) => ({ entries: readBoard(home, id) })],
  ['POST', board, ({ home, id, body }) => writeOnBoard(home, id, text(body.key), text(body.text))],
  ['DELETE', board, ({ home, id }) => dropBoard(home, id)],
];

/** What there is to work with. */
const resources: readonly Route[] = [
  ['GET', SERVICE_PATHS.chatProviders, ({ home }) => chatProviders(home)],
  ['GET', SERVICE_PATHS.modelCatalog, ({ home }) => modelCatalog(home)],
  ['GET', SERVICE_PATHS.skillIndex, ({ home }) => skillIndex(home)],
  ['GET', SERVICE_PATHS.toolsets, ({ home }) => toolsetStatus(home)],
  ['GET', SERVICE_PATHS.toolDirectory, () => toolDirectory()],
  ['GET', SERVICE_PATHS.sandboxPolicy, () => sandboxPolicy()],
  ['POST', SERVICE_PATHS.connectorPlan, ({ body }) => planPackage(body)],
];

const { activeModel, auxiliaryModels, platforms } = SERVICE_PATHS;
/**
 * Here the id is the provider's name. It is checked in modelSettings.ts, before it is used to name
 * a variable.
 */
const credentials = `${providerList}/{id}/credentials`;
const slot = `${auxiliaryModels}/{id}`;

/** What the desktop sets while the service runs. */
const settings: readonly Route[] = [
  ['POST', credentials, ({ home, id, body }) => setCredentials(home, id, body)],
  ['DELETE', credentials, ({ home, id }) => deleteCredentials(home, id)],
  ['POST', activeModel, ({ home, body }) => setActiveModel(home, body)],
  ['GET', auxiliaryModels, ({ home }) => listAuxiliary(home)],
  ['PUT', slot, ({ home, id, body }) => changeAuxiliary(home, id, body)],
  ['DELETE', slot, ({ home, id }) => resetAuxiliary(home, id)],
  ['POST', `${platforms}/{id}/configure`, ({ home, id, body }) => configurePlatform(home, id, body)],
  ['GET', `${platforms}/qqbot/qr_login/status`, () => qrSignInStatus()],
];

/**
 * A function and not a constant because health tells the version, which is known only when the
 * service starts. To add a request, add an entry to one of these tables: answer() goes through
 * them in order and takes the first whose path and method both fit.
 */
const routesFor = (version: string): readonly Route[] => [
  ['GET', health, () => ({ version, features: CAPABILITIES, sandbox: sandboxReport() })],
  ['GET', pool, ({ workers }) => workers.status()],
  ['POST', locale, ({ home, body }) => setLanguage(home, body)],
  ['GET', providerList, ({ home }) => providers(home)],
  ['POST', completions, ({ home, body, signal }) => complete(home, body, signal)],
  ['GET', combinations, ({ home }) => listCombinations(home)],
  ['PUT', combinations, ({ home, body }) => replaceCombinations(home, body)],
  ['GET', moa, ({ home }) => moaState(home)],
  ['POST', `${moa}:settings`, ({ home, body }) => changeMoaSettings(home, body)],

  ['POST', conversation, ({ workers, body }) => beginTurn(workers, body)],
  ['POST', approval, ({ workers, body }) => resolveApproval(workers, body)],
  ['POST', `${session}/agent`, ({ workers, id, body }) => startAgent(workers, id, body)],
  ['POST', `${session}/reload-agent`, ({ workers, id, body }) => dropAgent(workers, id, body)],
  ['POST', `${session}/resume`, ({ workers, id, body }) => resumeTurn(workers, id, body)],
  ['POST', `${session}/cancel`, ({ workers, id, body }) => cancelTurn(workers, id, body)],
  ['POST', `${session}/steer`, ({ workers, id, body }) => steerTurn(workers, id, body)],
  ['POST', `${session}/tell`, ({ workers, id, body }) => tellAgent(workers, id, body)],
  ['POST', `${session}/elicitation`, ({ workers, id, body }) => answerElicitation(workers, id, body)],
  ['POST', `${session}/clarify`, ({ workers, id, body }) => answerClarify(workers, id, body)],
  ['POST', `${session}/subagents/control`, ({ body }) => controlSubagents(body)],

  ['DELETE', session, ({ home, workers, id }) => deleteConversation(home, workers, id)],
  ['POST', `${session}/messages/delete`, ({ home, id, body }) => deleteMessages(home, id, body)],
  ['POST', `${session}/rollback`, ({ home, workers, id, body }) => takeBackTurns(home, workers, id, body)],
  ['POST', `${session}/fork`, ({ home, id, body }) => forkConversation(home, id, body)],
  ['POST', `${session}/history`, ({ home, workers, id, body }) => replaceHistory(home, workers, id, body)],
  ['GET', `${session}/goal`, ({ home, id }) => goalOf(home, id)],
  ['POST', `${session}/goal`, ({ home, id, body }) => setGoal(home, id, body)],
  [
    'POST',
    `${session}/compact`,
    ({ home, workers, id, body, signal }) => compactConversation(home, workers, id, body, signal),
  ],

  ...companyData,
  ...sharedWork,
  ...resources,
  ...settings,
];

export async function serve(args: readonly string[], home: string, version: string): Promise<void> {
  // Not strict, so that an option unknown here is passed over and doesn't keep the service from
  // starting.
  const { values } = parseArgs({
    args: [...args],
    strict: false,
    options: { host: { type: 'string' }, port: { type: 'string' } },
  });
  const token = process.env[ENVIRONMENT.serviceToken];
  // An empty token is refused like a missing one, before a worker is started or a port opened.
  if (!token) throw new Error(`${ENVIRONMENT.serviceToken} is not set: the service would answer anybody.`);
  // timingSafeEqual throws when its two buffers differ in length. SHA-256 in hex has 64 characters
  // whatever goes in, so a header of any length can be compared. The word "Bearer" is part of what
  // is hashed and has to be spelled exactly so.
  const expected = Buffer.from(sha256Hex(`Bearer ${token}`));
  const routes = routesFor(version);
  const workers = new Workers(home, process.env[ENVIRONMENT.warmSpare] === '1');
  const helpers = new HelperProcesses(home);
  // Set up before the first request can start work. The exit stands in finally, so the process
  // ends even if stopping fails, and it is needed because an open server would keep the process
  // alive.
  endWithApplication(() => void Promise.all([workers.stop(), helpers.stop()]).finally(() => process.exit()));

  createServer(oneRequestEach, async (request, response) => {
    // All of the handling stands inside the try: Node's server doesn't wait for this function's
    // promise, so an error that left it would be an unhandled rejection, which by default ends the
    // whole process.
    try {
      const given = Buffer.from(sha256Hex(request.headers.authorization ?? ''));
      // Checked before answer() reads the body, so a caller without the token can't make the
      // service collect megabytes.
      if (!timingSafeEqual(given, expected)) throw new Refusal(401, 'unauthorized', 'The token is missing or wrong');
      const reply = await answer(routes, { home, workers, helpers }, request, response);
      // A handler that gives a function takes over the response, status and headers included.
      // Everything else is sent as JSON with status 200.
      if (typeof reply === 'function') reply(response);
      else sendJson(response, 200, reply);
    } catch (error) {
      // Nobody waits for the answer any more.
      if (response.destroyed) return;
      const { status, code, message, retryAfter } = Refusal.from(error);
      // With 500 the caller gets one general sentence, so the cause can be found only here. Other
      // statuses explain themselves in the reply.
      if (status === 500) console.error(error);
      // The header takes whole seconds. Rounding up turns 1.2 into 2, so nobody is invited back
      // too early.
      if (retryAfter !== undefined) response.setHeader('retry-after', Math.ceil(retryAfter));
      // An empty code is left out altogether, so callers get just the detail, as for an unknown
      // path.
      sendJson(response, status, { detail: message, ...(code && { code }) });
    }
  }).listen(Number(values.port), String(values.host ?? '127.0.0.1'));
}

/** One that crashed can't say so, and its next run would find two agents at work on one session. */
function endWithApplication(end: () => void): void {
  process.once('SIGTERM', end);
  // Remembered at the start for comparison. On Unix-like systems a process whose parent has died
  // is given another one, so a changed number means that the application is gone.
  const application = process.ppid;
  // The unref keeps this timer from being a reason for the process to stay alive.
  const watch = setInterval(() => {
    if (process.ppid === application) return;
    // Stopped first, since ending takes a while and the next look would otherwise call end again.
    clearInterval(watch);
    end();
  }, LOOK_EVERY_MS).unref();
}

async function answer(
  routes: readonly Route[],
  service: Pick<Call, 'home' | 'workers' | 'helpers'>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<unknown> {
  // A request names only path and query, and URL needs a full address, so the host is a mere
  // filler. Taking the pathname drops the query, which therefore can't keep a route from fitting.
  const path = new URL(request.url ?? '/', 'http://agent').pathname;
  for (const [method, pattern, handle] of routes) {
    // With the pattern for a session's goal, a path whose segment there is "abc" gives "abc" as
    // found[1]. Just the first "{id}" of a pattern is replaced, so a route can hold one id. The
    // rest is read as a regular expression, so signs with a meaning there would count as such.
    const found = new RegExp(`^${pattern.replace('{id}', '([^/]+)')}$`).exec(path);
    // A fitting path with another method goes on to the next entry, which lets GET and POST share
    // a path. If none fits, the answer is 404, not 405.
    if (!found || method !== request.method) continue;
    const body = await readBody(request);
    // Decoded only after the match, so "a%2Fb" is one segment and reaches the handler as "a/b".
    // Routes without an id get an empty one. The handler's promise is passed on, so its failure
    // ends in the same catch as the others.
    return handle({ ...service, id: decodeURIComponent(found[1] ?? ''), body, signal: hangUpOf(response) });
  }
  // The desktop reads exactly this as "not supported".
  throw new Refusal(404, '', 'Not Found');
}

async function readBody(request: IncomingMessage): Promise<Loose> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Tested with each chunk, so reading ends as soon as the sum is over the limit. A body of
    // exactly the limit still passes.
    if (size > MAX_BODY_BYTES) throw new Refusal(413, 'too_large', 'The request is too large');
    chunks.push(chunk);
  }
  // The try begins after the reading, or the refusal of a body that is too large would be turned
  // into one about JSON.
  try {
    // The chunks are joined before they are decoded, because a character of several bytes may be
    // split between two of them. No body at all counts as an empty object.
    return record(JSON.parse(Buffer.concat(chunks).toString() || '{}'));
  } catch {
    throw new Refusal(400, 'invalid_json', 'The request is not valid JSON');
  }
}
