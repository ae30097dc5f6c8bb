// The built-in practice model: it says honestly what it is, uses the tools that it is asked for, and tells what came of
// them. Everything follows from the request; only replies that tests prepared are remembered.

import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { type Loose, list, record, text } from '../../src/base/loose.ts';
import type { ModelRequest, Part, Piece } from '../forms/modelForm.ts';
import { connectorNamedIn, isGoAhead, lookInto } from './connectors.ts';
import { type Phrases, phrasesFor } from './phrases.ts';
import { councilReply } from './tasks/council.ts';
import { attachedPaths, knownFrom, withoutDocuments } from './tasks/documents.ts';
import { memberReply } from './tasks/groups.ts';
import { joinedParts, ownPart, sharedWorkReply } from './tasks/sharedWork.ts';
import { translationReply } from './tasks/translation.ts';
import { briefedStep, resultOfStep, wishesOfStep } from './tasks/workflowSteps.ts';
import { taskOf, taskReplies } from './tasks.ts';
import { type Wish, wishesIn, withoutQuotes } from './wishes.ts';

interface PracticeReply {
  readonly text: string;
  readonly thinking?: string;
  readonly calls?: readonly Wish[];
}

/**
 * With a task it waits for that kind of request only; one for a conversation is never given to a
 * task.
 */
interface PreparedReply extends PracticeReply {
  /** The tag of the prompt that it answers; empty for conversations. */
  readonly task: string;
}

const MAX_QUOTE = 200;
const MAX_RESULT = 160;
/**
 * A rough estimate, not a real count: 10 characters of JSON make 3 tokens, since tokens rounds up.
 */
const CHARS_PER_TOKEN = 4;
/** A message that retells earlier turns names the new one like this. */
const newMessage =
  /^(?:用户当前新消息：|User’s new message:|Tin nhắn mới của người dùng:|Mesej baharu pengguna:|رسالة المستخدم الجديدة:)\s*/m;
