// The connectors of an employee. One starts when it is first used and ends when nobody has used it for a while. What tools
// it has is remembered: as long as they are few the model sees all of them, else those that it chose.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentToolName, sanitizeMcpComponent, uniqueAgentToolName } from '../../src/base/connectorToolNames.ts';
import { messageOf } from '../../src/base/errors/messageOf.ts';
import { writeJsonAtomic } from '../../src/base/files/atomicWrite.ts';
import { jsonIn, type Loose, list, record, text } from '../../src/base/loose.ts';
import { mapLimit } from '../../src/base/mapLimit.ts';
import { readVerbName } from '../../src/base/readVerbName.ts';
import { untilAborted } from '../../src/base/untilAborted.ts';
import { CONNECTOR_FILES, UNKNOWN_TOOL_RESULT_TEXT } from '../contract.ts';
import type { AgentHome } from '../home/agentHome.ts';
import type { Session } from '../memory/session.ts';
import { offeredName, type ToolDescription } from '../model/message.ts';
import { fitting, lineOf, wordsOf } from '../tools/fit.ts';
import type { Connection, ListedTool } from './connection.ts';
import { type Connector, connectorsIn, mayUseTool } from './connector.ts';
import { noteFailure, noteStart, parkedReason } from './parked.ts';

export interface ConnectorTool extends ToolDescription {
  readonly toolset: string;
  run(input: Loose, context: { readonly signal: AbortSignal }): Promise<string>;
}

/** What a turn may do with them. */
export interface Allowance {
  readonly home: AgentHome;
  readonly session: Session;
  isOffered(toolset: string): boolean;
  readonly mayOnlyRead: boolean;
  readonly disabledTools: readonly string[];
}

interface ToolList {
  /** Of the connector that told it. */
  readonly kind: string;
  /** As models see them, with the names that the connector gave them. */
  readonly tools: readonly (Omit<ConnectorTool, 'run'> & { readonly ownName: string; readonly onlyReads: boolean })[];
}

interface Running {
  readonly stamp: string;
  readonly connection: Promise<Connection>;
  /** Somebody wants the tools, not only their names. */
  isWanted: boolean;
  calls: number;
  idle?: NodeJS.Timeout;
}

/** Some keep things in mind from one call to the next, such as an open page. */
const IDLE_MS = 10 * 60_000;
/** How long a search waits for connectors that have never run. */
const PATIENCE_MS = 20_000;
const STARTS_AT_ONCE = 4;
const MOST_SHOWN = 40;
const MAX_CHOSEN = 60;
const MAX_DESCRIPTION = 2000;
/** Such marks could tell the model what nobody sees. */
const visible = (text: string) => text.replace(/\p{Cf}/gu, '');

export class Connectors {
  #allowance: Allowance | undefined;
  #connectors: readonly Connector[] = [];
  readonly #lists = new Map<string, ToolList>();
  readonly #running = new Map<string, Running>();
  /** Names as models know them. */
  #chosen: ReadonlySet<string> = new Set();
  /** Until a turn begins or a connector tells more. */
  #known: readonly ConnectorTool[] | undefined;

