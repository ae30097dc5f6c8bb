// Something is to be done again and again: 每天早上 8 点给我推送新闻, "run the tests again every morning". A habit that somebody
// tells of, a question and the wish for a program are none.

import { asWritten, HAN, NEGATED, NEGATION, QUESTION, SCHEDULE } from './matchWords.ts';

const SENTENCE_END = /[。！!？?；;؛\n]|\.(?=\s|$)/;
const SHORT_TIME = /^[\s,，،]*(?:(?:at|lúc|pada|في|الساعة)\s+)?[\d٠-٩:.]*\s*(?:[ap]\.?m\.?)?[\s,，،]*/iu;
const POLITE_START = /^(?:please|pls|من فضلك|vui lòng|làm ơn|hãy|tolong|sila)\s+/iu;

export function asksToRepeat(input: string): boolean {
  const text = asWritten(input);
  if (QUESTION.test(text) || SCHEDULE.build.test(text)) return false;
  return text.split(SENTENCE_END).some((sentence) => isOrder(sentence.trim()));
}

function isOrder(sentence: string): boolean {
  const period = SCHEDULE.period.exec(sentence);
  if (!period) return false;
  const before = sentence.slice(0, period.index);
  const after = sentence.slice(period.index + period[0].length);
  if (!HAN.test(period[0])) {
    if (NEGATION.test(before)) return false;
    const order = before.trim() === '' ? after.replace(SHORT_TIME, '') : sentence;
    return SCHEDULE.lead.exec(order.replace(POLITE_START, ''))?.index === 0;
  }
  if (NEGATED.test(before) || SCHEDULE.zhAttributive.test(after)) return false;
  if (SCHEDULE.zhLead.test(sentence)) return true;
  return !SCHEDULE.zhHabit.test(before) && SCHEDULE.zhAction.test(after);
}
