// A running connector: its program or a service on the web, spoken with by the protocol's own library. That is loaded only
// when somebody uses a connector.

import {
  type CallToolResult,
  type Client,
  RegistrationRejectedError,
  SdkHttpError,
  StreamableHTTPClientTransport,
} from '@modelcontextprotocol/client';
import { newConnectorClient } from '../../src/base/connectorClient.ts';
import { ProgramTransport } from '../../src/base/connectorProgram.ts';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import { jsonIn, type Loose, present, record, text } from '../../src/base/loose.ts';
import { systemFetch } from '../../src/base/systemFetch.ts';
import { ENVIRONMENT } from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';
import { type Connector, withValues } from './connector.ts';
import type { Failure } from './parked.ts';
import { SignIn, SignInNeeded } from './signIn.ts';

const DEFAULT_START_S = 60;
const DEFAULT_CALL_S = 120;

export interface ListedTool {
  readonly name: string;
  readonly description: string;
  readonly parameters: Loose;
  /** As it says itself; most say nothing. */
  readonly onlyReads?: boolean;
}

export interface Connection {
  readonly tools: readonly ListedTool[];
  readonly isOpen: boolean;
  /** Its text for the model; fails with what the tool says of its failure. */
  call(tool: string, input: Loose, signal: AbortSignal): Promise<string>;
  close(): Promise<void>;
}

/** What went wrong, for the list of parked connectors. */
export class StartFailure extends Error {
  /**
   * The record that connectors.ts keeps of a failed start. The original error stays reachable as
   * `cause`.
   */
  readonly failure: Failure;

  constructor(failure: Failure, cause: unknown) {
    super(failure.reason, { cause });
    this.failure = failure;
  }
}

/** `mayAsk`: whether the person may be sent to a page to sign in. */
export async function connect(connector: Connector, home: AgentHome, mayAsk: boolean): Promise<Connection> {
  const { id, entry } = connector;
  // Stays undefined for programs and for services without `auth: oauth`; whatever `open` throws
  // for those goes straight to the caller.
  const signIn = entry.url && entry.auth === 'oauth' ? new SignIn(home.folder, id, entry.url, entry.oauth) : undefined;
  try {
    return await open(connector, home, signIn);
  } catch (error) {
    if (!signIn || !isSignInNeeded(error)) throw error;
    if (!mayAsk)
      throw new SignInNeeded('The user has to sign in first. Search again with its name, and the page for that opens');
    await signIn.ask().catch((reason) => {
      // Only a certain failure, such as a 403, leaves as a StartFailure, the one kind of error
      // that connectors.ts notes down as a failed start.
      const failure = failureOf(reason, '');
      // A person who didn't sign in this time may do so the next time.
      throw failure.failure.isCertain ? failure : reason;
    });
    // Everything is opened anew, since the failed attempt has closed its client and transport.
    // There is no third attempt: a further demand to sign in goes to the caller.
    return open(connector, home, signIn);
  }
}

async function open({ entry }: Connector, home: AgentHome, signIn: SignIn | undefined): Promise<Connection> {
  const program = entry.url ? undefined : programOf(entry, home);
  const transport = program ?? serviceOf(entry, home, signIn);
  const client = newConnectorClient(Boolean(entry.url));
  const timeout = (entry.connect_timeout || DEFAULT_START_S) * 1000;
  let isOpen = true;
  // Set before connecting, so that an end during the start is noticed too; the catch below tells
  // by it whether the other side went away by itself.
  client.onclose = () => {
    isOpen = false;
  };
  try {
    await client.connect(transport, { timeout });
    // A server that doesn't announce tools isn't asked for them and counts as having none, which
    // is no failure.
    const { tools } = client.getServerCapabilities()?.tools ? await client.listTools({}, { timeout }) : { tools: [] };
    return {
      tools: tools.map(({ name, description = '', inputSchema, annotations }) =>
        present({ name, description, parameters: inputSchema, onlyReads: annotations?.readOnlyHint }),
      ),
      // A getter, because `onclose` may change the flag long after this object was handed out. A
      // copied value would stay true, and connectors.ts would go on using a dead connection.
      get isOpen() {
        return isOpen;
      },
      call: (name, input, signal) => call(client, name, input, { signal, timeout: timeoutOf(entry.timeout) }, signIn),
      close: () => client.close(),
    };
  } catch (error) {
    // Has to be read before the closing below, which itself leads to `onclose` and would make each
    // failure look like a program that ended.
    const hasEnded = !isOpen;
    // Errors of closing are dropped so that the one that stopped the start is the one reported.
    await client.close().catch(() => {});
    await transport.close().catch(() => {});
    // Passed on unwrapped: as a StartFailure, a missing sign-in would be noted down as a failed
    // start.
    if (isSignInNeeded(error)) throw error;
    throw failureOf(error, program?.errorOutput ?? '', hasEnded);
  }
}