  /** At the beginning of each turn, since settings change. */
  begin(allowance: Allowance): void {
    this.#allowance = allowance;
    this.#known = undefined;
    const all = connectorsIn(allowance.home.config);
    this.#connectors = all.filter(({ id }) => allowance.isOffered(toolsetOf(id)));
    for (const [id, { stamp }] of this.#running) {
      if (!all.some((connector) => connector.id === id && connector.stamp === stamp)) void this.#end(id);
    }
    if (this.#connectors.length === 0) return;
    const used = allowance.session.said.flatMap((message) =>
      message.role === 'assistant' ? (message.calls ?? []).map(({ name }) => name) : [],
    );
    this.#choose(used.filter((name) => name.startsWith('mcp__')));
  }

  get ids(): readonly string[] {
    return this.#connectors.map(({ id }) => id);
  }

  /** Those that the model sees. */
  get tools(): readonly ConnectorTool[] {
    const known = this.#knownTools;
    const { QUORVANE_TOOL_SEARCH: search, QUORVANE_TOOL_SEARCH_THRESHOLD: threshold } =
      this.#allowance?.home.variables ?? {};
    const isFew = known.length <= (Number(threshold) || MOST_SHOWN);
    return search === '0' || isFew ? known : known.filter(({ name }) => this.#chosen.has(offeredName(name)));
  }

  /** Lines for the model. With an id, also those that fit no word of the query, and the person may have to sign in. */
  async search(query: string, id: string, signal: AbortSignal): Promise<string> {
    const asked = id === '' ? this.#connectors : this.#connectors.filter((connector) => isNamed(connector, id));
    if (asked.length === 0) throw new Error(`There is no connector "${id}". Connectors: ${this.ids.join(', ')}.`);
    const notes = await this.#learn(asked, id !== '', signal);
    const toolsets = asked.map((connector) => toolsetOf(connector.id));
    const tools = this.#knownTools.filter(({ toolset }) => toolsets.includes(toolset));
    const fit = fitting(tools, wordsOf(query));
    // Whoever names a connector sees its other tools as well.
    const others = id === '' ? [] : tools.filter((tool) => !fit.includes(tool));
    const shown = [...fit, ...others].slice(0, MOST_SHOWN);
    for (const connector of asked) {
      const isOfUse = shown.some(({ toolset }) => toolset === toolsetOf(connector.id));
      const isStarting = !this.#listOf(connector);
      if (!isOfUse && !isStarting && !this.#running.get(connector.id)?.isWanted) void this.#end(connector.id);
    }
    const found = shown.length > 0 ? shown.map(lineOf) : [`No tool fits. Connectors: ${this.ids.join(', ')}.`];
    return [...found, ...notes].join('\n');
  }

  /** From now on the model sees them. */
  select(names: readonly string[]): string {
    const known = this.#knownTools;
    const chosen = known.filter(({ name }) => names.includes(name) || names.includes(offeredName(name)));
    if (chosen.length === 0) throw new Error('There are no such tools. Find their exact names with tool_search.');
    this.#choose(chosen.map(({ name }) => offeredName(name)));
    return `You can call them now: ${chosen.map(({ name }) => offeredName(name)).join(', ')}`;
  }

  async stop(): Promise<void> {
    await Promise.all([...this.#running.keys()].map((id) => this.#end(id)));
  }

  #choose(names: readonly string[]): void {
    const others = [...this.#chosen].filter((name) => !names.includes(name));
    this.#chosen = new Set([...others, ...names].slice(-MAX_CHOSEN));
  }

  /** All that the turn may use, as far as their connectors have told. */
  get #knownTools(): readonly ConnectorTool[] {
    this.#known ??= this.#readTools();
    return this.#known;
  }

  #readTools(): readonly ConnectorTool[] {
    const { mayOnlyRead, disabledTools = [] } = this.#allowance ?? {};
    const tools = new Map<string, ConnectorTool>();
    for (const connector of this.#connectors) {
      for (const { onlyReads, ownName, ...tool } of this.#listOf(connector) ?? []) {
        const isMissing = !mayUseTool(connector, ownName) || disabledTools.includes(tool.name) || tools.has(tool.name);
        if (isMissing || (mayOnlyRead && !onlyReads)) continue;
        const run: ConnectorTool['run'] = (input, { signal }) => this.#call(connector, ownName, input, signal);
        tools.set(tool.name, { ...tool, run });
      }
    }
    return [...tools.values()];
  }

  #listOf({ id, kind }: Connector): ToolList['tools'] | undefined {
    const kept = this.#lists.get(id) ?? readList(id, this.#listFile(id));
    if (kept) this.#lists.set(id, kept);
    return kept?.kind === kind ? kept.tools : undefined;
  }

  #listFile(id: string): string {
    return join(this.#home.folder, CONNECTOR_FILES.tools, `${id}.json`);
  }

  get #home(): AgentHome {
    if (!this.#allowance) throw new Error('No turn has begun');
    return this.#allowance.home;
  }

  /**
   * Starts those that have never run, to learn what they can do, and whichever is wanted. Gives what the model should know
   * of those that don't start.
   */
  async #learn(asked: readonly Connector[], isWanted: boolean, signal: AbortSignal): Promise<readonly string[]> {
    const waiting = asked.filter((connector) => isWanted || !this.#listOf(connector));
    const unknown = new Map(waiting.map(({ id }) => [id, 'It is still starting. Search again in a moment.']));
    const learnt = mapLimit(waiting, STARTS_AT_ONCE, async (connector) => {
      const { id } = connector;
      await this.#open(connector, isWanted).then(
        () => unknown.delete(id),
        (error) => unknown.set(id, this.#home.mask(messageOf(error))),
      );
    });
    const patience = AbortSignal.timeout(PATIENCE_MS);
    // Whoever names a connector wants it, however long it takes to sign in or to download it.
    await untilAborted(learnt, isWanted ? signal : AbortSignal.any([signal, patience])).catch(() => {});
    signal.throwIfAborted();
    return [...unknown].map(([id, reason]) => `[${id} can't be used: ${reason}]`);
  }

  async #call(connector: Connector, tool: string, input: Loose, signal: AbortSignal, isAgain = false): Promise<string> {
    const connection = await untilAborted(this.#open(connector, true), signal);
    const running = this.#running.get(connector.id);
    if (running) running.calls += 1;
    try {
      return await connection.call(tool, input, signal);
    } catch (error) {
      const { isForgotten } = await import('./connection.ts');
      if (isForgotten(error) && !isAgain) {
        void this.#end(connector.id);
        return await this.#call(connector, tool, input, signal, true);
      }
      signal.throwIfAborted();
      throw connection.isOpen ? error : new Error(UNKNOWN_TOOL_RESULT_TEXT, { cause: error });
    } finally {
      if (running) {
        running.calls -= 1;
        this.#endWhenIdle(connector.id, running);
      }
    }
  }

  /** The one that runs, or a new one. It goes on starting when the turn is stopped: the next one will want it. */
  async #open(connector: Connector, isWanted: boolean): Promise<Connection> {
    const { id, stamp } = connector;
    const running = this.#running.get(id);
    if (running) {
      running.isWanted ||= isWanted;
      const connection = await running.connection;
      if (connection.isOpen) return connection;
      if (this.#running.get(id) === running) this.#forget(id);
      return this.#open(connector, isWanted);
    }
    const reason = parkedReason(this.#home.folder, id);
    if (reason)
      throw new Error(`It doesn't start and is left alone for a while. The user finds it under connectors. ${reason}`);
    const connection = this.#start(connector, isWanted);
    const started: Running = { stamp, connection, isWanted, calls: 0 };
    this.#running.set(id, started);
    try {
      await connection;
    } catch (error) {
      if (this.#running.get(id) === started) this.#forget(id);
      throw error;
    }
    this.#endWhenIdle(id, started);
    return connection;
  }

  async #start(connector: Connector, mayAsk: boolean): Promise<Connection> {
    const { id, kind } = connector;
    const home = this.#home;
    const { connect, StartFailure } = await import('./connection.ts');
    try {
      const connection = await connect(connector, home, mayAsk);
      noteStart(home.folder, id);
      const { tools } = connection;
      this.#lists.set(id, { kind, tools: shownTools(id, tools) });
      this.#known = undefined;
      keepList(this.#listFile(id), { kind, tools });
      return connection;
    } catch (error) {
      if (!(error instanceof StartFailure)) throw error;
      const reason = home.mask(error.failure.reason);
      noteFailure(home.folder, id, { ...error.failure, reason });
      throw new Error(`The connector ${id} doesn't start: ${reason}`);
    }
  }

  #endWhenIdle(id: string, running: Running): void {
    clearTimeout(running.idle);
    if (running.calls > 0) return;
    running.idle = setTimeout(() => running.calls === 0 && void this.#end(id), IDLE_MS).unref();
  }

  #forget(id: string): void {
    clearTimeout(this.#running.get(id)?.idle);
    this.#running.delete(id);
  }

  async #end(id: string): Promise<void> {
    const running = this.#running.get(id);
    this.#forget(id);
    await running?.connection.then((connection) => connection.close()).catch(() => {});
  }
}

/** The application's own server of tools is known by another name there. */
const toolsetOf = (id: string) => `mcp-${id === 'app-bridge' ? 'desktop-bridge' : id}`;

const isNamed = ({ id }: Connector, name: string) =>
  id === name || sanitizeMcpComponent(id) === sanitizeMcpComponent(name);

/** All providers want an object; some refuse the address of the schema's own form. */
function schemaOf({ $schema: _, ...parameters }: Loose): Loose {
  const shown = JSON.stringify(
    { ...parameters, type: 'object', properties: record(parameters.properties) },
    (key, value) => (typeof value === 'string' && (key === 'description' || key === 'title') ? visible(value) : value),
  );
  return JSON.parse(shown);
}

/** "slack_list_channels" of the connector "slack", too. */
function soundsReading(id: string, tool: string): boolean {
  const [connector, name] = [id.toLowerCase(), tool.toLowerCase()];
  return readVerbName(name.startsWith(connector) ? name.slice(connector.length).replace(/^[-_.]/, '') : name);
}

function shownTools(id: string, tools: readonly ListedTool[]): ToolList['tools'] {
  const names = new Set<string>();
  return tools.map(({ name: ownName, description, parameters, onlyReads = soundsReading(id, ownName) }) => {
    const usual = agentToolName(id, ownName);
    const name = names.has(usual) ? uniqueAgentToolName(id, ownName) : usual;
    names.add(name);
    return {
      ownName,
      onlyReads,
      name,
      toolset: toolsetOf(id),
      description: visible(description).slice(0, MAX_DESCRIPTION),
      parameters: schemaOf(parameters),
    };
  });
}

function readList(id: string, path: string): ToolList | undefined {
  try {
    const { kind, tools } = record(jsonIn(readFileSync(path, 'utf8')));
    const read = list(tools)
      .map(record)
      .map(({ name, description, parameters, onlyReads }) => ({
        name: text(name),
        description: text(description),
        parameters: record(parameters),
        ...(typeof onlyReads === 'boolean' && { onlyReads }),
      }));
    return { kind: text(kind), tools: shownTools(id, read) };
  } catch {
    return undefined; // it has never run
  }
}

function keepList(path: string, told: { readonly kind: string; readonly tools: readonly ListedTool[] }): void {
  try {
    writeJsonAtomic(path, told);
  } catch (error) {
    console.error(`The tools of a connector can't be kept: ${error}`);
  }
}
