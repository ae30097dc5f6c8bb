// What the practice model does about a connector that a message names: it asks for one that isn't there yet, and looks into
// one that is.

import { type Loose, list, record, text } from '../../src/base/loose.ts';
import type { Tool } from '../forms/modelForm.ts';
import type { Wish } from './wishes.ts';

export interface NamedConnector {
  /** Empty when only the name is known. */
  readonly id: string;
  readonly name: string;
  /** It can be used in this chat. */
  readonly isThere: boolean;
}

const recommendations = /<mcp_recommendations>([\s\S]*?)<\/mcp_recommendations>/;
/** What isn't there has its state in brackets. */
const recommended = /^- ([\w.-]+) \((.+?)\)(?=(:| \[))/gm;
/** The application says so once a connector is set up. */
const nowThere = /连接器「(.+?)」已启用/;
/** Somebody wants to sign in there, which takes that a tool is used. */
const toTry = /(?:连接器|connector|الموصل|penyambung|trình kết nối)\s*["“「«](.+?)["”」»].+\bOK\b/is;
const looksUp = /__(?:list|get|search|find|read|query|show)_/;

/** The message only says so: what is wanted stands in the one before. */
export const isGoAhead = (message: string): boolean => nowThere.test(message);

/** Of those that the application recommends with the message. */
export function connectorNamedIn(message: string, question: string): NamedConnector | undefined {
  const now = nowThere.exec(message)?.[1];
  if (now) return { id: '', name: now, isThere: true };
  const tried = toTry.exec(message)?.[1];
  if (tried) return { id: tried, name: tried, isThere: true };
  const block = recommendations.exec(message)?.[1] ?? '';
  return [...block.matchAll(recommended)]
    .map(([, id = '', name = '', state]) => ({ id, name, isThere: state === ':' }))
    .find(({ name }) => isNamedIn(question.toLowerCase(), name.toLowerCase()));
}

/** Not as a part of another word. Chinese has no blanks around a name. */
const isNamedIn = (question: string, name: string) =>
  question
    .split(name)
    .some(
      (before, at, parts) => at + 1 < parts.length && !/[a-z]$/.test(before) && !/^[a-z]/.test(parts[at + 1] ?? ''),
    );

export interface EarlierCall {
  readonly name: string;
  readonly result: string;
}

/** The next step on the way to what the connector can tell; nothing once it has told it. */
export function lookInto(
  { id, name }: NamedConnector,
  question: string,
  calls: readonly EarlierCall[],
  tools: readonly Tool[],
): Wish | undefined {
  const searched = calls.find((call) => call.name === 'tool_search');
  if (!searched) return { tool: 'tool_search', input: id ? { connector: id } : { query: name } };
  const wanted = searched.result.match(/mcp__[\w-]+/g)?.find((tool) => looksUp.test(tool));
  if (!wanted || calls.some((call) => call.name === wanted)) return undefined;
  const tool = tools.find((one) => one.name === wanted);
  if (tool) return { tool: wanted, input: inputFor(tool.schema, question) };
  const isChosen = calls.some((call) => call.name === 'select_tools');
  return isChosen ? undefined : { tool: 'select_tools', input: { names: wanted } };
}

/** Whatever text a tool can't do without is the question. */
function inputFor({ properties, required }: Loose, question: string): Loose {
  const isText = (name: string) => text(record(record(properties)[name]).type) === 'string';
  const names = list(required).map((name) => text(name));
  return Object.fromEntries(names.filter(isText).map((name) => [name, question]));
}