/**
 * Settings are in seconds, the library wants milliseconds: 5 gives 5000, while 0 or nothing gives
 * 120000.
 */
const timeoutOf = (seconds: number | undefined) => (seconds || DEFAULT_CALL_S) * 1000;

function programOf({ command = '', args = [], env = {} }: Connector['entry'], { variables }: AgentHome) {
  const filled = (value: string) => withValues(value, variables);
  // Handed over apart from the connector's own variables; how the two combine is up to
  // ProgramTransport. Placeholders are filled only in the own ones, the command and its arguments.
  const guard = record(jsonIn(variables[ENVIRONMENT.connectorGuard] ?? '')) as Readonly<Record<string, string | null>>;
  const own = Object.fromEntries(Object.entries(env).map(([name, value]) => [name, filled(value)]));
  return new ProgramTransport({
    command: filled(command),
    args: args.map(filled),
    variables: own,
    guard,
  });
}

function serviceOf({ url = '', headers = {} }: Connector['entry'], { variables }: AgentHome, signIn?: SignIn) {
  const values = Object.entries(headers).map(([name, value]) => [name, withValues(value, variables)]);
  return new StreamableHTTPClientTransport(new URL(url), {
    fetch: systemFetch,
    requestInit: { headers: Object.fromEntries(values) },
    ...(signIn && { authProvider: signIn }),
  });
}

async function call(
  client: Client,
  name: string,
  input: Loose,
  options: { readonly signal: AbortSignal; readonly timeout: number },
  signIn: SignIn | undefined,
): Promise<string> {
  // A function rather than a promise, since the same call may have to be sent a second time after
  // a sign-in.
  const ask = () => client.callTool({ name, arguments: { ...input } }, options);
  const result = await ask().catch(async (error) => {
    // A sign-in can run out while the connection is open. The person is asked once and the call
    // repeated once; if that fails as well, its error reaches the caller.
    if (!signIn || !isSignInNeeded(error)) throw error;
    await signIn.ask();
    return ask();
  });
  const answer = textOf(result);
  // The protocol reports a tool's own failure as an ordinary result. Throwing it here lets callers
  // treat it like any other failed call, with the tool's words as the message.
  if (result.isError) throw new Error(answer || 'The tool failed without a word.');
  return answer || '[No output.]';
}

/**
 * Puts each part on a line of its own. What isn't text leaves a note in its place, so the model
 * knows that something came: a picture reads `[image of the kind image/png, which can't be
 * shown]`. Structured content is used only when there are no parts at all, so that an answer given
 * in both forms isn't told twice.
 */
function textOf({ content, structuredContent }: CallToolResult): string {
  const parts = content.map((part) => {
    if (part.type === 'text') return part.text;
    if (part.type === 'resource_link') return `${part.name}: ${part.uri}`;
    if (part.type !== 'resource') return `[${part.type} of the kind ${part.mimeType}, which can't be shown]`;
    return text(record(part.resource).text, `[${part.resource.uri}, which is no text]`);
  });
  if (parts.length > 0 || !structuredContent) return parts.join('\n');
  return JSON.stringify(structuredContent);
}

/** The library wraps errors of those that it calls. */
function isSignInNeeded(error: unknown): boolean {
  return error instanceof SignInNeeded || (error instanceof Error && isSignInNeeded(error.cause));
}

/** A service that was started anew has forgotten us: nothing was done. */
export const isForgotten = (error: unknown): boolean =>
  error instanceof SdkHttpError && (error.status === 404 || (error.status === 400 && /session/i.test(error.message)));

/**
 * Joins what is known into one reason, leaving out empty pieces: status 403, message `Forbidden`
 * and no error output give `403 Forbidden`. `isCertain` marks failures that trying again won't
 * mend by itself: a missing program, a refused registration, a 401 or 403. A timeout, for
 * instance, isn't certain.
 */
function failureOf(error: unknown, errorOutput: string, hasEnded = false): StartFailure {
  const message = messageOf(error);
  const status = error instanceof SdkHttpError ? error.status : undefined;
  const cannotRegister = error instanceof RegistrationRejectedError || /dynamic client registration/i.test(message);
  const isCertain = cannotRegister || /ENOENT/.test(message) || status === 401 || status === 403;
  return new StartFailure(
    {
      kind: hasEnded ? 'exhausted' : 'failed',
      reason: [status, message, errorOutput].filter(Boolean).join(' '),
      error_type: cannotRegister ? 'MCPOAuthClientRegistrationRequired' : error instanceof Error ? error.name : 'Error',
      isCertain,
    },
    error,
  );
}
