// What people tell an employee in the middle of a turn: a form that they have filled in, the answer to its question, and what
// its helpers should do.

import { CodedError } from '../../../base/codedError.ts';
import { isRecord, text } from '../../../base/loose.ts';
import { t } from '../../../base/texts/translate.ts';
import type { FormAnswer, SubagentAnswer } from '../../../bridge/requests/conversations.ts';
import type { Sent } from '../../../bridge/requests/index.ts';
import { formatClarifyAnswersText, normalizeClarifyAnswers } from '../../../core/engines/protocol/clarifyAnswers.ts';
import { CLARIFY_ITEMS_MAX } from '../../../core/engines/protocol/frames.ts';
import { isSubagentControlAction } from '../../../core/engines/protocol/subagentControl.ts';
import type { Answers } from '../turns/questions/answers.ts';
import type { AnswerResult } from '../turns/questions/questions.ts';

/**
 * Asks for just three methods of Answers, so a plain object with these is enough to call the
 * functions here.
 */
export interface DuringTurnNeeds {
  readonly answers: Pick<Answers, 'controlSubagent' | 'respondClarify' | 'respondElicitation'>;
}

/**
 * Measured by length, so an id of 256 UTF-16 units passes and one of 257 doesn't.
 */
const MAX_ID = 256;
/**
 * Typed words beyond this are refused, while a text put together from several answers is cut to
 * it.
 */
const MAX_TEXT = 8000;
/** Of a form, as JSON. */
const MAX_FORM = 65_536;

/**
 * The literal types matter: the value found in this list is passed on as the action, not the
 * unchecked string from the request.
 */
const FORM_ACTIONS = ['accept', 'decline', 'cancel'] as const;

/**
 * Every check comes before the call, so a refused form doesn't touch the open request. The
 * conversation's id is not judged here, only made a string by text.
 */
export async function respondElicitation(
  { answers }: DuringTurnNeeds,
  { action, content, conversationId, requestId }: Sent<'CONVERSATION_ELICITATION_RESPOND'>,
): Promise<FormAnswer> {
  if (!isId(requestId)) throw invalid(t('请求 id 不合法'));
  const chosen = FORM_ACTIONS.find((known) => known === action);
  if (!chosen) throw invalid(t('不支持的操作'));
  if (content !== undefined && !isRecord(content)) throw invalid(t('表单内容必须是对象'));
  // Counts the JSON with its keys, quotes and braces: { key: 70,000 characters } makes 70,010 and
  // is refused. Missing content counts as an empty object, but is passed on as undefined.
  if (JSON.stringify(content ?? {}).length > MAX_FORM) throw invalid(t('表单内容太长'));
  return answers.respondElicitation(text(conversationId), requestId, chosen, content);
}

export async function respondClarify(
  { answers }: DuringTurnNeeds,
  payload: Sent<'CONVERSATION_CLARIFY_RESPOND'>,
): Promise<AnswerResult> {
  const { conversationId, requestId } = payload;
  if (!isId(requestId)) throw invalid(t('请求 id 不合法'));
  // answerIn runs before respondClarify is called, so when it throws, the question isn't answered.
  return answers.respondClarify(text(conversationId), requestId, answerIn(payload));
}

/** Nothing when the person declines. */
function answerIn({ answer, answers }: Sent<'CONVERSATION_CLARIFY_RESPOND'>): string | undefined {
  const several = answers ?? [];
  if (!Array.isArray(several)) throw invalid(t('多题回答必须是数组'));
  // Some may have been left open.
  if (several.length > 2 * CLARIFY_ITEMS_MAX) {
    throw invalid(t('回答的题目太多（最多 {max} 题）', { max: CLARIFY_ITEMS_MAX }));
  }
  const given = normalizeClarifyAnswers(several);
  // As soon as one question is answered, the separate answer isn't looked at, not even to check
  // it.
  if (given.length > 0) return formatClarifyAnswersText(given).slice(0, MAX_TEXT);
  // Has to come before the type check, which would refuse null. A missing answer is not a refusal
  // to answer and ends in the error below.
  if (answer === null) return undefined;
  if (typeof answer !== 'string') throw invalid(t('回答必须是文字'));
  // Trimmed first, so blanks around the words don't count towards the limit, and blanks alone are
  // refused as empty.
  const words = answer.trim();
  if (words === '') throw invalid(t('回答不能为空'));
  if (words.length > MAX_TEXT) throw invalid(t('回答太长（最多 {max} 字）', { max: MAX_TEXT }));
  return words;
}

export async function controlSubagent(
  { answers }: DuringTurnNeeds,
  { action, conversationId, subagentId, text: addition }: Sent<'CONVERSATION_SUBAGENT_CONTROL'>,
): Promise<SubagentAnswer> {
  if (!isSubagentControlAction(action)) throw invalid(t('不支持的操作'));
  // Only "list" may come without a helper's id; text then turns the missing one into an empty
  // string.
  if (action !== 'list' && !isId(subagentId)) throw invalid(t('子任务 id 不合法'));
  // Undefined for the other actions: words sent along with "stop" are dropped, and the check for
  // an empty text below concerns "steer" alone.
  const words = action === 'steer' ? text(addition).trim() : undefined;
  if (words === '') throw invalid(t('补充内容不能为空'));
  if (words && words.length > MAX_TEXT) throw invalid(t('补充内容太长（最多 {max} 字）', { max: MAX_TEXT }));
  return answers.controlSubagent(text(conversationId), text(subagentId), action, words);
}

/**
 * A type guard, so after the check the id can be passed on as a string without conversion.
 */
const isId = (id: unknown): id is string => typeof id === 'string' && id !== '' && id.length <= MAX_ID;

/**
 * Gives the error and leaves the throw to the caller, so TypeScript sees that the code ends there
 * and narrows the checked values.
 */
const invalid = (message: string) => new CodedError('INVALID_PAYLOAD', message);
