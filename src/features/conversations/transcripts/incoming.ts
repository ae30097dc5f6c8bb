// What is stored of a new utterance: people's words as they were written, everybody else's without leaked internals and
// without the marker by which a reply waits for a decision. Paragraphs that were taken out can still be looked up.

import { t } from '../../../base/texts/translate.ts';
import { stripInternalMarks, stripOwnRules } from '../replies/leaks.ts';
import { parseWaitHuman } from '../replies/waitHuman.ts';
import type { NewUtterance, Segment } from './utterance.ts';

const peoplesKinds = new Set(['trigger', 'interjection']);
const speakersWithoutQuestions = new Set(['user', 'system']);

export function cleanUtterance(utterance: NewUtterance): NewUtterance {
  const { content: written, kind, speakerId, meta, options: given = [] } = utterance;
  if (peoplesKinds.has(kind)) return utterance;
  const mayAsk = kind !== 'system' && !speakersWithoutQuestions.has(speakerId);
  const clean = (text: string) => {
    const whole = stripInternalMarks(text);
    const cleanText = stripOwnRules(whole);
    const original = cleanText === whole ? undefined : whole;
    return { original, ...(mayAsk ? parseWaitHuman(cleanText) : { waitForHuman: false, options: [], cleanText }) };
  };

  const { waitForHuman, options: offered, cleanText, original } = clean(written);
  const options = given.length > 0 ? given : offered;
  const isEmptied = cleanText.trim() === '' && written.trim() !== '';
  const notice = isEmptied ? noticeFor(waitForHuman) : '';
  const segments = meta?.segments?.map((segment) =>
    segment.type === 'text' ? { ...segment, text: clean(segment.text).cleanText } : segment,
  );
  return {
    ...utterance,
    content: notice || cleanText,
    ...(waitForHuman && { pendingHumanInput: true, ...(options.length > 0 && { options }) }),
    ...((segments || original) && {
      meta: {
        ...meta,
        ...(segments && { segments: withNotice(segments, notice) }),
        ...(original && { original }),
      },
    }),
  };
}

/** In place of a reply of which nothing is left. */
const noticeFor = (waitsForHuman: boolean): string =>
  waitsForHuman
    ? t('需要你决定后才能继续。')
    : t('这一轮我没答到点上（只复述了内部设定）。请再说一次你的需求，或换个说法。');

const withNotice = (segments: readonly Segment[], notice: string): readonly Segment[] =>
  notice ? [...segments, { type: 'text', text: notice }] : segments;
