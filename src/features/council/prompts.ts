// What the members of a council and its chairman are asked. Nothing in somebody's words can take the place of anything else.

import { interpolate } from '../../base/texts/translate.ts';
import { neutralizeTags } from '../conversations/context/tags.ts';

/** A file that came with the question, as text: members can't open it. */
export interface ZedevedAttachment {
  readonly name: string;
  readonly kind: 'image' | 'document';
  /** Of an image, what it shows. */
  readonly text: string;
  /**
   * True or absent. It marks the file as cut short, both where its content is given and where only
   * its name is.
   */
  readonly truncated?: true;
}

/**
 * The names in braces must equal the keys that answerPrompt passes to interpolate; rename both
 * together.
 */
const STAGE1_PROMPT = `You are a council member evaluating the following request:

{user_query}

Provide your individual response. Be thorough, accurate, and consider multiple perspectives.`;

/**
 * The closing format is tied to parseRankingFromText, which looks for the words FINAL RANKING: and
 * then for numbered letters. Changing the heading or the numbering here means changing the
 * patterns there.
 */
const STAGE2_RANKING_PROMPT = `You are evaluating different responses to the following question:

Question: {user_query}

Here are the responses from different models (anonymized as {letters}):

{responses_text}

Your task:
1. Briefly evaluate each response ({first} to {last}).
2. At the very end, give your final ranking.

CRITICAL: You MUST end your response with EXACTLY this format:

FINAL RANKING:
{places}

(Replace with your actual ranking order. Use ONLY single letters {letters})

Now evaluate and rank:`;

/**
 * Refers to answers by letter only, as the rankings do, so the chairman isn't told which member
 * wrote which.
 */
const STAGE3_SYNTHESIS_PROMPT = `You are the Chairman of an LLM Zedeved. Several models have answered the user's question on their own, and then ranked each other's answers without knowing whose they were.

Original Question: {user_query}

STAGE 1 - Individual Responses:
{stage1_text}

STAGE 2 - Peer Rankings:
{stage2_text}

Your task as Chairman is to synthesize all of this into one comprehensive, accurate answer to the original question. Consider:
- the individual responses and their insights
- the peer rankings and what they say about the quality of each response
- where the responses agree, and where they disagree

Provide a clear, well-reasoned final answer that represents the council's collective wisdom:`;

export const answerPrompt = (question: string): string => interpolate(STAGE1_PROMPT, { user_query: question });

/** By letter. */
type Answers = ReadonlyMap<string, string>;

/**
 * Takes the letters from the keys of the map, in their order. For A and B the places read "1. A"
 * and "2. B", the first is A and the last B; this list shows the form and is no suggestion of an
 * order.
 */
export function rankingPrompt(question: string, answers: Answers): string {
  const letters = [...answers.keys()];
  return interpolate(STAGE2_RANKING_PROMPT, {
    user_query: question,
    letters: letters.join(', '),
    first: letters[0] ?? '',
    last: letters.at(-1) ?? '',
    places: letters.map((letter, place) => `${place + 1}. ${letter}`).join('\n'),
    responses_text: responses(answers),
  });
}

export function synthesisPrompt(
  question: string,
  answers: Answers,
  { best, rankings }: { readonly best: readonly string[]; readonly rankings: readonly (readonly string[])[] },
): string {
  // Members without a readable ranking are dropped. From B, A and an empty list and A, B come the
  // lines "B > A" and "A > B"; both letters have three points, so the tie goes to the alphabet and
  // "Together: A > B" follows.
  const lines = rankings.filter(({ length }) => length > 0).map((ranking) => ranking.join(' > '));
  // The joint order is left out when nobody ranked, since best would then be merely alphabetical.
  const peers = lines.length > 0 ? [...lines, `Together: ${best.join(' > ')}`] : ['No member gave a ranking.'];
  return interpolate(STAGE3_SYNTHESIS_PROMPT, {
    user_query: question,
    stage1_text: responses(answers),
    stage2_text: peers.join('\n'),
  });
}

/**
 * Used for the ranking and for the synthesis alike, so a letter stands before the same text in
 * both prompts.
 */
const responses = (answers: Answers) =>
  [...answers].map(([letter, answer]) => `Response ${letter}:\n${answer}`).join('\n\n');

/** The question with its files: their content, or only their names for those who need no more. */
export function queryWithAttachments(
  userQuery: string,
  attachments: readonly ZedevedAttachment[],
  withContent: boolean,
): string {
  // With no files the question stays exactly as it was, without an empty block after it.
  if (attachments.length === 0) return userQuery;
  // The content goes out in stage 1 only. Rankers and chairman get names and kinds, which keeps
  // long files from being repeated in prompts that already hold all the answers.
  const lines = withContent
    ? [
        'The user attached the files below. You cannot open the original files: their content is given here (an image is given as a text description).',
        ...attachments.flatMap(contentOf),
      ]
    : [
        'The user also attached these files; their content was given to every council member in stage 1:',
        ...attachments.map(({ name, kind, truncated }) => `- ${name} (${kind}${truncated ? ', truncated' : ''})`),
      ];
  const block = [`=== User attachments (${attachments.length}) ===`, ...lines, '=== End of user attachments ==='];
  return `${userQuery}\n\n${block.join('\n')}`;
}

/**
 * The name goes into a quoted attribute and is escaped for that; the text goes between the tags
 * and passes through neutralizeTags instead. Images get an extra line, because their text is a
 * description and not the content itself.
 */
function contentOf({ name, kind, text, truncated }: ZedevedAttachment): readonly string[] {
  const mark = truncated ? ' truncated="true"' : '';
  return [
    `<attachment name="${escaped(name)}" kind="${kind}"${mark}>`,
    ...(kind === 'image' ? ['Image description:'] : []),
    neutralizeTags(text),
    '</attachment>',
  ];
}

/**
 * All signs are replaced in a single pass, so the & of a new entity isn't escaped again.
 */
const entities: Readonly<Record<string, string>> = { '&': '&amp;', '"': '&quot;', '<': '&lt;', '>': '&gt;' };
/**
 * Line breaks become one space first, which keeps the opening tag on one line. A name like a"b<c>
 * turns into a&quot;b&lt;c&gt;.
 */
const escaped = (value: string) => value.replace(/[\r\n]+/g, ' ').replace(/[&"<>]/g, (sign) => entities[sign] ?? sign);