/** Says in which language to answer. */
const languagePolicy = /^── Response language policy[\s\S]*?\n\n/;
/** What other models said to it doesn't come from the person, nor what the application recommends. */
const advice = /\n\n(?:\[Other models advise|<mcp_recommendations>|---\n\[)[\s\S]*$/;
/**
 * It also gives blanks and punctuation as segments, so the pieces joined are the whole text again,
 * and it finds words in Chinese, where no blanks part them.
 */
const words = new Intl.Segmenter(undefined, { granularity: 'word' });

export function parseReply(reply: Loose): PreparedReply {
  return {
    task: text(reply.task),
    text: text(reply.text),
    thinking: text(reply.thinking),
    calls: list(reply.calls)
      .map(record)
      .map(({ tool, input }) => ({ tool: text(tool), input: record(input) })),
  };
}

export class PracticeModel {
  readonly #pace: number;
  /**
   * Requests share this queue. #replyTo takes out the first reply for the task at hand and leaves
   * those for other tasks waiting.
   */
  readonly #prepared: PreparedReply[] = [];

  /** `pace`: milliseconds between two words of a streamed reply. */
  constructor(pace: number) {
    this.#pace = pace;
  }

  /** Each is given once, in this order. Gives how many are waiting. */
  prepare(replies: readonly PreparedReply[]): number {
    return this.#prepared.push(...replies);
  }

  /**
   * The whole reply is settled before the first piece goes out, and a prepared one is used up by
   * then, even if the caller hangs up half-way. Thinking comes first, then text, then the calls,
   * then the end.
   */
  async *answer(request: ModelRequest, signal: AbortSignal): AsyncGenerator<Piece> {
    const { text: said, thinking = '', calls = [] } = this.#replyTo(request);
    // Each word has a due time counted from the start, so late timers don't add up. At a pace of
    // 20 the third word is due at 60; if the second came at 45 instead of 40, the wait is only 15.
    let dueAt = performance.now();
    for (const [kind, whole] of Object.entries({ thinking, text: said }) as ['thinking' | 'text', string][]) {
      for (const { segment, isWordLike } of words.segment(whole)) {
        // Without streaming the due time never moves, so nothing waits.
        if (isWordLike && request.stream) dueAt += this.#pace;
        const early = dueAt - performance.now();
        // Hanging up makes this wait reject, which ends the generator with an error.
        if (early > 0) await wait(early, undefined, { signal });
        yield { kind, text: segment };
      }
    }
    for (const { tool, input } of calls) {
      // A fresh id for each call, because results are later matched to calls by id alone. The
      // input follows at once, in a single piece.
      yield { kind: 'toolCall', id: `call_${randomUUID()}`, name: tool };
      yield { kind: 'toolInput', json: JSON.stringify(input) };
    }
    const usage = { input: tokens(request), output: tokens([said, thinking, calls]), cached: 0 };
    yield { kind: 'end', reason: calls.length > 0 ? 'toolCalls' : 'finished', usage };
  }

  /**
   * A prepared reply wins, then the reply for the task, then those that recognize their own
   * requests, and conversation comes last. Only undefined passes a request on; an empty text
   * counts as an answer.
   */
  #replyTo(request: ModelRequest): PracticeReply {
    const task = taskOf(request);
    const next = this.#prepared.findIndex((reply) => reply.task === task);
    // Without the check, an index of -1 would make splice take the last reply, which belongs to
    // another task.
    const [prepared] = next < 0 ? [] : this.#prepared.splice(next, 1);
    if (prepared) return prepared;
    const taskReply =
      taskReplies[task]?.(request) ?? translationReply(request) ?? councilReply(request) ?? sharedWorkReply(request);
    return taskReply === undefined ? conversationReply(request) : { text: taskReply };
  }
}

/** One tool call for each wish in turn, then what came of them. */
function conversationReply(request: ModelRequest): PracticeReply {
  // How far the work has got is read from the messages: the calls made since the person's last
  // text tell which wish is next. Each tool result therefore leads to a new request that goes one
  // step further.
  const { messages, tools, toolChoice } = request;
  const parts = messages.flatMap(({ role, parts }) => parts.map((part) => ({ role, part })));
  const isSaid = ({ role, part }: (typeof parts)[number]) => role === 'user' && part.kind === 'text';
  // Tool results don't count as said, so they don't move this point. Without any text it is -1,
  // the message is empty and all parts count as coming after it.
  const asked = parts.findLastIndex(isSaid);
  const message = partText(parts[asked]?.part);
  // In a workflow's step it stays with that, whatever it is told on the way.
  const step = parts
    .filter(isSaid)
    .map(({ part }) => briefedStep(partText(part)))
    .findLast((briefed) => briefed !== undefined);
  const part = parts
    .filter(isSaid)
    .map(({ part }) => ownPart(partText(part)))
    .findLast((own) => own !== undefined);
  // A step's goal comes first, then the model's own part of shared work. A message that only says
  // that a connector is ready sends it back to the text before, where the real question stands.
  const question =
    step?.goal ??
    part ??
    questionOf(isGoAhead(message) ? partText(parts.slice(0, asked).findLast(isSaid)?.part) : message);
  const sinceThen = parts.slice(asked + 1).map(({ part }) => part);
  const calls = sinceThen.filter((part) => part.kind === 'toolCall');
  const results = sinceThen.filter((part) => part.kind === 'toolResult');
  const resultOf = (call: string) => results.find(({ callId }) => callId === call)?.text ?? '';

  const phrases = phrasesFor(withoutQuotes(question));
  const isOffered = ({ tool }: Wish) => toolChoice !== 'none' && tools.some(({ name }) => name === tool);
  const known = knownFrom(message);
  const wished = step ? wishesOfStep(step, wishesIn(question)) : wishesIn(question);
  // Whoever only attaches a file wants it to be read.
  const attached = known.length === 0 ? attachedPaths(message.split(newMessage).at(-1) ?? '') : [];
  const wishes = wished.length > 0 ? wished : attached.map((path): Wish => ({ tool: 'read_file', input: { path } }));
  // Wishes that aren't offered drop out before counting, or they would shift the index. With
  // write_file and terminal wished for, no calls give the first, one call the second, and two
  // calls give nothing, so the outcome is told below.
  const wish = wishes.filter(isOffered)[calls.length];
  if (wish) return { text: about(wish, phrases.steps[wish.tool]?.before), calls: [wish] };
  if (step) return { text: joinedParts(message) ?? resultOfStep(step) };
  // No results and no next wish, though there are wishes: none of them is offered.
  if (results.length === 0 && wishes.length > 0 && tools.length > 0) return { text: phrases.withheld };
  const connector = wishes.length === 0 && connectorNamedIn(message, question);
  if (connector) {
    const { id, isThere, name } = connector;
    if (!isThere) return { text: `${phrases.needs(name)}\n\n[[connector-request: ${id}]]` };
    const earlier = calls.map((call) => ({ name: call.name, result: resultOf(call.id) }));
    const next = lookInto(connector, question, earlier, tools);
    // Undefined means that the connector has told what it can; then, as with a step that isn't
    // offered, the code below answers from what there is.
    if (next && isOffered(next)) return { text: phrases.looksInto(name), calls: [next] };
  }
  if (results.length === 0 && known.length > 0) return { text: [phrases.known, ...known].join('\n') };
  if (results.length === 0) {
    return {
      text: memberReply(request, phrases, question.trim()) ?? phrases.honest(shortened(question.trim(), MAX_QUOTE)),
    };
  }
  // For a connector only the last call is told, since those before it just led there. It goes
  // under the connector's name, which has no step words: “CRM” with the result “3 customers”
  // becomes “`CRM`: `3 customers`.”
  const told = connector
    ? calls.slice(-1).map(({ id }) => outcome(phrases, { tool: connector.name, input: {} }, resultOf(id).trim()).trim())
    : calls.map(({ id, name, input }) => outcome(phrases, { tool: name, input }, resultOf(id).trim()).trim());
  // The same sentence is said once, even if two steps were refused. The blank from joining is
  // removed behind a Chinese full stop.
  return { text: [...new Set(told)].join(' ').replaceAll('。 ', '。') };
}

/** One sentence, with the result in it when that is short. */
function outcome(phrases: Phrases, wish: Wish, result: string): string {
  const { steps, colon, stop, failed, refused, nothing, seeAbove } = phrases;
  // Only the first line of an error is kept, as the dot stops at a line break.
  const [, problem] = /^Error: (.+)/.exec(result) ?? [];
  if (problem?.includes('denied')) return refused;
  if (problem) return `${failed}${colon}${shortened(problem, MAX_RESULT)}`;
  const done = about(wish, steps[wish.tool]?.after);
  const isChange = /^(?:write|edit)_/.test(wish.tool);
  // A result that is one line in square brackets is a remark, not content, and counts as empty.
  // For the terminal this isn't mentioned, since many commands print nothing when they succeed.
  const isEmpty = result === '' || /^\[.*\]$/.test(result);
  if (isChange || isEmpty) return `${done}${stop}${isEmpty && wish.tool !== 'terminal' ? nothing : ''}`;
  // “a.txt (12)” and “b.txt (3)” on two lines become “a.txt, b.txt”; with the line break left in,
  // a listing of several files would never fit the sentence.
  const brief = wish.tool === 'list_directory' ? result.replaceAll(/ \(\d+\)$/gm, '').replaceAll('\n', ', ') : result;
  const fits = brief.length <= MAX_RESULT && !brief.includes('\n');
  return fits ? `${done}${colon}${asCode(brief)}${stop}` : `${done}${stop}${seeAbove}`;
}

function about({ tool, input }: Wish, sentence = '{it}'): string {
  const subject = text(input.command ?? input.path ?? input.pattern ?? input.files, tool);
  // A function as replacement keeps signs such as $& in a command as they are; in a plain string,
  // replace would interpret them.
  return sentence.replace('{it}', () => asCode(subject));
}

/**
 * A backtick inside would end the code early, so it becomes an apostrophe.
 */
const asCode = (words: string) => `\`${words.replaceAll('`', "'")}\``;

/**
 * The language policy is only recognized at the very start and the advice runs to the very end, so
 * both go before the split. Without a heading for the new message, the split leaves the whole
 * text.
 */
const questionOf = (message: string): string =>
  withoutDocuments(message).replace(languagePolicy, '').replace(advice, '').split(newMessage).at(-1) ?? '';

const partText = (part: Part | undefined): string => (part?.kind === 'text' ? part.text : '');

/**
 * Characters are counted without the ellipsis: 201 become 200 and “…”.
 */
const shortened = (long: string, length: number) => (long.length > length ? `${long.slice(0, length)}…` : long);

const tokens = (value: unknown) => Math.ceil(JSON.stringify(value).length / CHARS_PER_TOKEN);
